import { expect, test } from 'vitest';
import { fullProject, geoJsonAsset, TINY_PNG, TRIANGLE } from '../testing/testProject.ts';
import { createFileChooser } from './files.ts';
import { exportSceneBundle, importSceneBundle, packsOf, readSceneImportFile } from './sceneBundle.ts';

const SOUND = Uint8Array.from({ length: 100_001 }, (_, index) => index * 7);
const FILES = [
  new File([TRIANGLE.bytes], 'zones', { type: TRIANGLE.mimeType }),
  new File([TINY_PNG], 'map', { type: 'image/png' }),
  new File([SOUND], 'sound', { type: 'audio/wav' }),
];
const bundleOf = (project = fullProject()) =>
  exportSceneBundle(project, createFileChooser(packsOf(project), FILES).select);

test('a bundle carries its files byte for byte', async () => {
  const { project, assets } = await importSceneBundle(await bundleOf());
  expect(packsOf(project).map(({ source }) => source.path)).toEqual(['files/0-zones', 'files/1-map', 'files/2-sound']);
  expect(assets.get('files/2-sound')!.bytes.join()).toBe(SOUND.join());
});

test.each<[string, (bundle: ReturnType<typeof JSON.parse>) => unknown]>([
  ['asset integrity mismatch', ({ assets }) => Object.assign(assets[2], { base64: `B${assets[2].base64.slice(1)}` })],
  ['invalid or oversized base64 asset', ({ assets }) => Object.assign(assets[0], { base64: 'AA=A' })],
  ['unsupported media type', ({ assets }) => Object.assign(assets[0], { mimeType: 'text/html' })],
  ['unreferenced bundle asset', ({ assets }) => assets.push({ ...assets[0], path: 'files/more' })],
  ['missing or mismatched bundle asset', ({ assets }) => assets.pop()],
  ['$: expected a JSON value', (bundle) => Object.assign(bundle, { project: undefined })],
])('refuses a changed bundle: %s', async (message, change) => {
  const bundle = JSON.parse(await bundleOf());
  change(bundle);
  await expect(importSceneBundle(JSON.stringify(bundle))).rejects.toThrow(message);
});

test('refuses a file that differs from what its pack declares, or whose name fits two packs', async () => {
  const [declared, ambiguous] = [fullProject(), fullProject()];
  packsOf(declared)[0]!.byteLength = 1;
  packsOf(ambiguous)[1]!.source.path = 'elsewhere/zones';
  await expect(bundleOf(declared)).rejects.toThrow('does not match declared integrity');
  await expect(bundleOf(ambiguous)).rejects.toThrow('ambiguous');
});

test('a file that the globe would refuse is not bundled', async () => {
  const { bytes } = geoJsonAsset({ type: 'Point', coordinates: [1, 1] }, null);
  const files = [new File([bytes], 'zones', { type: TRIANGLE.mimeType }), ...FILES.slice(1)];
  const chooser = createFileChooser(packsOf(fullProject()), files);
  await expect(exportSceneBundle(fullProject(), chooser.select)).rejects.toThrow(
    'zones: Features require distinct string IDs: feature 1 has null',
  );
});

test('sharing again takes what was chosen now before what was imported, and names what no pack asks for', async () => {
  const { project, assets } = await importSceneBundle(await bundleOf());
  const newer = geoJsonAsset({ type: 'Point', coordinates: [1, 1] }).bytes;
  const files = [new File([newer], 'zones', { type: TRIANGLE.mimeType }), new File(['?'], 'notes.txt')];
  const chooser = createFileChooser(packsOf(project), files, assets);
  const again = await importSceneBundle(await exportSceneBundle(project, chooser.select));
  expect([...again.assets].map(([path, { bytes }]) => [path, bytes.length])).toEqual([
    ['files/0-zones', newer.length],
    ['files/1-map', TINY_PNG.length],
    ['files/2-sound', SOUND.length],
  ]);
  expect(chooser.getUnused().map(({ name }) => name)).toEqual(['notes.txt']);
});

test('only a file that is named as a bundle may be larger than a project', async () => {
  const read = (name: string) => readSceneImportFile(new File([new Uint8Array(6e6)], name));
  await expect(read('scene.json')).rejects.toThrow('file exceeds 5 MiB');
  await expect(read('scene.zlmbundle.json')).rejects.toThrow('invalid JSON');
});
