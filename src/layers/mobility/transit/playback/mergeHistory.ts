/*
 * Merges the track's own fixes with the server's, both sorted together by time. From the track's
 * oldest fix it walks outwards in both directions, dropping what can't be reached at a plausible
 * speed, and then refills the track with the rest. The speed cap and the age limit come from the
 * admission, and an empty track is left alone.
 */
import {
  isSameTrip,
  TRANSIT_FIX_FLAGS,
  TRANSIT_RETENTION_MS,
  type TransitHistory,
} from '../../../../../contract/transit.ts';
import type { FixAdmission } from './admission.ts';
import type { Fix, TransitTrack } from './track.ts';

type Step = (earlier: Fix, later: Fix) => boolean;

/** Adds the server's history to a track, without disturbing the stretch that is being shown. */
export function mergeTrackHistory(track: TransitTrack, admission: FixAdmission, history: TransitHistory): void {
  const own = track.readAll();
  const [oldest] = own;
  if (!oldest) return;
  const ownTimes = new Set(own.map(({ t }) => t));
  // Finds nothing while `displayT` is NaN or before the oldest fix; then no stretch needs
  // protecting.
  const shownIndex = own.findLastIndex(({ t }) => t <= track.displayT);
  const [from, to] = shownIndex < 0 ? [] : [own[shownIndex], own[shownIndex + 1]];
  const epochs = new Map(history.epochs.map(({ id, ...context }) => [id, localEpoch(track, context)]));
  const added = history.fixes
    .filter(([t]) => t >= admission.acceptedAt - TRANSIT_RETENTION_MS && !ownTimes.has(t))
    .filter(([t]) => !(from && to && t > from.t && t < to.t))
    .map(
      ([t, lat, lon, flags, id]): Fix => ({
        t,
        lat,
        lon,
        flags: flags & ~TRANSIT_FIX_FLAGS.LIVE,
        epoch: epochs.get(id),
      }),
    );

  const candidates = [...own, ...added].sort((a, b) => a.t - b.t);
  const start = candidates.indexOf(oldest);
  const { isPlausibleStep } = admission;
  // The speed check divides by later minus earlier, so a walk into the past must swap its
  // arguments back.
  const backwards: Step = (later, earlier) => isPlausibleStep(earlier, later);
  // Both walks start at `oldest`, so `slice(1)` drops its second copy.
  const kept = [
    ...keepAgreeing(candidates.slice(0, start + 1).reverse(), backwards, ownTimes).reverse(),
    ...keepAgreeing(candidates.slice(start), isPlausibleStep, ownTimes).slice(1),
  ];

  while (kept.length > track.capacity) {
    const index = kept.findIndex((fix) => fix !== from && fix !== to);
    kept.splice(index, 1);
    // Without the break, a fix dropped from the middle would leave a gap to glide across.
    if (index > 0 && kept[index]) markBreak(kept[index]);
    track.truncated = true;
  }
  track.restart();
  for (const [index, fix] of kept.entries()) {
    // Own fixes and confirmed pairs are kept even after an implausible step.
    if (index > 0 && !isPlausibleStep(kept[index - 1]!, fix)) markBreak(fix);
    track.append(fix);
  }
  track.truncated ||= history.truncated === true;
}

/** Walks from the first fix on. A fix that can't be reached is kept only when the next one agrees with it. */
function keepAgreeing([first, ...others]: Fix[], agrees: Step, ownTimes: ReadonlySet<number>): Fix[] {
  const kept = [first!];
  let held: Fix | null = null;
  for (const fix of others) {
    if (ownTimes.has(fix.t) || agrees(kept.at(-1)!, fix)) kept.push(fix);
    else if (held && agrees(held, fix)) kept.push(held, fix);
    held = kept.at(-1) === fix ? null : fix;
  }
  return kept;
}

function localEpoch({ epochs }: TransitTrack, context: Parameters<typeof isSameTrip>[0]): number {
  const epoch = [...epochs].find(([, known]) => isSameTrip(known, context))?.[0] ?? Math.max(0, ...epochs.keys()) + 1;
  // Stored at once, so that the next unknown trip gets a higher number.
  epochs.set(epoch, context);
  return epoch;
}

function markBreak(fix: Fix): void {
  fix.flags = (fix.flags ?? 0) | TRANSIT_FIX_FLAGS.BREAK;
}
