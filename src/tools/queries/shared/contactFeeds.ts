/** What the tools for aircraft and for ships have in common. */
import { TRACK_MAX_POINTS } from '../../../../contract/tools/queryArguments.ts';
import type { AircraftSnapshot } from '../../../layers/aircraft/contacts.ts';
import { pointOf } from './areas.ts';
import { isoTime, plural, roundPoint, thinEvenly } from './results.ts';

interface Fix {
  readonly latitude: number;
  readonly longitude: number;
  readonly observedAtMs: number | null;
}

export function feedMeta({
  source,
  coverage,
  observedAtMs,
  freshness,
}: Pick<AircraftSnapshot, 'source' | 'coverage' | 'observedAtMs' | 'freshness'>) {
  return { source, coverage, observed_at: isoTime(observedAtMs), freshness };
}

/** `more` gives the fields of a point besides its time and place. */
export function describeTrack<Point extends Fix>(
  id: string,
  records: readonly Point[],
  more?: (point: Point) => object,
) {
  const all = records
    .filter(({ observedAtMs }) => observedAtMs !== null)
    .sort((a, b) => a.observedAtMs! - b.observedAtMs!);
  const points = thinEvenly(all, TRACK_MAX_POINTS).map((point) => ({
    time: isoTime(point.observedAtMs),
    ...roundPoint(pointOf(point)),
    ...more?.(point),
  }));
  const newest = points.at(-1) ?? null;
  return {
    summary: newest
      ? `${plural(all.length, 'position')} for ${id} from ${points[0]!.time} to ${newest.time}.`
      : `No recent track is available for ${id}.`,
    newest,
    track: { total: all.length, returned: points.length, thinned: points.length < all.length, points },
  };
}
