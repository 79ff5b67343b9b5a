import { Cartesian3 } from '@cesium/engine';
import { expect, test, vi } from 'vitest';
import {
  isValidWorldFocusTarget,
  registerWorldFocusRequestListener,
  requestWorldFocus,
  routeWorldFocusRequest,
  type WorldFocusTarget,
} from './worldFocus.ts';

const ship: WorldFocusTarget = {
  kind: 'vessel',
  id: '244660000',
  label: 'NORDIC AURORA',
  position: Cartesian3.fromDegrees(4, 52),
};

test.each<[string, object]>([
  ['at no place', { position: { x: Number.NaN, y: 0, z: 0 } }],
  ['at the centre of the Earth', { position: Cartesian3.ZERO }],
  ['without an id', { id: ' ' }],
  ['of a kind that nobody frames', { kind: 'aircraft' }],
  ['of an inherited kind', { kind: 'toString' }],
])('refuses a target %s', (_, flaw) => {
  const target = { ...ship, ...flaw };
  const events = new EventTarget();
  const handler = vi.fn();
  registerWorldFocusRequestListener(events, handler);
  expect(isValidWorldFocusTarget(target)).toBe(false);
  expect(requestWorldFocus(target, events)).toBe(false);
  expect(handler).not.toHaveBeenCalled();
  expect(routeWorldFocusRequest({ detail: target }, handler, vi.fn())).toBe(false);
});

test('lets the navigation policy decide, before the request returns', () => {
  const events = new EventTarget();
  const fly = vi.fn(() => true);
  let allowed = true;
  const stop = registerWorldFocusRequestListener(events, (event) => {
    routeWorldFocusRequest(event, (_target, navigate) => allowed && navigate(), fly);
  });
  expect(requestWorldFocus(ship, events)).toBe(true);
  expect(fly).toHaveBeenCalledWith(ship);
  allowed = false;
  requestWorldFocus(ship, events);
  stop();
  allowed = true;
  requestWorldFocus(ship, events);
  expect(fly).toHaveBeenCalledTimes(1);
  expect(requestWorldFocus(ship, null)).toBe(false);
});
