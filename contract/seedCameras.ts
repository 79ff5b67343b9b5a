import { CITY_POIS } from './cityPresets.ts';
import { METRES_PER_DEGREE, radians } from './geo.ts';

/** A built-in camera near a landmark, shown when the server lists none. */
export interface SeedCamera {
  readonly id: string;
  readonly cityId: string;
  readonly label: string;
  readonly lat: number;
  readonly lon: number;
  readonly headingDeg: number;
  readonly pitchDeg: number;
  readonly fovDeg: number;
  readonly rangeM: number;
  /** Of the mount, above the ground. */
  readonly elevationM: number;
}

const SEED_PITCH_DEG = -17;

export const CCTV_SEED_CAMERAS: readonly SeedCamera[] = [
  seed('nyc-midtown-w', 'nyc', 1, 'Midtown West @ 34th', 120, -70, 206, 74, 880, 26),
  seed('nyc-wtc-n', 'nyc', 2, 'WTC North Plaza', 95, 34, 164, 68, 760, 32),
  seed('nyc-times-square-ne', 'nyc', 1, 'Times Sq Northeast', 230, 120, 218, 66, 640, 24),
  seed('sf-market-5th', 'sf', 2, 'Market & 5th', -160, 80, 320, 70, 780, 20),
  seed('sf-financial-district', 'sf', 1, 'SF Financial Core', 110, 52, 205, 72, 760, 24),
  seed('tokyo-shibuya-scramble', 'tokyo', 4, 'Shibuya Crossing', 180, 46, 18, 82, 640, 30),
  seed('tokyo-ginza-core', 'tokyo', 0, 'Ginza Core', -180, 150, 245, 70, 690, 28),
  seed('tokyo-asakusa-n', 'tokyo', 3, 'Asakusa North Gate', 110, -65, 192, 68, 620, 24),
  seed('london-city-a1', 'london', 4, 'City Cluster A1', 80, 65, 220, 71, 720, 27),
  seed('london-soho-core', 'london', 2, 'Soho Core', 210, 120, 206, 70, 700, 22),
  seed('paris-rivoli', 'paris', 4, 'Rue de Rivoli', 55, 85, 248, 66, 640, 22),
  seed('paris-champs-n', 'paris', 1, 'Champs-Élysées North', 130, -38, 175, 68, 700, 26),
  seed('dc-mall-center', 'dc', 1, 'National Mall Center', 120, 20, 258, 78, 940, 24),
  seed('dc-pentagon-s', 'dc', 3, 'Pentagon South', -100, 92, 14, 66, 620, 21),
  seed('dubai-difc-loop', 'dubai', 4, 'DIFC Loop', 92, -45, 196, 70, 720, 26),
  seed('dubai-downtown-east', 'dubai', 0, 'Downtown East', -130, 190, 322, 72, 760, 28),
  seed('austin-congress-s', 'austin', 0, 'Congress Southbound', -165, 40, 12, 74, 760, 24),
  seed('austin-downtown-west', 'austin', 1, 'Downtown West', -120, -160, 120, 69, 700, 20),
];

/** A short move in degrees. Near the poles the move east is limited, or metres would become whole degrees. */
export function offsetDegrees(lat: number, northM: number, eastM: number): { latOffset: number; lonOffset: number } {
  return {
    latOffset: northM / METRES_PER_DEGREE,
    lonOffset: eastM / (METRES_PER_DEGREE * Math.max(0.15, Math.cos(radians(lat)))),
  };
}

function seed(
  id: string,
  cityId: string,
  poiIndex: number,
  label: string,
  offsetNorthM: number,
  offsetEastM: number,
  headingDeg: number,
  fovDeg: number,
  rangeM: number,
  elevationM: number,
): SeedCamera {
  const landmark = CITY_POIS[cityId]!.pois[poiIndex]!;
  const { latOffset, lonOffset } = offsetDegrees(landmark.lat, offsetNorthM, offsetEastM);
  const [lat, lon] = [landmark.lat + latOffset, landmark.lon + lonOffset];
  return { id, cityId, label, lat, lon, headingDeg, pitchDeg: SEED_PITCH_DEG, fovDeg, rangeM, elevationM };
}
