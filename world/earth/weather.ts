import { xOfLongitude, yOfLatitude } from './mercator.ts';
import { noiseAt } from './noise.ts';
import type { Spot } from './sphere.ts';
import { massif } from './terrain.ts';

export interface Weather {
  readonly temperatureC: number;
  /** At the level of the sea. */
  readonly pressureHpa: number;
  /** The wind's speed towards the east and towards the north. */
  readonly eastMps: number;
  readonly northMps: number;
  /** 0 clear to 1 overcast. */
  readonly cloud: number;
  readonly rainMmPerHour: number;
}

/** Aircraft tell their height by the pressure: by so much more than the true one. */
export function altimeterErrorM({ lat, lon }: Spot, timeMs: number, seed = 1): number {
  const [x, y] = [xOfLongitude(lon), yOfLatitude(Math.max(-80, Math.min(80, lat)))];
  return 8.23 * (1013.25 - pressureAt(x, y, timeMs, seed));
}

const HOUR_MS = 3_600_000;
const RADIANS = Math.PI / 180;

/** Highs and lows wander eastwards and change from day to day; wind, clouds and rain follow them. */
export function weatherAt({ lat, lon }: Spot, timeMs: number, seed = 1): Weather {
  const [x, y] = [xOfLongitude(lon), yOfLatitude(Math.max(-80, Math.min(80, lat)))];
  const pressure = pressureAt(x, y, timeMs, seed);
  const step = 0.002;
  const towardsEast = (pressureAt(x + step, y, timeMs, seed) - pressure) / step;
  const towardsNorth = (pressureAt(x, y - step, timeMs, seed) - pressure) / step;
  // The wind blows along the lines of equal pressure; which way, depends on the hemisphere.
  const spin = Math.sin(lat * RADIANS) / 45;
  const prevailing = -5 * Math.cos(3 * lat * RADIANS) * Math.cos(lat * RADIANS);
  const eastMps = prevailing - towardsNorth * spin;
  const northMps = towardsEast * spin;

  const moisture = drifting(x, y, timeMs, { salt: 900 + seed, first: 4, last: 9, gain: 0.6 }, 8);
  const cloud = Math.max(0, Math.min(1, 0.45 + 0.55 * moisture - (pressure - 1013) / 40));
  const rainMmPerHour = cloud > 0.78 ? 40 * (cloud - 0.78) * Math.max(0, 0.3 + moisture) : 0;
  return {
    temperatureC: temperatureAt(lat, lon, timeMs, cloud),
    pressureHpa: pressure,
    eastMps,
    northMps,
    cloud,
    rainMmPerHour,
  };
}

const pressureAt = (x: number, y: number, timeMs: number, seed: number) =>
  1013 + 22 * drifting(x, y, timeMs, { salt: 800 + seed, first: 3, last: 5, gain: 0.45 }, 48);

/** Waves that move once round the globe in three weeks, and turn into others every so many hours. */
function drifting(x: number, y: number, timeMs: number, waves: Parameters<typeof noiseAt>[2], hours: number): number {
  const age = timeMs / (hours * HOUR_MS);
  const shape = Math.floor(age);
  const share = age - shape;
  const moved = x - ((timeMs / (21 * 24 * HOUR_MS)) % 1);
  const at = (k: number) => noiseAt(moved, y, { ...waves, salt: waves.salt + (k % 1000) * 7 });
  return at(shape) * (1 - share) + at(shape + 1) * share;
}

function temperatureAt(lat: number, lon: number, timeMs: number, cloud: number): number {
  const sine = Math.sin(lat * RADIANS);
  const dayOfYear = (timeMs / (24 * HOUR_MS)) % 365.25;
  const hour = (timeMs / HOUR_MS + lon / 15) % 24;
  const season = 17 * sine * Math.cos(((dayOfYear - 200) / 365.25) * 2 * Math.PI);
  const day = 6 * (1 - 0.6 * cloud) * Math.cos(((hour - 15) / 24) * 2 * Math.PI);
  return 27 - 50 * Math.abs(sine) ** 3.5 + season + day - 0.0065 * massif(lat, lon).meanM;
}
