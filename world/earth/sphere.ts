/** Ways over a round Earth. Degrees and metres; courses run clockwise from north, 0 to 360. */
export interface Spot {
  readonly lat: number;
  readonly lon: number;
}

const RADIUS_M = 6_371_000;
const RADIANS = Math.PI / 180;

export function distanceM(from: Spot, to: Spot): number {
  const [a, b] = [from.lat * RADIANS, to.lat * RADIANS];
  const chord =
    Math.sin((b - a) / 2) ** 2 + Math.cos(a) * Math.cos(b) * Math.sin(((to.lon - from.lon) * RADIANS) / 2) ** 2;
  return 2 * RADIUS_M * Math.asin(Math.min(1, Math.sqrt(chord)));
}

/** The course at the start of the shortest way. */
export function courseTo(from: Spot, to: Spot): number {
  const [a, b, east] = [from.lat * RADIANS, to.lat * RADIANS, (to.lon - from.lon) * RADIANS];
  const y = Math.sin(east) * Math.cos(b);
  const x = Math.cos(a) * Math.sin(b) - Math.sin(a) * Math.cos(b) * Math.cos(east);
  return turned(Math.atan2(y, x) / RADIANS);
}

export function spotAt(from: Spot, course: number, distance: number): Spot {
  const [lat, angle, way] = [from.lat * RADIANS, course * RADIANS, distance / RADIUS_M];
  const sine = Math.sin(lat) * Math.cos(way) + Math.cos(lat) * Math.sin(way) * Math.cos(angle);
  const east = Math.atan2(Math.sin(angle) * Math.sin(way) * Math.cos(lat), Math.cos(way) - Math.sin(lat) * sine);
  return { lat: Math.asin(sine) / RADIANS, lon: ((from.lon + east / RADIANS + 540) % 360) - 180 };
}

/** A course from 0 to 360. */
export const turned = (course: number) => ((course % 360) + 360) % 360;

/** The shorter turn from one course to another: left is negative. */
export const turnBetween = (from: number, to: number) => turned(to - from + 180) - 180;
