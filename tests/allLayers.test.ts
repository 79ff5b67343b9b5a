import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { feedError } from '../src/data/feedState.ts';
import { type Journey, lookDownOn, startJourney, untilReady } from './journey.ts';
import { LAYER_ROWS, type LayerRow } from './layerRows.ts';

const PATIENCE = { timeout: 60_000, interval: 250 };
const WHOLE_GLOBE = { lat: 30, lon: -60, heightM: 15_000_000 };

let journey: Journey;
let page: Page;
const asked: string[] = [];

beforeAll(async () => {
  journey = await startJourney({ ZLM_FETCH_PACKS: 'on' });
  ({ page } = await journey.open('/logo.svg', { viewport: { width: 560, height: 420 } }));
  // Lets a test skip the time for which a layer leaves a failed feed alone. Layers keep the clock that they start with.
  await page.addInitScript('{ const now = Date.now; globalThis.skippedMs = 0; Date.now = () => now() + skippedMs; }');
  page.on('request', (request) => asked.push(request.url()));
  await page.goto(`${journey.url}/#v=2&lat=30&lon=-60&alt=15000000&pitch=-90`);
  await untilReady(page);
  await vi.waitUntil(async () => (await fetch(`${journey.url}/packs/dams.geojsonl`)).ok, PATIENCE);
});
afterAll(() => journey?.end());

const turn = (id: string, on: boolean) =>
  page.evaluate(([id, on]) => window.__zelmora!.dataManager.setEnabled(id, on, { origin: 'user' }), [id, on] as const);

const choose = (id: string, params: NonNullable<LayerRow['params']>) =>
  page.evaluate(([id, params]) => window.__zelmora!.dataManager.setLayerParams(id, params), [id, params] as const);

const statsOf = (id: string) =>
  page.evaluate((id) => window.__zelmora!.dataManager.getAll().find((layer) => layer.id === id)!.stats, id);

async function errorAfterRefresh(id: string): Promise<string> {
  await page.evaluate('skippedMs += 10_000');
  await page.evaluate((id) => window.__zelmora!.dataManager.refreshLayer(id), id);
  return feedError(await statsOf(id));
}

/** Who asks for frames, and how many entities and sprites are on show. */
const traces = () =>
  page.evaluate(() => {
    const { viewer, getRenderGovernorDiagnostics } = window.__zelmora!;
    type Items<Item> = { length: number; get(index: number): Item };
    type Drawn = { get?: unknown; show?: boolean; position?: unknown; positions?: unknown };
    const all = <Item>(items: Items<Item>) => Array.from({ length: items.length }, (_, index) => items.get(index));
    const count = (thing: Drawn): number => {
      if (thing.show === false) return 0;
      if (thing.get) return all(thing as Items<Drawn>).reduce((sum, item) => sum + count(item), 0);
      return thing.position || thing.positions ? 1 : 0;
    };
    const entities = [viewer, ...all(viewer.dataSources)].flatMap(({ entities }) => entities.values);
    return {
      holds: getRenderGovernorDiagnostics().holds,
      entities: entities.filter(({ isShowing }) => isShowing).length,
      sprites: count(viewer.scene.primitives),
      imagery: all(viewer.imageryLayers).filter(({ show, alpha }) => show && alpha > 0).length,
    };
  });

test.each(LAYER_ROWS)('$id: on, failing, well again, off', async (row) => {
  const { id, view = WHOLE_GLOBE, params, asks, polls, counts } = row;
  await lookDownOn(page, view);
  const before = await traces();
  try {
    await turn(id, true);
    if (params) await choose(id, params);
    await expect
      .poll(async () => (await statsOf(id))[counts === false ? 'lastUpdate' : 'count'] ?? 0, PATIENCE)
      .toBeGreaterThan(0);

    if (polls !== false) {
      await page.route(asks, (route) => route.abort());
      await expect.poll(() => errorAfterRefresh(id), PATIENCE).not.toBe('');
      await expect
        .poll(() => page.locator(`[data-layer-id="${id}"]`).first().textContent(), PATIENCE)
        .toMatch(/STALE|DEGRADED|UNAVAILABLE|FALLBACK/);
      await page.unroute(asks);
      await expect.poll(() => errorAfterRefresh(id), PATIENCE).toBe('');
    }
  } finally {
    await page.unrouteAll();
    await page.evaluate('skippedMs = 0');
    await turn(id, false);
  }

  await expect.poll(traces, { ...PATIENCE, timeout: 20_000 }).toEqual(before);
  asked.length = 0;
  await lookDownOn(page, { ...view, lon: view.lon + 0.05 });
  await page.waitForTimeout(1_000); // what must not happen can't be waited for
  expect(asked.filter((url) => asks.test(url))).toEqual([]);
});
