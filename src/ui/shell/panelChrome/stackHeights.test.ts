import { describe, expect, test } from 'vitest';
import { placePanelInLane } from './panelLane.ts';
import { centerSafeBand, choosePanelsToAutoCollapse, splitStackHeights } from './stackHeights.ts';

test.each([
  ['everything fits', [200, 100], 300, [200, 100]],
  ['the taller panel gives more', [600, 100], 300, [203.1, 96.9]],
  ['not even the least heights fit', [200, 200, 200], 150, [50, 50, 50]],
  ['a small panel keeps its height', [500, 40], 240, [200, 40]],
  ['there is no room', [200, 100], 0, [0, 0]],
  ['there is no panel', [], 300, []],
])('shares the height among panels when %s', (_, naturalHeights, availableHeight, expected) => {
  const heights = splitStackHeights({ naturalHeights, availableHeight });
  expect(heights.map((height) => Number(height.toFixed(1)))).toEqual(expected);
});

test('closes a panel of which less than half would be seen, but never the first', () => {
  const heights = { naturalHeights: [600, 300, 300], allocatedHeights: [100, 149, 150] };
  expect(choosePanelsToAutoCollapse(heights)).toEqual([1]);
  expect(choosePanelsToAutoCollapse({ ...heights, collapseLaterPanels: true })).toEqual([1, 2]);
});

describe('the usual band of a column', () => {
  const page = { viewportHeight: 1000, freeBand: { top: 60, bottom: 960 }, minimumHeight: 160 };

  test.each([
    ['is centred on the page', { top: 260, bottom: 960 }, { top: 260, bottom: 740 }],
    ['stays where centring would leave too little', { top: 450, bottom: 960 }, { top: 450, bottom: 960 }],
    ['grows to the least height', { top: 300, bottom: 380 }, { top: 220, bottom: 380 }],
    ['stays within what is free', { top: 0, bottom: 2000 }, { top: 60, bottom: 940 }],
  ])('%s', (_, band, expected) => {
    expect(centerSafeBand({ ...page, band })).toEqual(expected);
  });
});

describe('a lane of the page', () => {
  const lane = {
    viewportHeight: 1000,
    panelHeight: 200,
    laneLeft: 700,
    laneRight: 1000,
    baseTop: 50,
    baseBottom: 960,
    gap: 10,
  };
  const box = (top: number, bottom: number, left = 600, right = 800) => ({ top, bottom, left, right });

  test('keeps clear of what stands above and below, not of what stands beside or across the middle', () => {
    const obstacles = [box(0, 100), box(800, 900), box(0, 400, 0, 700), box(300, 700)];
    expect(placePanelInLane({ ...lane, obstacles, align: 'start' })).toEqual({
      top: 110,
      maxHeight: 680,
      safeTop: 110,
      safeBottom: 790,
      constrained: false,
    });
    expect(placePanelInLane({ ...lane, obstacles })!.top).toBe(350);
    expect(placePanelInLane({ ...lane, obstacles, panelHeight: 700 })).toMatchObject({ top: 110, constrained: true });
  });

  test('needs a width and real numbers', () => {
    expect(placePanelInLane({ ...lane, laneRight: 700 })).toBeNull();
    expect(placePanelInLane({ ...lane, panelHeight: Number.NaN })).toBeNull();
  });
});
