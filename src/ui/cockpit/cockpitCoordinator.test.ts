import { expect, test, vi } from 'vitest';
import { CockpitCoordinator, type CoordinatorOptions } from './cockpitCoordinator.ts';

test.each([
  [{}, 'You are in the cockpit already', 0],
  [{ targetLayer: 'flights' }, 'You are in the cockpit already', 0],
  [{ targetLayer: 'military' }, null, 1],
  [{ targetLayer: 'flights', aircraftClass: 'helicopter' }, null, 1],
])('"enter" with %j in the cockpit of an airliner', (options, error, changes) => {
  const navigateContext = vi.fn(() => true);
  const view = {
    active: true,
    readAircraftInfo: () => ({ layerId: 'flights', icao24: 'abc123' }),
    readAircraftAtHand: () => null,
    navigateContext,
  };
  const coordinator = new CockpitCoordinator({ view, isEntryAllowed: () => true } as unknown as CoordinatorOptions);
  expect(coordinator.controlCockpit('enter', options).error).toBe(error);
  expect(navigateContext).toHaveBeenCalledTimes(changes);
});
