// What a solve over 2,000 labels costs beside its bare minimum: `node --import tsx src/overlay/labels/labelArbiter.bench.ts`
import { LabelArbiter, type LabelCandidate, type LabelPlacement } from './labelArbiter.ts';
import { LabelGrid } from './labelGrid.ts';

const COUNT = 2000;
const ROUNDS = 300;
const WIDTH = 1440;
const HEIGHT = 900;

let seed = 1;
const random = () => {
  seed = (seed * 16807) % 2147483647;
  return seed / 2147483647;
};

function crowd(kinds: number): LabelCandidate[] {
  return Array.from({ length: COUNT }, (_, index) => {
    const x = random() * WIDTH;
    const y = random() * HEIGHT;
    const w = 60 + Math.round(random() * 60);
    const place = (corner: string, left: number, top: number): LabelPlacement => ({
      corner,
      rect: { x: Math.round(left), y: Math.round(top), w, h: 19 },
    });
    return {
      key: `source\0${index}`,
      layerId: `layer ${index % 3}`,
      sourceId: String(index),
      priority: index % kinds,
      keyholeAlpha: 1,
      screenX: x,
      screenY: y,
      placements: [
        place('above', x - w / 2, y - 31),
        place('below', x - w / 2, y + 12),
        place('right', x + 12, y - 9),
        place('left', x - 12 - w, y - 9),
      ],
    };
  });
}

/** The least that any solver does: rank the crowd and look for a free place for each. */
function floor(candidates: LabelCandidate[], grid: LabelGrid): number {
  const ranked = candidates.toSorted((a, b) => b.priority! - a.priority! || (a.key < b.key ? -1 : 1));
  grid.clear();
  let placed = 0;
  for (const { placements } of ranked) {
    const free = placements.find(({ rect }) => grid.gap(rect, 4) >= 4);
    if (!free) continue;
    grid.add(free.rect);
    placed += 1;
  }
  return placed;
}

function time(name: string, run: (round: number) => number): number {
  for (let round = 0; round < 50; round += 1) run(round);
  const start = performance.now();
  let labels = 0;
  for (let round = 0; round < ROUNDS; round += 1) labels = run(round);
  const ms = (performance.now() - start) / ROUNDS;
  console.log(`${name.padEnd(44)} ${ms.toFixed(2)} ms, ${labels} labels`);
  return ms;
}

for (const kinds of [1, COUNT]) {
  const candidates = crowd(kinds);
  console.log(kinds === 1 ? '\nAll equally important' : '\nEach with its own importance');
  const grid = new LabelGrid();
  const least = time('floor: sort and rectangle tests', () => floor(candidates, grid));
  const options = { capacity: 900, collectDiagnostics: false };
  const solves = {
    'first solve': () => {
      const arbiter = new LabelArbiter();
      arbiter.solve(candidates, { ...options, now: 0 });
      return arbiter.selectedKeys.size;
    },
    'solved again, steady': again({ steady: 'still' }),
    'solved again in a moving picture': again({ steady: 'moving' }),
    'solved again, by quota': again({}),
  };
  for (const [name, solve] of Object.entries(solves)) {
    console.log(`${' '.repeat(44)} ${(time(name, solve) / least).toFixed(2)} × floor`);
  }

  function again(mode: { steady?: 'still' | 'moving' }) {
    const arbiter = new LabelArbiter();
    return (round: number) => {
      arbiter.solve(candidates, { ...options, ...mode, now: round * 125 });
      return arbiter.selectedKeys.size;
    };
  }
}
