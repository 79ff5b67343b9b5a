/** The WGS84 ellipsoid, on which the globe engine counts in metres from the middle of the Earth. */
export type Point = [x: number, y: number, z: number];

export const EQUATOR_M = 6_378_137;
export const POLE_M = 6_356_752.314245179;

export function cartesian(lat: number, lon: number, height: number): Point {
  const [phi, lambda] = [(lat * Math.PI) / 180, (lon * Math.PI) / 180];
  const squeezed = (POLE_M / EQUATOR_M) ** 2;
  const curvature = EQUATOR_M / Math.sqrt(1 - (1 - squeezed) * Math.sin(phi) ** 2);
  return [
    (curvature + height) * Math.cos(phi) * Math.cos(lambda),
    (curvature + height) * Math.cos(phi) * Math.sin(lambda),
    (curvature * squeezed + height) * Math.sin(phi),
  ];
}
