import { bench, describe } from 'vitest';
import { LabelArbiter, type LabelCandidate, type LabelPlacement } from './labelArbiter.ts';
import { LabelGrid } from './labelGrid.ts';

const COUNT = 2000;
const WIDTH = 1440;
const HEIGHT = 900;

let seed = 1;
const random = () => {
  seed = (seed * 16807) % 2147483647;
  return seed / 2147483647;
};

describe.each([
  { name: 'all equally important', kinds: 1 },
  { name: 'each with its own importance', kinds: COUNT },
])('a solve over 2,000 labels, $name', ({ kinds }) => {
  const candidates = crowd(kinds);
  const grid = new LabelGrid();

  // The least that any solver does: rank the crowd and look for a free place for each.
  bench('floor: sort and rectangle tests', () => {
    const ranked = candidates.toSorted((a, b) => b.priority! - a.priority! || (a.key < b.key ? -1 : 1));
    grid.clear();
    for (const { placements } of ranked) {
      const free = placements.find(({ rect }) => grid.hasRoom(rect, 4));
      if (free) grid.add(free.rect);
    }
  });

  bench('first solve', () => {
    new LabelArbiter().solve(candidates, { capacity: 900, collectDiagnostics: false, now: 0 });
  });

  for (const steady of ['still', 'moving', false] as const) {
    const arbiter = new LabelArbiter();
    let now = 0;
    bench(`solved again, ${steady ? `in a ${steady} picture` : 'by quota'}`, () => {
      now += 125;
      arbiter.solve(candidates, { capacity: 900, collectDiagnostics: false, now, steady });
    });
  }
});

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
      priority: (index * 7919) % kinds,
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
