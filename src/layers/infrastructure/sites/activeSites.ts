import { byId } from '../../../overlay/labels/labelQuotas.ts';

/** Which of thousands of sites get a stem, and which of those a card. */

const INCUMBENT_BONUS = 250;
const FAR_DISTANCE_M = 12_000_000;
const DISTANCE_PENALTY = 200;
const GRACE_MISSES = 2;
const GRACE_MS = 4_000;

export const CARD_COHORT_LIMIT = 160;

export interface Ranked {
  readonly id: string;
  readonly priority: number;
}

export interface Sighted<Site> {
  readonly site: Site;
  readonly distanceM: number;
}

export function infrastructureActiveLimit(cameraHeightM: number): number {
  if (cameraHeightM < 200_000) return 420;
  return cameraHeightM < 3_000_000 ? 200 : 80;
}

export function infrastructureMotionEpsilonM(cameraHeightM: number): number {
  return Math.max(250, 0.02 * cameraHeightM || 0);
}

/** Remembers who is active, and lets one that drops out stay a moment: the edge of the view would flicker otherwise. */
export function createActiveSites<Site extends Ranked>() {
  let active = new Set<Site>();
  let graced = new Map<Site, { misses: number; since: number }>();

  return function choose(inSight: readonly Sighted<Site>[], limit: number, nowMs: number): ReadonlySet<Site> {
    const selected = new Set(selectActiveInfrastructure(inSight, active, limit));
    const leaving = [...active]
      .filter((site) => !selected.has(site))
      .map((site) => {
        const { misses = 0, since = nowMs } = graced.get(site) ?? {};
        return [site, { misses: misses + 1, since }] as const;
      })
      .filter(([, { misses, since }]) => misses <= GRACE_MISSES && nowMs - since < GRACE_MS)
      .sort(([a, first], [b, second]) => second.since - first.since || first.misses - second.misses || byId(b, a));
    graced = new Map(leaving.slice(0, limit - selected.size));
    active = new Set([...selected, ...graced.keys()]);
    return active;
  };
}

function selectActiveInfrastructure<Site extends Ranked>(
  inSight: readonly Sighted<Site>[],
  active: ReadonlySet<Site>,
  limit: number,
): Site[] {
  const scored = inSight.map(({ site, distanceM }) => {
    const penalty = DISTANCE_PENALTY * Math.min(1, distanceM / FAR_DISTANCE_M);
    return { site, distanceM, score: site.priority + (active.has(site) ? INCUMBENT_BONUS : 0) - penalty };
  });
  // Sorting plain numbers is many times quicker, and tells which few need the whole comparison.
  const threshold =
    Float64Array.from(scored, ({ score }) => score)
      .sort()
      .at(-limit) ?? Number.NEGATIVE_INFINITY;
  return scored
    .filter(({ score }) => score >= threshold)
    .sort((a, b) => b.score - a.score || a.distanceM - b.distanceM || byId(a.site, b.site))
    .slice(0, limit)
    .map(({ site }) => site);
}

export interface CardGrid<Site> {
  readonly width: number;
  readonly height: number;
  readonly cellPx: number;
  project(site: Site): { x: number; y: number } | undefined;
}

/** The best of each cell of the screen, then the second best. */
export function pickCardsByGrid<Site extends Ranked>(sites: readonly Site[], grid: CardGrid<Site>): Site[] {
  const { width, height, cellPx, project } = grid;
  const taken = new Map<string, number>();
  const places: [Site[], Site[]] = [[], []];
  for (const site of sites.toSorted((a, b) => b.priority - a.priority || byId(a, b))) {
    const { x, y } = project(site) ?? { x: Number.NaN, y: Number.NaN };
    if (!(x >= -cellPx && x <= width + cellPx && y >= -cellPx && y <= height + cellPx)) continue;
    const cell = `${Math.floor(x / cellPx)}:${Math.floor(y / cellPx)}`;
    const before = taken.get(cell) ?? 0;
    taken.set(cell, before + 1);
    places[before]?.push(site);
  }
  return places.flat().slice(0, CARD_COHORT_LIMIT);
}
