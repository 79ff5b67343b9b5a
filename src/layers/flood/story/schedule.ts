/** The story runs on one number, its progress from 0 to 1. This module says what is current at each progress. */

import type { FloodCorridorPoint, FloodObservation } from '../../../../contract/floodEvent.ts';
import { clamp } from '../../../lib/clamp.ts';
import { clamp01, mix, smoothstepBetween } from '../easing.ts';

export const STORY_DURATION_SEC = 90;
const FLOOD_WINDOW_START = 0.22;
const FLOOD_WINDOW_END = 0.84;
/** The share of a site's turn for which the camera rests and the card stays. */
export const STORY_HOLD_FRACTION = 0.62;
/** Where in its turn a card is fully shown. */
export const DEFAULT_BEAT_REVEAL = 0.36;
/** Just past 1, so that the last observation is still current at the end. */
const LAST_DEACTIVATION = 1.000001;

export interface ScheduleEntry {
  readonly observation: FloodObservation;
  readonly activationProgress: number;
  readonly deactivationProgress: number;
}

export type ObservationSchedule = readonly ScheduleEntry[];

export interface Span {
  readonly start: number;
  readonly target: number;
}

export function scheduleObservations(
  evidenceSpine: readonly FloodObservation[],
  corridor: readonly FloodCorridorPoint[],
): ObservationSchedule {
  const firstM = corridor[0]?.chainageM ?? 0;
  const spanM = Math.max(1, (corridor.at(-1)?.chainageM ?? 0) - firstM);
  const activationOf = ({ mode, chainageM, storyProgress = 0 }: FloodObservation['trigger']) =>
    mode === 'corridor' && chainageM !== undefined
      ? mix(FLOOD_WINDOW_START, FLOOD_WINDOW_END, clamp01((chainageM - firstM) / spanM))
      : clamp01(storyProgress);
  return evidenceSpine
    .map((observation) => ({ observation, activationProgress: activationOf(observation.trigger) }))
    .sort((a, b) => a.activationProgress - b.activationProgress)
    .map((entry, i, all) => ({ ...entry, deactivationProgress: all[i + 1]?.activationProgress ?? LAST_DEACTIVATION }));
}

/** -1 before the first. */
export function activeObservationIndex(progress: number, schedule: ObservationSchedule): number {
  let index = schedule.length - 1;
  while (index >= 0 && schedule[index]!.activationProgress > progress) index--;
  return index;
}

export function adjacentObservationIndex(progress: number, schedule: ObservationSchedule, direction: number): number {
  const active = Math.max(0, activeObservationIndex(progress, schedule));
  return clamp(active + Math.sign(direction), 0, schedule.length - 1);
}

export function beatIndex(id: string | null, schedule: ObservationSchedule): number {
  return schedule.findIndex(({ observation }) => observation.id === id);
}

export function beatProgressRange(id: string | null, schedule: ObservationSchedule): Span | null {
  const entry = schedule[beatIndex(id, schedule)];
  return entry ? { start: entry.activationProgress, target: clamp01(entry.deactivationProgress) } : null;
}

export function beatRevealProgress(
  id: string | null,
  schedule: ObservationSchedule,
  reveal = DEFAULT_BEAT_REVEAL,
): number | null {
  const range = beatProgressRange(id, schedule);
  return range && mix(range.start, range.target, clamp01(reveal));
}

/** How much of the corridor is drawn at this progress. */
export function storyFloodFraction(
  progress: number,
  { start = FLOOD_WINDOW_START, end = FLOOD_WINDOW_END }: { start?: number; end?: number } = {},
): number {
  return progress <= start ? 0 : progress >= end ? 1 : (progress - start) / (end - start);
}

export function formatStoryClock(fraction: number, totalSec: number): string {
  const seconds = Math.round(clamp01(fraction) * Math.max(0, totalSec || 0));
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
}

/** A card comes in as anchor, leader, content, and leaves in the reverse order. */
export function evidenceCardEnvelope(progress: number, { activationProgress, deactivationProgress }: ScheduleEntry) {
  const turn = Math.max(0.000001, deactivationProgress - activationProgress);
  const localProgress = clamp01((clamp01(progress) - activationProgress) / turn);
  const turnSec = Math.max(0.25, turn * STORY_DURATION_SEC);
  const smooth = (from: number, to: number) => smoothstepBetween(from, to, localProgress);

  const anchorEnd = Math.min(0.12, 0.25 / turnSec);
  const leaderStart = 0.35 * anchorEnd;
  const leaderEnd = Math.min(0.24, leaderStart + 0.35 / turnSec);
  const contentStart = Math.min(leaderEnd, leaderStart + 0.12 / turnSec);
  const contentIn = smooth(contentStart, Math.min(0.34, contentStart + 0.6 / turnSec));
  const contentOut = smooth(STORY_HOLD_FRACTION, 0.78);
  return {
    alpha: Math.min(smooth(0, anchorEnd), 1 - smooth(0.86, 1)),
    scale: (0.96 + 0.04 * contentIn) * (1 - 0.03 * contentOut),
    leaderProgress: Math.min(smooth(leaderStart, leaderEnd), 1 - smooth(0.74, 0.9)),
    contentAlpha: Math.min(contentIn, 1 - contentOut),
    localProgress,
  };
}
