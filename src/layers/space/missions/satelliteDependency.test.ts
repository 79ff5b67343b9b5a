import { expect, onTestFinished, test, vi } from 'vitest';
import { LayerStateCoordinator } from '../../../data/layerState/layerStateCoordinator.ts';
import { NavigationCoordinator } from '../../../data/links/navigationCoordinator.ts';
import { DataManager } from '../../../data/manager/dataManager.ts';
import { createTestSatellites } from '../testing/testSatellites.ts';
import { createSatelliteDependency } from './satelliteDependency.ts';

function setUp(change = {}) {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { layer, viewer } = createTestSatellites();
  const manager = new DataManager(viewer);
  manager.register({ ...layer, ...change });
  onTestFinished(() => manager.destroyAll());
  const state = () => ({ enabled: manager.isEnabled('satellites'), ...layer.getParams() });
  return { layer, viewer, manager, state, dependency: createSatelliteDependency(manager) };
}

test.each([true, false])('gives the satellites layer back as it was (on: %s)', async (wasOn) => {
  const { layer, manager, state, dependency } = setUp();
  await manager.setEnabled('satellites', wasOn);
  layer.trackById(30);
  const before = state();
  await dependency.capture();
  layer.stopTracking();
  expect(state()).toMatchObject({ enabled: true, catalog: 'dense', showPoints: false, showOrbits: false });
  await dependency.restore();
  expect(state()).toEqual(before);
});

test('a follow that comes back is in the link again, however the camera moved meanwhile', async () => {
  const { layer, viewer, manager, dependency } = setUp();
  manager.finalizeRegistrations([{ id: 'satellites', disposition: 'enabled+options' }]);
  const links = new LayerStateCoordinator(manager);
  onTestFinished(() => links.destroy());
  const linked = () => links.getDurableState().options.satellites;
  await manager.setEnabled('satellites', true, { origin: 'user' });
  manager.setLayerParams('satellites', { selectedSatTrackingId: 30 }, { origin: 'user' });
  const before = linked();
  expect(before).toMatchObject({ selectedSatTrackingId: 30 });

  await dependency.capture();
  layer.stopTracking();
  new NavigationCoordinator({
    viewer,
    tracking: { satellites: layer },
    getDataManager: () => manager,
  }).stampNavigation();
  expect(linked()).toMatchObject({ selectedSatTrackingId: null });
  await dependency.restore();
  expect(linked()).toEqual(before);
});

test('says so when the satellites layer does not start, and bears its being gone', async () => {
  const { manager, dependency } = setUp({ enable: () => false });
  await expect(dependency.capture()).rejects.toThrow('failed to start');
  await manager.destroyLayer('satellites');
  await expect(dependency.restore()).resolves.toBeUndefined();
});
