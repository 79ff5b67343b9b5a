import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Frame, Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Journey, startJourney, untilReady } from './journey.ts';

/** What the framing page was told. */
declare const heard: unknown[];

/** A small window keeps the drawing quick where no graphics card helps. */
const WINDOW = { viewport: { width: 600, height: 600 } };
const LIMIT = { timeout: 400_000 };

let journey: Journey;
/** Another site, which is itself under one name and a stranger under the other. */
let host: Server;
let friend: string;
let stranger: string;

beforeAll(async () => {
  host = createServer((_, response) => {
    response.setHeader('content-type', 'text/html').end(`<iframe src="${journey.url}/?embed=1" width="500" height="400">
      </iframe><script>heard = []; onmessage = ({ data }) => heard.push(data)</script>`);
  });
  await new Promise<void>((listening) => host.listen(0, listening));
  const { port } = host.address() as AddressInfo;
  friend = `http://localhost:${port}`;
  stranger = `http://127.0.0.1:${port}`;
  journey = await startJourney({ ZLM_EMBED_ORIGINS: friend });
});

afterAll(async () => {
  await journey?.end();
  host.close();
});

const readView = (page: Page | Frame) =>
  page.evaluate(() => {
    const { styleManager, dataManager, mapStackController } = window.__zelmora!;
    const { lat, lon, alt } = styleManager.getCameraState()!;
    return {
      place: [lat, lon, alt].map(Math.round),
      layers: [...dataManager.getEnabledLayerIds()],
      map: mapStackController.getActiveId(),
    };
  });

test(
  'the address opens the same view elsewhere, and a bare one brings back the layers of this browser',
  LIMIT,
  async () => {
    const { page: here } = await journey.open('/#lat=47&lon=8&alt=9000000&pitch=-90&map=esri-imagery', WINDOW);
    await untilReady(here);
    await here.getByRole('button', { name: 'Expand DATA LAYERS' }).click();
    await here.getByRole('button', { name: /^Live Flights/ }).click();
    await here.getByRole('button', { name: 'Expand VISUAL PRESETS' }).click();
    await here.getByRole('button', { name: 'OSM', exact: true }).click();
    await here.waitForURL(/&map=osm&l=f&/);
    const link = here.url();
    await here.goto('about:blank');

    const { page: there } = await journey.open(link, WINDOW);
    await untilReady(there);
    expect(await readView(there)).toEqual({ place: [47, 8, 9_000_000], layers: ['flights'], map: 'osm' });

    // Pasted into the open page, a link is a new visit. This one is old and names no layers, and no height over La Paz.
    await there.evaluate(() => {
      location.hash = '#lat=-16.5&lon=-68.15&map=esri-imagery';
    });
    await there.waitForEvent('load');
    await untilReady(there);
    const { place, ...others } = await readView(there);
    expect(others).toEqual({ layers: [], map: 'esri-imagery' });
    expect(place[2]).toBeGreaterThan(4000);
    await there.context().close();

    await here.goto(journey.url);
    await untilReady(here);
    expect((await readView(here)).layers).toEqual(['flights']);
    await here.context().close();
  },
);

test('a page of another origin chooses the view if the server lets it', LIMIT, async () => {
  const view = { camera: { lat: 10, lon: 20, altitude_m: 7_000_000 }, layers: ['flights'], map: 'osm' };
  const frameIn = async (origin: string) => {
    const { page } = await journey.open(origin, WINDOW);
    const [globe] = page.frames().slice(1);
    await page.waitForFunction(() => heard.length > 0);
    await page.evaluate((message) => frames[0]!.postMessage(message, '*'), { type: 'zlm:view', id: 7, view });
    return { page, globe: globe! };
  };

  const allowed = await frameIn(friend);
  await allowed.page.waitForFunction(() => heard.length > 1);
  expect(await allowed.page.evaluate(() => heard)).toMatchObject([
    { type: 'zlm:ready' },
    { type: 'zlm:view-applied', id: 7, ok: true },
  ]);
  expect(await readView(allowed.globe)).toEqual({ place: [10, 20, 7_000_000], layers: ['flights'], map: 'osm' });
  expect(await allowed.globe.evaluate(() => localStorage.getItem('zlm:layer-state:v2'))).toBeNull();
  await allowed.page.context().close();

  const refused = await frameIn(stranger);
  await refused.page.waitForTimeout(3000);
  expect(await refused.page.evaluate(() => heard)).toEqual([{ type: 'zlm:ready' }]);
  expect(await readView(refused.globe)).toMatchObject({ layers: [], map: 'esri-imagery' });
  await refused.page.context().close();
});
