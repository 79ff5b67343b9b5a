import type { Cartesian3 } from '@cesium/engine';
import { alpha5ToNumber, gstime, type SatRec } from 'satellite.js';
import { parseTleText, type TleEntry, tleLineLaunchYear } from '../../../../contract/tle.ts';
import {
  computeOrbitPath,
  orbitalPeriodSeconds,
  propagatePosition,
  type SatellitePosition,
  satelliteRecordOf,
} from './propagation.ts';

/** One satellite's orbit, for other layers to draw. */
export interface SatelliteOrbitTrack {
  readonly noradId: number;
  readonly name: string;
  /** When the track was made. */
  readonly current: SatellitePosition;
  readonly periodSec: number;
  /** Kept in place by `orbitFrameModelMatrix` with `gmstAtBake`. */
  readonly orbitPath: readonly Cartesian3[];
  readonly gmstAtBake: number;
  positionAt(date: Date): SatellitePosition | null;
}

export interface TrackLookup {
  /** Satellites of another year's launch are skipped. */
  launchTime?: string | null;
}

const MIN_MATCH_SCORE = 12;
const COMMON_WORDS = ['group', 'block', 'mission', 'launch', 'falcon', 'rocket'];

export function orbitTrackFromRecord(name: string, satrec: SatRec, date: Date): SatelliteOrbitTrack | null {
  const current = propagatePosition(satrec, date);
  if (!current) return null;
  return {
    noradId: alpha5ToNumber(satrec.satnum),
    name,
    current,
    periodSec: orbitalPeriodSeconds(satrec),
    orbitPath: computeOrbitPath(satrec, date),
    gmstAtBake: gstime(date),
    positionAt: (at) => propagatePosition(satrec, at),
  };
}

/** Searches a whole TLE text. The text is split once, however many launches are looked up in it. */
export function createTleLookup(now: () => number) {
  let last = { text: '', entries: [] as TleEntry[] };
  return (text: string, query: string, lookup?: TrackLookup): SatelliteOrbitTrack | null => {
    if (text !== last.text) last = { text, entries: parseTleText(text) };
    const entry = bestNameMatch(last.entries, query, ({ line1 }) => tleLineLaunchYear(line1), lookup);
    const satrec = entry && satelliteRecordOf(entry);
    return satrec ? orbitTrackFromRecord(entry.name, satrec, new Date(now())) : null;
  };
}

/** The first of those with the highest score. */
export function bestNameMatch<Entry extends { readonly name: string }>(
  entries: Iterable<Entry>,
  query: string,
  yearOf: (entry: Entry) => number | null,
  { launchTime }: TrackLookup = {},
): Entry | null {
  const launchYear = new Date(launchTime ?? Number.NaN).getUTCFullYear();
  const scoreOf = nameScorer(query);
  let best: Entry | null = null;
  let bestScore = MIN_MATCH_SCORE - 1;
  for (const entry of entries) {
    if (launchYear && (yearOf(entry) ?? launchYear) !== launchYear) continue;
    const score = scoreOf(entry.name);
    if (score > bestScore) [best, bestScore] = [entry, score];
  }
  return best;
}

function nameScorer(query: string): (name: string) => number {
  const parts = query.toLowerCase().split(/[^a-z0-9]+/);
  const wanted = parts.join('');
  const words = parts.filter((word) => word.length >= 4 && !COMMON_WORDS.includes(word));
  return (name) => {
    const lower = name.toLowerCase();
    const plain = lower.replace(/[^a-z0-9]/g, '');
    if (!wanted || !plain) return 0;
    if (wanted === plain) return 1000;
    const shorter = Math.min(wanted.length, plain.length);
    const holds = shorter >= 5 && (wanted.includes(plain) || plain.includes(wanted));
    return words.reduce((score, word) => score + (lower.includes(word) ? word.length : 0), holds ? 200 + shorter : 0);
  };
}
