/**
 * Feeds repeat positions, deliver them late or out of order, and now and then put a bus across town. This decides
 * which fixes enter a track, and learns from their arrival how far behind real time the playback must run.
 */
import { isSameTrip, MAX_CLOCK_LEAD_MS, TRANSIT_FIX_FLAGS, type TripContext } from '../../../../../contract/transit.ts';
import type { TransitMode } from '../../../../../contract/transitFeeds.ts';
import { clamp } from '../../../../lib/clamp.ts';
import { flatDistanceM } from '../../../../lib/flatEarth.ts';
import type { Fix, TransitTrack } from './track.ts';

const TRANSIT_SPEED_CAPS_MPS = { bus: 36, tram: 28, subway: 42, rail: 111, ferry: 25, unknown: 56 } as const;
const MIN_DELAY_MS = 25_000;
const MAX_DELAY_MS = 120_000;
/** How many fixes that agree with each other it takes to overrule the track. */
const CONFIRMATIONS = { 'out-of-order': 3, implausible: 2 };

type Disagreement = keyof typeof CONFIRMATIONS;

export interface AdmissionResult {
  readonly accepted: boolean;
  readonly reason: 'first' | 'moved' | 'repeat' | 'conflict' | 'malformed' | 'capacity' | Disagreement;
}

export interface AdmissionOptions {
  readonly wallNowMs: number;
  readonly monoNowMs: number;
  readonly context: TripContext & { readonly mode: TransitMode };
  /** The mode is a guess, so its speed cap can't be trusted. */
  readonly modeInferred?: boolean;
  /** From a snapshot seen before, whose lateness says nothing of the feed's. */
  readonly replayed?: boolean;
}

/** The last so many waits for a fix. */
export class LagHistogram {
  readonly #size: number;
  readonly #inOrder: number[] = [];
  /** Kept sorted, since a feed's quantile is asked for with every fix. */
  readonly #sorted: number[] = [];

  constructor(size = 256) {
    this.#size = size;
  }

  push(lagMs: number): void {
    if (!(lagMs >= 0)) return;
    if (this.#inOrder.push(lagMs) > this.#size) this.#sorted.splice(this.#sorted.indexOf(this.#inOrder.shift()!), 1);
    this.#sorted.splice(this.#sorted.findLastIndex((value) => value <= lagMs) + 1, 0, lagMs);
  }

  quantile(share: number): number {
    return this.#sorted[Math.ceil(this.#sorted.length * share) - 1] ?? 0;
  }
}

export function fixDistanceM(a: Fix, b: Fix): number {
  return flatDistanceM(a.lat, a.lon, b.lat, b.lon);
}

function isValidFix({ t, lat, lon }: Fix): boolean {
  return Number.isFinite(t) && t >= 0 && Math.abs(lat) <= 90 && Math.abs(lon) <= 180;
}

export class FixAdmission {
  /** How far behind real time the playback must run to always have a later fix to move towards. */
  targetDelayMs = MIN_DELAY_MS;
  acceptedAt = Number.NaN;
  acceptedMono = Number.NaN;
  /** How often a run of fixes has overruled the track. */
  resets = 0;
  readonly #track: TransitTrack;
  readonly #lag = new LagHistogram(32);
  readonly #feedLag: LagHistogram;
  #speedCapMps: number = TRANSIT_SPEED_CAPS_MPS.unknown;
  #pending: { fix: Fix; reason: Disagreement; count: number } | null = null;

  constructor(track: TransitTrack, feedLag: LagHistogram) {
    this.#track = track;
    this.#feedLag = feedLag;
  }

  /** A step of less than a second may cover one second's worth. */
  readonly isPlausibleStep = (earlier: Fix, later: Fix): boolean =>
    fixDistanceM(earlier, later) <= this.#speedCapMps * Math.max(1, (later.t - earlier.t) / 1000);

  admit(fix: Fix, { wallNowMs, monoNowMs, context, modeInferred, replayed }: AdmissionOptions): AdmissionResult {
    const track = this.#track;
    if (!isValidFix(fix) || fix.t > wallNowMs + MAX_CLOCK_LEAD_MS) return { accepted: false, reason: 'malformed' };
    const newest = track.count > 0 ? track.read(track.count - 1) : null;
    if (newest?.t === fix.t) {
      return { accepted: false, reason: newest.lat === fix.lat && newest.lon === fix.lon ? 'repeat' : 'conflict' };
    }
    this.#speedCapMps = TRANSIT_SPEED_CAPS_MPS[modeInferred ? 'unknown' : context.mode];

    let reason: AdmissionResult['reason'] = newest ? 'moved' : 'first';
    let epoch = newest?.epoch ?? 1;
    const nextEpoch = Math.max(epoch, ...track.epochs.keys()) + 1;
    const known = track.epochs.get(epoch);
    if (known && !isSameTrip(known, context)) epoch = nextEpoch;
    if (newest && (fix.t < newest.t || !this.isPlausibleStep(newest, fix))) {
      reason = fix.t < newest.t ? 'out-of-order' : 'implausible';
      const witness = this.#confirm(fix, reason);
      if (!witness) return { accepted: false, reason };
      if (reason === 'out-of-order') {
        track.restart();
        track.displayT = Number.NaN;
      }
      epoch = nextEpoch;
      track.append({ ...witness, epoch, flags: (witness.flags ?? 0) | TRANSIT_FIX_FLAGS.BREAK });
      this.resets++;
    }

    track.prune(wallNowMs);
    const flags = (fix.flags ?? 0) | TRANSIT_FIX_FLAGS.LIVE;
    if (!track.append({ ...fix, epoch, flags, receivedAt: wallNowMs })) return { accepted: false, reason: 'capacity' };
    track.epochs.set(epoch, context);
    if (!replayed && reason === 'first') this.#setDelay(Math.max(0, wallNowMs - fix.t) + 20_000);
    if (!replayed && reason === 'moved') {
      // For so long the previous fix was the newest one known.
      const lagMs = wallNowMs - newest!.t;
      this.#lag.push(lagMs);
      this.#feedLag.push(lagMs);
      this.#setDelay(Math.max(this.#lag.quantile(0.95), this.#feedLag.quantile(0.9)) + 5_000);
    }
    this.acceptedAt = wallNowMs;
    this.acceptedMono = monoNowMs;
    this.#pending = null;
    return { accepted: true, reason };
  }

  /** Holds a fix that disagrees with the track. Once the run is long enough, returns the fix held before it. */
  #confirm(fix: Fix, reason: Disagreement): Fix | null {
    const held = this.#pending;
    if (held?.fix.t === fix.t) return null;
    const agrees = held?.reason === reason && fix.t > held.fix.t && this.isPlausibleStep(held.fix, fix);
    this.#pending = { fix, reason, count: agrees ? held.count + 1 : 1 };
    return agrees && this.#pending.count >= CONFIRMATIONS[reason] ? held.fix : null;
  }

  #setDelay(delayMs: number): void {
    this.targetDelayMs = clamp(delayMs, MIN_DELAY_MS, MAX_DELAY_MS);
  }
}
