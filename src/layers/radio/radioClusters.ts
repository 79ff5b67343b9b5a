const PIXEL_RANGE = 42;
const MIN_CLUSTER_SIZE = 3;

export interface OnScreen {
  readonly id: string;
  readonly x: number;
  readonly y: number;
}

export interface Cluster<Member> {
  /** Stays while its members drift, so that its label doesn't flicker. */
  readonly id: string;
  readonly members: readonly Member[];
}

/** Gathers crowded points. Each crowd forms round its first point, so the same order gives the same crowds. */
export function createClusterer<Member extends OnScreen>() {
  let identityOf = new Map<string, string>();
  let sequence = 0;

  /** The identity that most of the members had, unless a larger cluster has taken it. */
  function inherit(members: readonly Member[], taken: ReadonlySet<string>): string {
    const votes = new Map<string, number>();
    for (const { id } of members) {
      const before = identityOf.get(id);
      if (before && !taken.has(before)) votes.set(before, (votes.get(before) ?? 0) + 1);
    }
    return [...votes].sort((a, b) => b[1] - a[1])[0]?.[0] ?? `stable:${++sequence}`;
  }

  /** The largest cluster first. */
  return function cluster(points: readonly Member[]): { clusters: Cluster<Member>[]; singles: Member[] } {
    const { crowds, singles } = gather(points);
    const taken = new Set<string>();
    const clusters = crowds
      .sort((a, b) => b.length - a.length)
      .map((members) => {
        const id = inherit(members, taken);
        taken.add(id);
        return { id, members };
      });
    identityOf = new Map(clusters.flatMap(({ id, members }) => members.map((member) => [member.id, id] as const)));
    return { clusters, singles };
  };
}

function gather<Member extends OnScreen>(points: readonly Member[]) {
  const cellOf = (x: number, y: number) => Math.floor(x / PIXEL_RANGE) * 100_000 + Math.floor(y / PIXEL_RANGE);
  const cells = new Map<number, Member[]>();
  for (const point of points) {
    const cell = cellOf(point.x, point.y);
    if (!cells.get(cell)?.push(point)) cells.set(cell, [point]);
  }
  const free = new Set(points);
  const crowds: Member[][] = [];
  for (const { x, y } of free) {
    const around = [-1, 0, 1].flatMap((dx) =>
      [-1, 0, 1].flatMap((dy) => cells.get(cellOf(x + dx * PIXEL_RANGE, y + dy * PIXEL_RANGE)) ?? []),
    );
    const crowd = around.filter(
      (other) => free.has(other) && Math.max(Math.abs(other.x - x), Math.abs(other.y - y)) <= PIXEL_RANGE,
    );
    if (crowd.length < MIN_CLUSTER_SIZE) continue;
    for (const member of crowd) free.delete(member);
    crowds.push(crowd);
  }
  return { crowds, singles: [...free] };
}
