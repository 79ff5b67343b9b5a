import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Frame, Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Flights } from '../contract/flights.ts';
import { type Journey, startJourney, untilReady } from './journey.ts';

/** What the framing page was told. */
declare let heard: unknown[];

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

const PATIENCE = { timeout: 60_000 };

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

const readContacts = (page: Page) =>
  page.evaluate(() => {
    const { styleManager, dataManager } = window.__zelmora!;
    return {
      mode: styleManager.getContextModeState().mode,
      layers: [...dataManager.getEnabledLayerIds()].sort(),
      follows: styleManager.getAircraftTrackingTarget()?.id,
      listed: document.querySelector('.military-awareness-subject strong')!.textContent,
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
    await here.waitForURL(/&map=osm&l=f&/, { waitUntil: 'commit' });
    const link = here.url();
    await here.goto('about:blank');

    const { page: there } = await journey.open(link, WINDOW);
    await untilReady(there);
    expect(await readView(there)).toEqual({ place: [47, 8, 9_000_000], layers: ['flights'], map: 'osm' });

    // Pasted into the open page, a link is a new visit. This one is old and names no layers, and no height over La Paz.
    await there.evaluate(() => {
      location.hash = '#lat=-16.5&lon=-68.15&map=esri-imagery';
    });
    await there.waitForEvent('domcontentloaded');
    await untilReady(there);
    const { place, ...others } = await readView(there);
    expect(others).toEqual({ layers: [], map: 'esri-imagery' });
    expect(place[2]).toBeGreaterThan(4000);
    await there.context().close();

    await here.goto(journey.url, { waitUntil: 'domcontentloaded' });
    await untilReady(here);
    expect((await readView(here)).layers).toEqual(['flights']);
    await here.context().close();
  },
);

test('a reload stays in CONTACTS, and its link shows the same elsewhere', LIMIT, async () => {
  const { page: here } = await journey.open('/#lat=39&lon=-100&alt=2000000&pitch=-90', WINDOW);
  await untilReady(here);
  await here.locator('#global-context-flights-btn').dispatchEvent('click');
  await expect.poll(async () => (await readContacts(here)).follows, PATIENCE).toBeTruthy();
  const before = await readContacts(here);
  expect(before).toMatchObject({ mode: 'flights', listed: expect.stringMatching(/./) });
  await here.waitForURL(({ hash }) => hash.includes(before.follows!), { waitUntil: 'commit' });

  await here.reload({ waitUntil: 'domcontentloaded' });
  await untilReady(here);
  await expect.poll(() => readContacts(here), PATIENCE).toEqual(before);
  const link = here.url();
  await here.context().close();

  const { page: there } = await journey.open(link, WINDOW);
  await untilReady(there);
  const { layers, follows } = before;
  await expect.poll(() => readContacts(there), PATIENCE).toMatchObject({ mode: null, layers, follows });
  await there.context().close();
});

test('a page of another origin chooses one view after the other if the server lets it', LIMIT, async () => {
  const frameIn = async (origin: string) => {
    const { page } = await journey.open(origin, WINDOW);
    await page.waitForFunction(() => heard.length > 0);
    const globe = page.frames()[1]!;
    const send = (view: object) =>
      page.evaluate((message) => frames[0]!.postMessage(message, '*'), { type: 'zlm:view', view });
    return { page, globe, send };
  };
  const camera = { lat: 10, lon: 20, altitude_m: 7_000_000 };

  const { page, globe, send } = await frameIn(friend);
  const show = async (view: object) => {
    await page.evaluate(() => {
      heard = [];
    });
    await send({ camera, ...view });
    await page.waitForFunction(() => heard.length > 0, null, { timeout: 120_000 });
    return (await page.evaluate(() => heard[0])) as { ok: boolean; steps: unknown[] };
  };
  expect(await show({ layers: ['flights'], map: 'osm' })).toMatchObject({ type: 'zlm:view-applied', ok: true });
  expect(await readView(globe)).toEqual({ place: [10, 20, 7_000_000], layers: ['flights'], map: 'osm' });

  const paris = { lat: 48.8584, lon: 2.2945, altitude_m: 3000 };
  const pin = { type: 'pin', target: 'Eiffel Tower', label: 'Eiffel Tower' };
  expect(await show({ camera: paris, annotations: [pin] })).toMatchObject({ ok: true });

  const contacts = ['military-awareness', 'earthquakes'];
  const { ok, steps } = await show({ layers: ['earthquakes', 'nonsense', 'military-awareness'] });
  expect([ok, steps.at(-1)]).toEqual([false, expect.objectContaining({ error: expect.stringContaining('nonsense') })]);
  expect((await readView(globe)).layers).toEqual(expect.arrayContaining(contacts));

  const { states } = (await (await fetch(`${journey.url}/api/flights`)).json()) as Flights;
  const [first, second] = states.filter(([, , , , , , , heightM]) => Number(heightM) > 10_000).map(([id]) => id);
  const readCockpit = () =>
    globe.evaluate(() => {
      const { active, subject } = window.__zelmora!.styleManager.getCockpitState();
      return [active, subject?.id];
    });
  const follow = { kind: 'aircraft', id: first };
  expect(await show({ layers: ['flights'], follow: { ...follow, cockpit: true } })).toMatchObject({ ok: true });
  expect(await readCockpit()).toEqual([true, first]);
  expect(await show({ layers: ['flights'], follow: { ...follow, id: second } })).toMatchObject({ ok: true });
  expect(await readCockpit()).toEqual([false, second]);
  expect(await globe.evaluate(() => localStorage.getItem('zlm:layer-state:v2'))).toBeNull();
  await page.context().close();

  const refused = await frameIn(stranger);
  await refused.send({ camera, layers: ['flights'], map: 'osm' });
  await refused.page.waitForTimeout(3000);
  const refusal = { type: 'zlm:view-applied', ok: false, error: expect.stringContaining('ZLM_EMBED_ORIGINS') };
  expect(await refused.page.evaluate(() => heard)).toEqual([{ type: 'zlm:ready' }, expect.objectContaining(refusal)]);
  expect(await readView(refused.globe)).toMatchObject({ layers: [], map: 'esri-imagery' });
  await refused.page.context().close();
});
