import { expect, onTestFinished, test, vi } from 'vitest';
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
  return { layer, manager, state, dependency: createSatelliteDependency(manager) };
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

test('says so when the satellites layer does not start, and bears its being gone', async () => {
  const { manager, dependency } = setUp({ enable: () => false });
  await expect(dependency.capture()).rejects.toThrow('failed to start');
  await manager.destroyLayer('satellites');
  await expect(dependency.restore()).resolves.toBeUndefined();
});
