import { Cartesian3, Math as EngineMath } from '@cesium/engine';
import { afterEach, expect, test, vi } from 'vitest';
import { createTestGlobe } from '../../engine/testing/testGlobe.ts';
import { pause } from '../../lib/abort.ts';
import type { SafeStorage } from '../../lib/storage.ts';
import type { LayerParams } from '../dataLayer.ts';
import { LAYER_STATE_REGISTRY } from '../layerState/registry.ts';
import { DataManager } from '../manager/dataManager.ts';
import { NavigationCoordinator } from './navigationCoordinator.ts';
import { parseShareHash } from './shareHash.ts';
import { ShareLinkManager } from './shareLinkManager.ts';
import { ShareRestoreCoordinator, type ShareRestoreCoordinatorOptions } from './shareRestoreCoordinator.ts';

const cleanups: (() => void)[] = [];
afterEach(() => {
  while (cleanups.length) cleanups.pop()!();
  vi.restoreAllMocks();
});

/** A page as it stands after its start, over a real globe and a few plain layers. */
function openPage(
  address: string,
  {
    texts = new Map<string, string>(),
    updates = {},
    ...options
  }: Partial<ShareRestoreCoordinatorOptions> & {
    texts?: Map<string, string>;
    updates?: Record<string, () => Promise<boolean>>;
  } = {},
) {
  history.replaceState(null, '', `${location.pathname}${location.search}${address}`);
  const viewer = createTestGlobe({ width: 300, height: 200 });
  cleanups.push(() => viewer.destroy());

  let mapStack = 'photoreal';
  const navigation = new NavigationCoordinator({ viewer, cancelShareSelection: () => restore.cancelSelection() });
  const publish = () => links.onToggleChange(false, false, { mapStack });
  const storage: SafeStorage = {
    read: (key) => texts.get(key) ?? null,
    write: (key, value) => Boolean(texts.set(key, value)),
    remove: (key) => texts.delete(key),
  };
  const restore = new ShareRestoreCoordinator({
    viewer,
    navigation,
    syncShareState: publish,
    ...options,
    layerState: { storage, ...options.layerState },
  });
  const links = new ShareLinkManager(viewer, {
    cancelOwnedNavigation: () => viewer.camera.cancelFlight(),
    onRestore: (settings) => {
      mapStack = settings.mapStack ?? mapStack;
      publish();
    },
  });
  cleanups.push(() => {
    restore.destroy();
    navigation.stop();
    links.destroy();
  });
  restore.attachLinks(links);
  restore.start();

  const manager = new DataManager(viewer);
  for (const id of ['cctv', 'earthquakes', 'radio']) {
    const params: LayerParams = {};
    manager.register({
      id,
      update: updates[id],
      setParams: (changes) => Boolean(Object.assign(params, changes)),
      getParams: () => params,
    });
  }
  manager.register({
    id: 'flights',
    update: updates.flights,
    setParams: () => true,
    resolveTrackingRestoreTarget: () => ({ status: 'missing' }),
  });
  manager.finalizeRegistrations(LAYER_STATE_REGISTRY.filter(({ id }) => manager.layers.has(id)));
  restore.connect(manager);
  return {
    viewer,
    restore,
    links,
    manager,
    texts,
    chooseMap(id: string) {
      mapStack = id;
      links.claimRestoreLane('map');
      publish();
    },
    mapStack: () => mapStack,
    height: () => viewer.camera.positionCartographic.height,
  };
}

const addressed = () => parseShareHash(location.hash);

test('the address follows the view, and opens it in another browser', { timeout: 120_000 }, async () => {
  const first = openPage('');
  await expect(first.restore.initialRestorePromise).resolves.toMatchObject({ status: 'not-requested' });
  first.viewer.camera.setView({
    destination: Cartesian3.fromDegrees(2.3522, 48.8566, 1500),
    orientation: { heading: EngineMath.toRadians(40), pitch: EngineMath.toRadians(-30), roll: 0 },
  });
  await vi.waitFor(() => expect(addressed()).toMatchObject({ alt: 1500, heading: 40, pitch: -30 }));
  // Too small a step for the engine to call it a change.
  first.viewer.camera.setView({
    destination: Cartesian3.fromDegrees(2.3532, 48.8566, 1500),
    orientation: { heading: EngineMath.toRadians(40), pitch: EngineMath.toRadians(-30), roll: 0 },
  });
  await vi.waitFor(() => expect(addressed()).toMatchObject({ lon: 2.3532 }));
  await first.manager.setEnabled('radio', true, { origin: 'user' });
  first.manager.setLayerParams('radio', { filter: 'news' }, { origin: 'user' });
  first.chooseMap('osm');
  await vi.waitFor(() => expect(addressed()).toMatchObject({ mapStack: 'osm' }));
  const address = location.hash;

  const clipboard = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue();
  await expect(first.links.copyLink({ nowMs: 1_700_000_000_123 })).resolves.toBe(true);
  expect(clipboard.mock.calls[0]![0]).toMatch(/&at=1700000000$/);
  expect(location.hash).toBe(address);
  while (cleanups.length) cleanups.pop()!();

  const other = openPage(address, { texts: new Map([['zlm:layer-state:v2', '{"v":2,"l":["cctv"]}']]) });
  expect(other.restore.hasShareState).toBe(true);
  const result = await other.restore.initialRestorePromise;
  expect(result).toMatchObject({ status: 'settled', share: { succeeded: true, camera: 'applied', map: 'applied' } });
  expect([...other.manager.getEnabledLayerIds()]).toEqual(['radio']);
  expect(other.manager.getLayerParams('radio')).toMatchObject({ filter: 'news' });
  expect(other.mapStack()).toBe('osm');
  expect([...other.texts.values()]).toEqual(['{"v":2,"l":["cctv"]}']);
  await vi.waitFor(() => expect(location.hash).toBe(address));
});

test('whoever takes the globe while a shared view comes back keeps it', { timeout: 120_000 }, async () => {
  const page = openPage('#v=2&lat=48.85&lon=2.35&alt=900&map=osm&l=e');
  const { canvas, scene } = page.viewer;
  page.chooseMap('esri-imagery');
  await vi.waitFor(() => expect(scene.screenSpaceCameraController.enableInputs).toBe(false));
  const height = page.height();
  canvas.dispatchEvent(new WheelEvent('wheel', { deltaY: -100, bubbles: true, cancelable: true }));
  // The engine is deaf during a flight; it must obey at once, not when the camera would have arrived.
  await vi.waitFor(() => expect(page.height()).toBeLessThan(height), 1000);

  const result = await page.restore.initialRestorePromise;
  expect(result).toMatchObject({
    share: { camera: 'cancelled', map: 'superseded' },
    tracking: { status: 'superseded' },
  });
  expect(page.mapStack()).toBe('esri-imagery');
  expect(page.manager.isEnabled('earthquakes')).toBe(true);
  await vi.waitFor(() => expect(addressed()).toMatchObject({ mapStack: 'esri-imagery' }));
  // The link leads down to 900 m. How far a flight gets before the wheel ends it depends on the length of a frame.
  expect(addressed()!.alt).toBeGreaterThan(100_000);
});

test('a follow waits for its own layer, but not for one whose feed hangs', { timeout: 120_000 }, async () => {
  // Later than slow layers are waited for.
  const flightsLoaded = pause(11_000).then(() => true);
  const { restore, manager } = openPage('#v=2&lat=48.85&lon=2.35&alt=900&l=e.f&lo=f.t.abc123', {
    updates: { earthquakes: () => new Promise(() => {}), flights: () => flightsLoaded },
  });
  expect(await restore.initialRestorePromise).toMatchObject({ status: 'settled', tracking: { status: 'pending' } });
  expect(manager.getLayerLifecycleState('earthquakes')).toMatchObject({ lifecycleState: 'enabling' });
  await vi.waitFor(() => expect(location.hash).toContain('l=e.f&'), 5000);
});

test('an address to the middle of the Earth leaves a globe that draws', { timeout: 120_000 }, async () => {
  const complaints = vi.spyOn(console, 'error').mockImplementation(() => {});
  const page = openPage(
    '#lat=0&lon=1e300&alt=-6378137&pitch=1e9&heading=1e300&v=2&l=..&lo=%00&ui=_&sp=_&map=%F0%9F%8C%8D',
  );
  const result = await page.restore.initialRestorePromise;
  expect(result).toMatchObject({ status: 'settled', share: { camera: 'applied' } });
  expect(page.height()).toBeGreaterThan(-1001);
  await new Promise((resolve) => page.viewer.scene.postRender.addEventListener(resolve));
  expect(complaints).not.toHaveBeenCalled();
});

test('the user hears of a follow that is sought and not found, and once of a browser that keeps nothing', {
  timeout: 30_000,
}, async () => {
  const told: string[] = [];
  const feedback = { globalStatusNotice: null as { state?: string } | null };
  let nowMs = Date.now();
  const page = openPage('#v=2&lat=48&lon=2&l=f&lo=f.t.abc123', {
    feedback,
    showStatus(label, { state = 'error', detail = '' } = {}) {
      told.push(`${label} ${detail}`.trim());
      feedback.globalStatusNotice = { state };
    },
    layerState: {
      storage: { read: () => null, write: () => false, remove: () => false },
      now: () => nowMs,
      // A minute passes at each look.
      setTimer: (look) =>
        setTimeout(() => {
          nowMs += 60_000;
          look();
        }, 50),
    },
  });
  const settled = vi.fn();
  window.addEventListener('zlm:initial-share-restore-settled', settled, { once: true });
  const result = await page.restore.initialRestorePromise;
  expect(settled.mock.calls[0]![0].detail).toBe(result);
  expect(told).toEqual(['ACQUIRING SHARED FLIGHT']);
  await vi.waitFor(() => expect(told).toHaveLength(2));
  expect(told[1]).toBe('Shared flight is unavailable');
  await vi.waitFor(() => expect(addressed()?.layerState?.options.flights?.selectedFlightsTrackingId).toBeNull());

  await page.manager.setEnabled('radio', true, { origin: 'user' });
  await page.manager.setEnabled('cctv', true, { origin: 'user' });
  expect(told.slice(2)).toEqual(['LAYERS NOT SAVED BROWSER STORAGE IS FULL OR BLOCKED']);
});
