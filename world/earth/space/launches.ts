/*
 * Invents a timetable with one launch for each UTC day. The day number alone picks the programme
 * and the mission's number, while the seed moves only the time of day, so a launch is the same
 * whichever span is asked for. `launchesBetween` walks the days backwards and copies the programme
 * into each result.
 */
import { chance } from '../noise.ts';

const DAY_MS = 86_400_000;

const PADS = {
  cape: { name: 'Space Launch Complex 40', site: 'Cape Canaveral SFS, FL, USA', lat: 28.562, lon: -80.577 },
  vandenberg: { name: 'Space Launch Complex 4E', site: 'Vandenberg SFB, CA, USA', lat: 34.632, lon: -120.611 },
  kourou: { name: 'Launch Area 4', site: 'Guiana Space Centre, French Guiana', lat: 5.256, lon: -52.787 },
  mahia: { name: 'Launch Complex 1A', site: 'Mahia Peninsula, New Zealand', lat: -39.263, lon: 177.864 },
  jiuquan: { name: 'Launch Area 94', site: 'Jiuquan, China', lat: 40.958, lon: 100.291 },
  sriharikota: { name: 'Second Launch Pad', site: 'Sriharikota, India', lat: 13.72, lon: 80.23 },
  tanegashima: { name: 'Yoshinobu LP-2', site: 'Tanegashima, Japan', lat: 30.401, lon: 130.976 },
};

interface Programme {
  readonly provider: string;
  readonly rocket: string;
  readonly mission: string;
  /**
   * Typed from the table, so only an entry of `PADS` fits.
   */
  readonly pad: (typeof PADS)[keyof typeof PADS];
  /** Without one, nothing is known of the launch but pad and time. */
  readonly orbit?: string;
  /** Given where the payload is in the satellite catalog under the mission's name. */
  readonly catalogued?: { readonly inclinationDeg: number; readonly heightKm: number };
  readonly landing?: 'ship' | 'land';
  readonly fails?: boolean;
}

const LOW = 'Low Earth Orbit';
const SUN = 'Sun-Synchronous Orbit';
const ALBATROSS = { provider: 'Meridian Launch', rocket: 'Albatross 7' };
const PETREL = { provider: 'Southern Cross Orbital', rocket: 'Petrel' };
const CRANE = { provider: 'Gobi Aerospace', rocket: 'Crane 2C' };

/** One launch a day, in turn. Pads are real; providers, rockets and missions are made up. */
const PROGRAMMES: readonly Programme[] = [
  { ...ALBATROSS, mission: 'Broadband Group', pad: PADS.cape, orbit: LOW, landing: 'ship' },
  { ...PETREL, mission: 'Tidewatch', pad: PADS.mahia, orbit: SUN, catalogued: { inclinationDeg: 97.6, heightKm: 540 } },
  {
    provider: 'Equator Space',
    rocket: 'Condor 6',
    mission: 'Relay',
    pad: PADS.kourou,
    orbit: 'Geostationary Transfer Orbit',
  },
  { ...ALBATROSS, mission: 'Rideshare', pad: PADS.vandenberg, orbit: SUN, landing: 'land' },
  { ...CRANE, mission: 'Dunhuang', pad: PADS.jiuquan, orbit: LOW, catalogued: { inclinationDeg: 50, heightKm: 600 } },
  { provider: 'Coromandel Space', rocket: 'Myna XL', mission: 'Unknown Payload', pad: PADS.sriharikota },
  {
    ...ALBATROSS,
    mission: 'Cloudmapper',
    pad: PADS.cape,
    orbit: LOW,
    landing: 'ship',
    catalogued: { inclinationDeg: 43, heightKm: 510 },
  },
  { provider: 'Osumi Heavy', rocket: 'Ibis 3', mission: 'Beacon', pad: PADS.tanegashima, orbit: 'Medium Earth Orbit' },
  { ...PETREL, mission: 'Test Flight', pad: PADS.mahia, orbit: LOW, fails: true },
];

export interface WorldLaunch extends Programme {
  /** Days since 1970; names the launch. */
  readonly day: number;
  /**
   * A whole second within `day`, in UTC.
   */
  readonly timeMs: number;
}

/** Latest first. */
export function launchesBetween(fromMs: number, toMs: number, seed: number): WorldLaunch[] {
  const launches: WorldLaunch[] = [];
  // Both end days are walked in full, even if the span covers only part of them. Each launch stays
  // within its own day, so counting days down is enough to give the latest first, without sorting.
  for (let day = Math.floor(toMs / DAY_MS); day >= Math.floor(fromMs / DAY_MS); day--) {
    const programme = PROGRAMMES[day % PROGRAMMES.length]!;
    const timeMs = day * DAY_MS + 1000 * Math.floor(86_400 * chance(day, 0, seed));
    // The number goes up by one each time the nine programmes have had their turn, and runs from
    // 10 to 99. Day 20,000 is 2 beyond a multiple of nine, so it takes the third programme; 2,222
    // full rounds leave 62 after dividing by 90, hence "Relay 72". A name comes back after 810
    // days.
    const mission = `${programme.mission} ${10 + (Math.floor(day / PROGRAMMES.length) % 90)}`;
    // Drops launches of the end days that fall outside the span; both limits count as inside.
    // `mission` must follow the spread, or the plain name would replace the numbered one.
    if (timeMs >= fromMs && timeMs <= toMs) launches.push({ ...programme, mission, day, timeMs });
  }
  return launches;
}
