/** ELASTIC gives every layer the same share, WEIGHTED gives more to layers with many labels or a high weight. */
export const LABEL_STRATEGIES = ['ELASTIC', 'WEIGHTED'] as const;
export type LabelStrategy = (typeof LABEL_STRATEGIES)[number];

export function normalizeLabelStrategy(value: unknown, fallback: unknown = 'ELASTIC'): LabelStrategy {
  return asStrategy(value) ?? asStrategy(fallback) ?? 'ELASTIC';
}

function asStrategy(value: unknown): LabelStrategy | undefined {
  const name = String(value).trim().toUpperCase();
  return LABEL_STRATEGIES.find((strategy) => strategy === name);
}

/** One competitor for labels. */
export interface LabelShare {
  readonly id: string;
  demand: number;
  /** How much the layer counts under WEIGHTED. */
  weight: number;
  quota: number;
}

export type LabelDemand = ReadonlyMap<string, number> | Readonly<Record<string, number>>;

/** How many labels each layer may show: never more than it asks for, and all of the capacity when the demand is there. */
export function allocateLabelQuotas(
  demand: LabelDemand,
  capacity: number,
  strategy: unknown = 'ELASTIC',
  weights: Readonly<Record<string, number>> = {},
): Map<string, number> {
  const shares = demandEntries(demand)
    .map(([id, count]) => ({ id, demand: wholeCount(count), weight: weights[id] ?? 1, quota: 0 }))
    .filter((share) => share.demand > 0)
    .sort(byId);
  shareCapacity(shares, capacity, normalizeLabelStrategy(strategy));
  return new Map(shares.map((share) => [share.id, share.quota]));
}

export function demandEntries(demand: LabelDemand): [string, number][] {
  return demand instanceof Map ? [...demand] : Object.entries(demand);
}

export function wholeCount(value: unknown): number {
  return Math.max(0, Math.floor(Number(value)) || 0);
}

export function byId(a: { id: string }, b: { id: string }): number {
  return a.id < b.id ? -1 : a.id > b.id ? 1 : 0;
}

/** Fills in the quotas of layers that come sorted by id. */
export function shareCapacity(shares: LabelShare[], capacity: number, strategy: LabelStrategy): void {
  let demand = 0;
  for (const share of shares) {
    share.quota = 0;
    demand += share.demand;
  }
  const total = Math.min(demand, wholeCount(capacity));
  if (total === 0) return;
  if (strategy === 'WEIGHTED') shareByWeight(shares, total);
  else shareEvenly(shares, total);
}

function shareEvenly(shares: LabelShare[], total: number): void {
  const base = Math.floor(total / shares.length);
  const luckyOnes = total % shares.length;
  let left = total;
  shares.forEach((share, index) => {
    share.quota = Math.min(share.demand, base + (index < luckyOnes ? 1 : 0));
    left -= share.quota;
  });
  dealOut(shares, left);
}

function shareByWeight(shares: LabelShare[], total: number): void {
  const ranked = shares.map((share) => ({ share, weight: weightOf(share), fraction: 0 }));
  const byWeight = (a: Ranked, b: Ranked) => b.weight - a.weight || byId(a.share, b.share);
  type Ranked = (typeof ranked)[number];

  let left = total;
  if (total >= shares.length) {
    for (const share of shares) share.quota = 1;
    left -= shares.length;
  }
  const weightSum = ranked.reduce((sum, { weight }) => sum + weight, 0);
  const divided = left;
  if (weightSum > 0) {
    for (const entry of ranked) {
      const exact = (divided * entry.weight) / weightSum;
      const given = Math.min(entry.share.demand - entry.share.quota, Math.floor(exact));
      entry.fraction = exact - Math.floor(exact);
      entry.share.quota += given;
      left -= given;
    }
    for (const { share } of [...ranked].sort((a, b) => b.fraction - a.fraction || byWeight(a, b))) {
      if (left === 0 || share.quota >= share.demand) continue;
      share.quota += 1;
      left -= 1;
    }
  }
  dealOut(
    ranked.sort(byWeight).map(({ share }) => share),
    left,
  );
}

function weightOf({ demand, weight }: LabelShare): number {
  return Math.sqrt(demand) * Math.max(0.05, Number.isFinite(weight) ? weight : 1);
}

/** One label at a time to every layer that still wants one. */
function dealOut(shares: LabelShare[], count: number): void {
  let left = count;
  while (left > 0) {
    const before = left;
    for (const share of shares) {
      if (left === 0 || share.quota >= share.demand) continue;
      share.quota += 1;
      left -= 1;
    }
    if (left === before) return;
  }
}
