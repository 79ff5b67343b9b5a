/*
 * Makes up satellites on round orbits and carries them on to a chosen time. `satellitesOf` asks
 * the makers in `GROUPS`, or for `active` merges them all and adds the payloads of the last forty
 * days' launches. A record holds the node and anomaly at one starting time and isn't changed
 * afterwards; `elementsAt` derives the elements for an epoch from it.
 */
import { gstime } from 'satellite.js';
import { chance } from '../noise.ts';
import { launchesBetween, type WorldLaunch } from './launches.ts';

const DAY_MS = 86_400_000;
const EARTH_RADIUS_KM = 6378.135;
/**
 * In km³/s², so radii must be in kilometres and times in seconds.
 */
const EARTH_GM = 398_600.8;
const EARTH_J2 = 0.001_082_616;
const RADIANS = Math.PI / 180;

/** A round orbit. */
export interface WorldSatellite {
  readonly name: string;
  readonly noradId: number;
  readonly designator: string;
  readonly heightKm: number;
  readonly inclinationDeg: number;
  /** Node and anomaly are those at this time; 1970 if there is none. */
  readonly sinceMs?: number;
  readonly nodeDeg: number;
  readonly anomalyDeg: number;
}

/** Null for a group that CelesTrak doesn't know. */
export function satellitesOf(group: string, nowMs: number, seed: number): WorldSatellite[] | null {
  // `hasOwn` keeps names such as `toString` from finding an inherited property.
  if (group !== 'active') return Object.hasOwn(GROUPS, group) ? GROUPS[group]!(seed) : null;
  const all = Object.values(GROUPS).flatMap((make) => make(seed));
  const payloads = launchesBetween(nowMs - 40 * DAY_MS, nowMs, seed).flatMap(payloadOf);
  // The two main stations come from both `stations` and `visual`; keying by number leaves one of
  // each. Payload numbers start at 110,000, above those of the groups.
  return [...new Map(all.map((satellite) => [satellite.noradId, satellite])).values(), ...payloads];
}

/** The orbit carried on to an epoch, with the drift that the Earth's bulge causes, so that new elements fit old ones. */
export function elementsAt(satellite: WorldSatellite, epochMs: number) {
  const { heightKm, inclinationDeg, nodeDeg, anomalyDeg, sinceMs = 0 } = satellite;
  const radiusKm = EARTH_RADIUS_KM + heightKm;
  // Kepler's third law. At 550 km the radius is 6,928 km, which gives about 15.05 turns a day.
  const turnsPerDay = (86_400 * Math.sqrt(EARTH_GM / radiusKm ** 3)) / (2 * Math.PI);
  const turns = (turnsPerDay * (epochMs - sinceMs)) / DAY_MS;
  // The part that node and pericentre drift have in common. At 540 km and 97.6° the cosine is
  // negative, so the node moves about 1° east a day, keeping pace with the Sun; below 90° it moves
  // west.
  const driftDeg = 360 * turns * 0.75 * EARTH_J2 * (EARTH_RADIUS_KM / radiusKm) ** 2;
  const cosine = Math.cos(inclinationDeg * RADIANS);
  // The pericentre starts at 0, so the starting anomaly is also the angle from the node. `wrap`
  // takes epochs before the start too, where turns are negative.
  return {
    turnsPerDay,
    turns: Math.floor(turns),
    nodeDeg: wrap(nodeDeg - 2 * driftDeg * cosine),
    pericentreDeg: wrap(driftDeg * (5 * cosine ** 2 - 1)),
    anomalyDeg: wrap(anomalyDeg + 360 * turns),
  };
}

const ISS = { designator: '1998-067A', heightKm: 420, inclinationDeg: 51.64, nodeDeg: 40, anomalyDeg: 0 };
const CSS = { designator: '2021-035A', heightKm: 385, inclinationDeg: 41.47, nodeDeg: 200, anomalyDeg: 90 };
/** Docked craft share their station's elements. */
const STATIONS: WorldSatellite[] = [
  { ...ISS, name: 'ISS (ZARYA)', noradId: 25_544 },
  { ...CSS, name: 'CSS (TIANHE)', noradId: 48_274 },
  { ...ISS, name: 'ISS (NAUKA)', noradId: 49_044, designator: '2021-066A' },
  { ...CSS, name: 'CSS (WENTIAN)', noradId: 53_239, designator: '2022-085A' },
  { ...ISS, name: 'CARGO FERRY 34', noradId: 100_123, designator: '2026-167A' },
];

/**
 * Number ranges must not overlap between groups, or `active` would drop satellites.
 */
const GROUPS: Readonly<Record<string, (seed: number) => WorldSatellite[]>> = {
  // Hands out the shared array itself, so callers must not change it.
  stations: () => STATIONS,
  visual: (seed) => [
    ...STATIONS.slice(0, 2),
    ...Array.from({ length: 140 }, (_, i) => ({
      name: i % 3 === 0 ? `SURVEYOR ${i + 1}` : 'UPPER STAGE R/B',
      noradId: 20_000 + i,
      designator: `${1970 + (i % 50)}-${100 + i}B`,
      heightKm: 480 + 400 * chance(i, 1, seed),
      inclinationDeg: 28 + 71 * chance(i, 2, seed),
      nodeDeg: 360 * chance(i, 3, seed),
      anomalyDeg: 360 * chance(i, 4, seed),
    })),
  ],
  'gps-ops': () => shell('GPS BIIF-', 36_001, 6, 5, 20_182, 55),
  'glo-ops': () => shell('GLONASS-M ', 37_001, 3, 8, 19_130, 64.8),
  galileo: () => shell('GALILEO ', 38_001, 3, 10, 23_222, 56),
  // One ring, whose even spacing is then replaced by drawn places. The twelfth power keeps most
  // inclinations near 0: a draw of 0.5 adds only 0.003°, a draw near 1 almost 12°.
  geo: (seed) =>
    shell('GEOCOM ', 39_001, 1, 520, 35_788, 0).map((satellite, i) => ({
      ...satellite,
      inclinationDeg: 0.02 + 12 * chance(i, 5, seed) ** 12,
      anomalyDeg: 360 * chance(i, 6, seed),
    })),
  starlink: () => [
    ...shell('STARLINK-', 54_001, 72, 44, 550, 53),
    ...shell('STARLINK-', 58_001, 56, 50, 490, 43),
    ...shell('STARLINK-', 62_001, 36, 20, 570, 70),
    ...shell('STARLINK-', 101_001, 10, 52, 560, 97.6),
  ],
};

/** Evenly spaced planes with evenly spaced satellites. */
function shell(
  prefix: string,
  firstId: number,
  planes: number,
  perPlane: number,
  heightKm: number,
  inclinationDeg: number,
): WorldSatellite[] {
  return Array.from({ length: planes * perPlane }, (_, i) => {
    // Each plane is shifted by 0.38 of a spacing against the last. With 6 planes of 5, satellite 7
    // is in plane 1: node 60°, anomaly 531.36°, which `elementsAt` wraps to 171.36°.
    const plane = Math.floor(i / perPlane);
    return {
      name: `${prefix}${prefix === 'STARLINK-' ? firstId + i - 53_000 : i + 1}`,
      noradId: firstId + i,
      designator: `${2019 + (plane % 7)}-${100 + plane}A`,
      heightKm,
      inclinationDeg,
      nodeDeg: (360 * plane) / planes,
      anomalyDeg: (360 * (i + 0.38 * plane)) / perPlane,
    };
  });
}

/** Its orbit passes over the pad at lift-off. It lags a little, since a rocket starts from rest. */
function payloadOf({ catalogued, mission, pad, day, timeMs }: WorldLaunch): WorldSatellite[] {
  if (!catalogued) return [];
  const inclination = catalogued.inclinationDeg * RADIANS;
  // The angle from the node to the pad's latitude, on the northbound half of the orbit. The
  // inclination must reach that latitude, or the arcsine is NaN. Latitude 28.562° at 43° gives
  // about 44.5°.
  const along = Math.asin(Math.sin(pad.lat * RADIANS) / Math.sin(inclination));
  // The same stretch measured along the equator, about 35.7° in that example.
  const beyondNode = Math.atan2(Math.cos(inclination) * Math.sin(along), Math.cos(along));
  const launched = new Date(timeMs);
  // Sidereal time turns the pad's longitude into a direction among the stars, where the node is
  // counted. The 15° taken off the anomaly are the lag.
  return [
    {
      ...catalogued,
      name: mission.toUpperCase(),
      noradId: 110_000 + (day % 10_000),
      designator: `${launched.getUTCFullYear()}-${100 + (day % 365)}A`,
      sinceMs: timeMs,
      nodeDeg: pad.lon + (gstime(launched) - beyondNode) / RADIANS,
      anomalyDeg: along / RADIANS - 15,
    },
  ];
}

/**
 * The remainder keeps the sign in JavaScript, so -30 needs the second step to become 330.
 */
const wrap = (degrees: number) => ((degrees % 360) + 360) % 360;
