import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createFeedServices } from '../feedServices.ts';
import { createLog } from '../log.ts';
import { readSettings } from '../settings.ts';
import { neighbourhoodPackText, plainRingPackText } from './boundaryPacksWork.ts';
import { fetchMissingPacks } from './fetchPacks.ts';
import { fetchedPacksFolder, withPacks } from './packFiles.ts';

function setUp(env: Record<string, string> = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'zelmora-packs-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const settings = readSettings({ ZLM_PACKS_FOLDER: folder, ...env }, join(folder, '.env'));
  const lasting = createFeedServices(settings, { now: Date.now, log: createLog(() => {}) });
  return { folder, settings, services: { ...lasting, settings, signal: new AbortController().signal } };
}

test('serves the sample until a pack is fetched, tries a failed one again, and fetches none twice', async () => {
  const { folder, settings, services } = setUp();
  writeFileSync(join(folder, 'dams.json'), 'sample');
  const dams = { file: 'dams.json', title: 'dams', address: '/assets/dams.json', make: vi.fn(async () => '["whole"]') };
  const seas = { file: 'seas.json', title: 'seas', make: vi.fn(async () => '["seas"]') };
  dams.make.mockRejectedValueOnce(new Error('down'));
  const pages = withPacks(async () => new Response('page'), settings, [dams, seas]);
  const get = (path: string) => pages(new Request(`http://localhost${path}`), { settings, instance: '' });

  expect(await (await get('/packs/dams.json')).text()).toBe('sample');
  await expect(get('/packs/seas.json')).rejects.toMatchObject({ status: 404 });
  await fetchMissingPacks([dams, seas], services, { retryMs: 1 });

  const response = await get('/assets/dams.json');
  expect([await response.text(), response.headers.get('cache-control')]).toEqual(['["whole"]', 'no-cache']);
  expect([dams.make.mock.calls.length, seas.make.mock.calls.length]).toEqual([2, 1]);

  for (const damaged of ['', '["who']) {
    writeFileSync(join(fetchedPacksFolder(settings), 'dams.json'), damaged);
    expect(await (await get('/packs/dams.json')).text()).toBe('sample');
    await fetchMissingPacks([dams, seas], services);
    expect(await (await get('/packs/dams.json')).text()).toBe('["whole"]');
  }
});

test('fetches nothing when switched off', async () => {
  const make = vi.fn(async () => '');
  await fetchMissingPacks([{ file: 'a.json', title: 'a', make }], setUp({ ZLM_FETCH_PACKS: 'off' }).services);
  expect(make).not.toHaveBeenCalled();
});

test('reads the names and outlines of both sources, and refuses a source without any', () => {
  const ring = JSON.parse('[[0,0],[0.5,0.001],[1,0],[1,1],[0,1],[0,0]]');
  const source = (properties: object) =>
    Buffer.from(JSON.stringify({ features: [{ properties, geometry: { type: 'Polygon', coordinates: [ring] } }] }));
  const [region] = JSON.parse(plainRingPackText(source({ NAME: 'PLATEAU OF TIBET' }), '')).features;
  expect([region.name, region.polygons[0].length]).toEqual(['Plateau of Tibet', 4]);
  expect(JSON.parse(neighbourhoodPackText(source({ nhood: 'Mission' }))).features[0].properties.name).toBe('Mission');
  expect(() => plainRingPackText(source({}), '')).toThrow('no named outline');
});
