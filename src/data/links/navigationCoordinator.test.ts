import { expect, test, vi } from 'vitest';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import type { DataManager } from '../manager/dataManager.ts';
import { NavigationCoordinator, type NavigationCoordinatorOptions } from './navigationCoordinator.ts';

function setUp(options: Partial<NavigationCoordinatorOptions> = {}) {
  const camera = { cancelFlight: vi.fn(), lookAtTransform: vi.fn() };
  const viewer = { camera, trackedEntity: {} } as unknown as GlobeViewer;
  const setLayerParams = vi.fn();
  const showToast = vi.fn();
  const coordinator = new NavigationCoordinator({
    viewer,
    showToast,
    getDataManager: () => ({ setLayerParams }) as unknown as DataManager,
    ...options,
  });
  return { coordinator, viewer, camera, setLayerParams, showToast };
}

test('the newest move wins the camera', () => {
  const clearLocation = vi.fn();
  const { coordinator, viewer, camera } = setUp({ clearLocation });
  const handoffs: number[] = [];
  coordinator.subscribeCameraHandoff(({ state }) => handoffs.push(state.generation));

  const first = coordinator.reserve('location')!;
  const second = coordinator.reserve('location')!;
  expect(viewer.trackedEntity).toBeDefined(); // the answer may never come
  expect([first.claim(), clearLocation.mock.calls.length]).toEqual([false, 0]);
  expect(second.claim()).toBe(true);
  expect(viewer.trackedEntity).toBeUndefined();
  expect(camera.cancelFlight).toHaveBeenCalledOnce();

  expect(coordinator.order('camera', () => 'flying')).toBe('flying');
  expect(second.claim()).toBe(false);
  expect(handoffs).toEqual([1, 2, 3]);
});

test('the cockpit keeps the camera, and says so', () => {
  let isCockpitActive = false;
  const { coordinator, showToast } = setUp({ isCockpitActive: () => isCockpitActive });
  const waiting = coordinator.reserve('photo')!;
  isCockpitActive = true;
  const navigate = vi.fn();
  expect(coordinator.order('camera', navigate)).toBe(false);
  expect(coordinator.reserve('photo')).toBeNull();
  expect(waiting.claim()).toBe(false);
  expect(showToast.mock.calls).toEqual([
    ['Exit cockpit to fly to a camera'],
    ['Exit cockpit to fly to a photo'],
    ['Exit cockpit to fly to a location'],
  ]);
  expect([navigate.mock.calls.length, waiting.isCurrent()]).toEqual([0, true]);
});

test('every layer lets go, even when another fails to', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const fail = () => {
    throw new Error('stuck');
  };
  const flights = { stopTracking: vi.fn(fail) };
  const military = { stopTracking: vi.fn() };
  const satellites = { stopTracking: vi.fn() };
  const interruptCameraMotion = vi.fn();
  const tracking = {
    flights,
    military,
    satellites,
    'rocket-launches': { releaseCameraOwnership: fail },
  };
  const globalContext = { releaseCameraOwnership: vi.fn((): boolean => true) };
  const { coordinator } = setUp({
    interruptCameraMotion,
    tracking: { ...tracking, 'military-awareness': globalContext },
  });

  expect(coordinator.releaseFollowCamera()).toBe(true);
  expect(flights.stopTracking).not.toHaveBeenCalled(); // Global Context did it
  globalContext.releaseCameraOwnership.mockImplementation(fail);
  expect(coordinator.releaseFollowCamera()).toBe(false);
  for (const layer of [flights, military, satellites]) {
    expect(layer.stopTracking).toHaveBeenLastCalledWith({ origin: 'tool' });
  }
  expect(interruptCameraMotion).toHaveBeenLastCalledWith('explicit-navigation');
  vi.restoreAllMocks();
});

test('a move forgets the follows that never began, unless a shared one was just cleared', () => {
  const cancelShareSelection = vi.fn(() => false);
  const cancelPendingTrackingRestore = vi.fn();
  const tracking = {
    flights: { getTrackedInfo: () => ({ icao24: 'abc123' }), cancelPendingTrackingRestore },
    satellites: { getTrackedInfo: () => null, cancelPendingTrackingRestore },
  };
  const { coordinator, setLayerParams } = setUp({ tracking, cancelShareSelection });
  coordinator.stampNavigation({ cancelPendingSelection: false });
  expect(cancelPendingTrackingRestore).not.toHaveBeenCalled();
  coordinator.stampNavigation();
  expect(cancelPendingTrackingRestore).toHaveBeenCalledTimes(2);
  expect(setLayerParams.mock.calls).toEqual([
    ['military', { selectedMilitaryTrackingId: null }, { origin: 'tool' }],
    ['satellites', { selectedSatTrackingId: null }, { origin: 'tool' }],
  ]);
  // A search may find nothing.
  const search = coordinator.reserve('location')!;
  expect(setLayerParams).toHaveBeenCalledTimes(2);
  search.claim();
  expect(setLayerParams).toHaveBeenCalledTimes(4);
  cancelShareSelection.mockReturnValue(true);
  coordinator.stampNavigation();
  coordinator.reserve('location')!.claim();
  expect(setLayerParams).toHaveBeenCalledTimes(4);
});

test('a turn of the camera keeps what it follows', () => {
  const stopOrbit = vi.fn();
  const { coordinator, viewer, camera } = setUp({ stopOrbit });
  expect(coordinator.order('view', () => 'turned', { keep: 'view' })).toBe('turned');
  expect(viewer.trackedEntity).toBeDefined();
  expect([stopOrbit.mock.calls.length, camera.cancelFlight.mock.calls.length]).toEqual([1, 1]);
});

test('after its end nobody flies any more', () => {
  const { coordinator, showToast } = setUp();
  const waiting = coordinator.reserve('location')!;
  const handoff = vi.fn();
  coordinator.subscribeCameraHandoff(handoff);
  coordinator.destroy();
  expect(handoff).toHaveBeenCalledOnce();
  expect(waiting.claim()).toBe(false);
  expect(coordinator.order('camera', () => true)).toBe(false);
  expect(showToast).not.toHaveBeenCalled();
});
