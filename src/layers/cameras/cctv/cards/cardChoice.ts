import { haversineKm } from '../../../../../contract/geo.ts';
import { clamp } from '../../../../lib/clamp.ts';
import { byId } from '../../../../overlay/labels/labelQuotas.ts';
import type { ScreenProjector } from '../../screenProjector.ts';
import type { CctvRecord, CctvState } from '../cctvState.ts';
import { isVideoFeedType } from '../model/pose.ts';

export const CARD_LIMIT_FAR = 40;
const CARD_LIMIT_MID = 28;
const CARD_LIMIT_NEAR = 20;
export const CARD_LIMIT_WHILE_LOADING = 16;
export const CARD_MIN_SEPARATION_PX = 112;
const CARD_VIEW_MARGIN_RATIO = 0.06;
/** A card that is shown already ranks a little better, so that a small move doesn't swap it. */
const CARD_INCUMBENT_FACTOR = 0.8;
const CARD_CENTRE_WEIGHT = 0.5;
const CARD_DISTANCE_PERCENTILE = 0.9;
const CARD_GRID_COLS = 5;
const CARD_GRID_ROWS = 4;
const CARD_GRACE_PASSES = 2;
const CARD_GRACE_MS = 5000;

/** A camera in view, at this point of the canvas. */
export interface CardCandidate {
  readonly id: string;
  readonly distanceKm: number;
  readonly sx: number;
  readonly sy: number;
  rankKm: number;
}

export interface CardGrace {
  readonly misses: number;
  readonly since: number;
}

export function cardBudgetForHeight(heightM: number): number {
  return heightM <= 2500 ? CARD_LIMIT_NEAR : heightM <= 15_000 ? CARD_LIMIT_MID : CARD_LIMIT_FAR;
}

/** The cameras in view that may get a card: neither the active one nor those that send video. */
export function findCardCandidates(
  { records, active, viewpoint }: Pick<CctvState, 'records' | 'active' | 'viewpoint'>,
  projector: ScreenProjector,
): CardCandidate[] {
  const candidates: CardCandidate[] = [];
  for (const record of records as readonly Pick<CctvRecord, 'camera' | 'position'>[]) {
    if (record === active || !projector.isInView(record.position, CARD_VIEW_MARGIN_RATIO)) continue;
    const { id, lat, lon, feedType } = record.camera;
    if (isVideoFeedType(feedType)) continue;
    const distanceKm = haversineKm(viewpoint.lat, viewpoint.lon, lat, lon);
    candidates.push({ id, distanceKm, sx: projector.x, sy: projector.y, rankKm: 0 });
  }
  return candidates;
}

/** The best of each cell of the screen first, then the best of the rest. Near and central is good. */
export function selectAmbientCards(
  candidates: readonly CardCandidate[],
  {
    limit,
    incumbentIds,
    viewW,
    viewH,
  }: { limit: number; incumbentIds: ReadonlySet<string>; viewW: number; viewH: number },
): CardCandidate[] {
  const distances = new Float64Array(candidates.map(({ distanceKm }) => distanceKm)).sort();
  const farKm = distances[Math.round(CARD_DISTANCE_PERCENTILE * (distances.length - 1))] ?? 0;
  const halfDiagonal = Math.hypot(viewW, viewH) / 2;
  const leaders = new Map<number, CardCandidate>();
  const best: CardCandidate[] = [];
  for (const candidate of candidates) {
    const { id, distanceKm, sx, sy } = candidate;
    const offset = Math.min(1, Math.sqrt((sx - viewW / 2) ** 2 + (sy - viewH / 2) ** 2) / halfDiagonal);
    const rankKm = (1 - CARD_CENTRE_WEIGHT) * distanceKm + CARD_CENTRE_WEIGHT * farKm * offset;
    candidate.rankKm = incumbentIds.has(id) ? rankKm * CARD_INCUMBENT_FACTOR : rankKm;
    const column = clamp(Math.floor((sx / viewW) * CARD_GRID_COLS), 0, CARD_GRID_COLS - 1);
    const cell = clamp(Math.floor((sy / viewH) * CARD_GRID_ROWS), 0, CARD_GRID_ROWS - 1) * CARD_GRID_COLS + column;
    const leader = leaders.get(cell);
    if (!leader || byRank(candidate, leader) < 0) leaders.set(cell, candidate);
    // Only the best `limit` can follow the leaders, so thousands need no sorting.
    if (best.length === limit && byRank(candidate, best.at(-1)!) > 0) continue;
    best.splice(best.findLastIndex((other) => byRank(other, candidate) < 0) + 1, 0, candidate);
    best.length = Math.min(limit, best.length);
  }
  return [...new Set([...[...leaders.values()].sort(byRank), ...best])].slice(0, limit);
}

/** In order, leaving out whoever stands too close to an earlier one. */
export function pickSeparatedCards(candidates: readonly CardCandidate[]): string[] {
  const accepted: CardCandidate[] = [];
  for (const candidate of candidates) {
    const isClear = ({ sx, sy }: CardCandidate) =>
      Math.hypot(sx - candidate.sx, sy - candidate.sy) >= CARD_MIN_SEPARATION_PX;
    if (accepted.every(isClear)) accepted.push(candidate);
  }
  return accepted.map(({ id }) => id);
}

/** Lets a card that has lost its place stay a little, while there is room. */
export function retainCardsWithGrace(choice: {
  selectedIds: readonly string[];
  builtIds: Iterable<string>;
  graceState: ReadonlyMap<string, CardGrace>;
  nowMs: number;
  cardLimit: number;
}): { keepIds: string[]; graceState: Map<string, CardGrace> } {
  const { selectedIds, builtIds, graceState, nowMs, cardLimit } = choice;
  const waiting = [...builtIds]
    .filter((id) => !selectedIds.includes(id))
    .map((id) => ({ id, misses: (graceState.get(id)?.misses ?? 0) + 1, since: graceState.get(id)?.since ?? nowMs }))
    .filter(({ misses, since }) => misses <= CARD_GRACE_PASSES && nowMs - since < CARD_GRACE_MS)
    .sort((a, b) => a.since - b.since || b.misses - a.misses || byId(a, b));
  const kept = waiting.slice(Math.max(0, waiting.length - Math.max(0, cardLimit - selectedIds.length)));
  return {
    keepIds: [...selectedIds, ...kept.map(({ id }) => id)],
    graceState: new Map(kept.map((grace) => [grace.id, grace])),
  };
}

const byRank = (a: CardCandidate, b: CardCandidate) => a.rankKm - b.rankKm || a.distanceKm - b.distanceKm || byId(a, b);
