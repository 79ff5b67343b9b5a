import { clamp } from '../../lib/clamp.ts';
import type { LabelRect } from './labelGrid.ts';

export const LABEL_ARBITER_TIMING = Object.freeze({
  fadeInMs: 150,
  fadeOutMs: 300,
  /** Labels younger than this are kept before all others of their layer. */
  minimumLifetimeMs: 2500,
  /** Added to the fade-out: for so long a dropped label stays away, so that it doesn't flicker. */
  cooldownMs: 1200,
});

/** From the drop to the return, at the earliest. */
export const BLOCKED_MS = LABEL_ARBITER_TIMING.fadeOutMs + LABEL_ARBITER_TIMING.cooldownMs;
/** One place that a label may take. */
export interface LabelPlacement {
  /** Names the side; a label keeps to the side it was shown on. */
  corner: string;
  rect: LabelRect;
  leadFromX?: number;
  leadFromY?: number;
}

export interface LabelCandidate {
  /** Identity from solve to solve. */
  readonly key: string;
  /** The competitor whose quota the label counts for. */
  readonly layerId: string;
  /** The thing's own id within its layer. */
  readonly sourceId: unknown;
  readonly priority?: number;
  /** How much of it shows at its place in the keyhole; at 0 it doesn't take part. */
  readonly keyholeAlpha: number;
  readonly centerDistance?: number;
  /** In order of preference. */
  readonly placements: readonly LabelPlacement[];
  /** The anchor. */
  readonly screenX?: number;
  readonly screenY?: number;
  /** Without fades, cooldown and remembered side. */
  readonly stateless?: boolean;
}

/** What the arbiter remembers of a label that is or was on show. Times in milliseconds. */
export interface LabelState<Candidate extends LabelCandidate = LabelCandidate> {
  readonly key: string;
  selected: boolean;
  selectedAt: number;
  enterStartedAt: number;
  exitStartedAt: number | null;
  cooldownUntil: number;
  corner: string | null;
  stateless: boolean;
  lastCandidate: Candidate;
  lastPlacement: LabelPlacement;
  /** The solve that accepted it last. */
  acceptedIn: number;
}

/** How strongly a label shows in the course of its fades. */
export function labelTemporalAlpha(
  { stateless, selected, enterStartedAt, exitStartedAt }: LabelState<LabelCandidate>,
  now: number,
): number {
  if (stateless) return selected ? 1 : 0;
  return selected
    ? clamp((now - enterStartedAt) / LABEL_ARBITER_TIMING.fadeInMs, 0, 1)
    : clamp(1 - (now - exitStartedAt!) / LABEL_ARBITER_TIMING.fadeOutMs, 0, 1);
}

export function placementOn<Placement extends LabelPlacement>(
  { placements }: { readonly placements: readonly Placement[] },
  corner: string | null,
): Placement | undefined {
  for (const placement of placements) {
    if (placement.corner === corner && isValid(placement.rect)) return placement;
  }
  return undefined;
}

/** Drops a label: it starts to fade out, and stays away for a while. */
export function leave(state: LabelState<LabelCandidate>, now: number): void {
  state.selected = false;
  state.exitStartedAt = now;
  state.cooldownUntil = state.stateless ? 0 : now + BLOCKED_MS;
}

export function isValid({ x, y, w, h }: LabelRect): boolean {
  return w > 0 && h > 0 && Number.isFinite(x + y + w + h);
}
