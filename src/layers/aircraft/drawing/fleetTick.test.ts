import { Cartesian3, Cartographic, Color } from '@cesium/engine';
import { expect, test, vi } from 'vitest';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { contact, createTestFleet, snapshot } from '../testing/testFleet.ts';
import { createFleetTick, type FleetTickOptions } from './fleetTick.ts';

test('distant aircraft fly on when the clock is set back', () => {
  let nowMs = 1_000_000_000;
  const { state, motion, apply } = createTestFleet({ now: () => nowMs });
  apply(snapshot(nowMs, [contact({ id: 'abc123' })]));
  const positionWC = Cartesian3.fromDegrees(16, 48, 5_000_000);
  const camera = {
    positionWC,
    positionCartographic: Cartographic.fromCartesian(positionWC),
    directionWC: Cartesian3.normalize(Cartesian3.negate(positionWC, new Cartesian3()), new Cartesian3()),
    upWC: Cartesian3.UNIT_Z,
    rightWC: Cartesian3.UNIT_X,
    heading: 0,
    pitch: 0,
    roll: 0,
  };
  state.viewer = { scene: { camera } } as unknown as GlobeViewer;
  const tick = createFleetTick({
    state,
    motion,
    icons: { isShown: () => true, fitPicture: vi.fn(), showPicture: vi.fn() },
    models: { isRegimeActive: () => false, beginRound: vi.fn(), endRound: vi.fn() },
    cockpit: { isActive: () => false },
  } as unknown as FleetTickOptions);
  const aircraft = state.fleet.get('abc123')!;
  aircraft.isDrawnFar = true;
  Object.assign(aircraft.billboard, { color: Color.WHITE, scale: 1 });
  tick.tick();
  expect(aircraft.restsUntilMs).toBeGreaterThan(nowMs);
  nowMs -= 300_000;
  tick.tick();
  expect(aircraft.restsUntilMs).toBeLessThan(nowMs + 10_000);
});
