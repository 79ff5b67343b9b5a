import { afterEach, expect, test, vi } from 'vitest';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import {
  LAYER_STATE_STORAGE_KEY,
  normalizeLayerState,
  serializeStoredLayerState,
} from '../layerState/layerStateCodec.ts';
import { DataManager } from '../manager/dataManager.ts';
import type { NavigationCoordinator } from './navigationCoordinator.ts';
import type { ShareLinkManager } from './shareLinkManager.ts';
import { ShareRestoreCoordinator } from './shareRestoreCoordinator.ts';

afterEach(() => void vi.unstubAllGlobals());

test.each([
  ['before the layers are there', false, false],
  ['while it is sought', true, false],
  ['after the flight to the view of a link', true, true],
])('a follow gives way to a user who moves the globe %s', async (_, isSought, isLink) => {
  vi.stubGlobal('window', new EventTarget());
  const options = { flights: { selectedFlightsTrackingId: 'abc123' } };
  const layerState = normalizeLayerState({ enabledLayerIds: ['flights'], options });
  let stored = serializeStoredLayerState(layerState);
  const viewer = { canvas: new EventTarget() } as GlobeViewer;
  const manager = new DataManager(viewer);
  const flights = {
    id: 'flights',
    setParams: () => true,
    getParams: () => ({}),
    resolveTrackingRestoreTarget: () => ({ status: 'missing' }) as const,
    cancelPendingTrackingRestore: vi.fn(),
  };
  manager.register(flights);
  manager.finalizeRegistrations([{ id: 'flights', disposition: 'enabled+options' }]);
  const restore = new ShareRestoreCoordinator({
    viewer,
    navigation: { reserve: () => ({ claim: () => true, isCurrent: () => true }) } as unknown as NavigationCoordinator,
    layerState: {
      storage: {
        read: (key) => (key === LAYER_STATE_STORAGE_KEY ? stored : null),
        write(_key, text) {
          stored = text;
          return true;
        },
        remove: () => true,
      },
    },
  });
  const links = {
    parseInitialHash: () => (isLink ? { layerState } : null),
    applyState: async () => ({ camera: 'applied' }),
    completeInitialRestore() {},
    setLayerStateProvider() {},
    onLayerStateChange() {},
  };
  restore.attachLinks(links as unknown as ShareLinkManager);
  restore.start();
  const turnWheel = () => viewer.canvas.dispatchEvent(new Event('wheel'));
  if (!isSought) turnWheel();
  restore.connect(manager);
  await restore.initialRestorePromise;
  await new Promise((resolve) => setTimeout(resolve, 20));
  if (isSought) turnWheel();
  expect(stored).not.toContain('abc123');
  expect(flights.cancelPendingTrackingRestore).toHaveBeenCalledTimes(isSought ? 1 : 0);
  restore.destroy();
});
