import { Cartesian3 } from '@cesium/engine';
import { expect, onTestFinished, test, vi } from 'vitest';
import { setNavigationPolicy } from '../../app/navigation.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { listenForWorldFocusRequests } from './worldFocus.ts';

const ship = { kind: 'vessel', id: '244660000', label: 'NORDIC AURORA', position: Cartesian3.fromDegrees(4, 52) };

test.each<[string, object, number]>([
  ['as it should be', {}, 1],
  ['at no place', { position: { x: Number.NaN, y: 0, z: 0 } }, 0],
  ['at the centre of the Earth', { position: Cartesian3.ZERO }, 0],
  ['without an id', { id: ' ' }, 0],
  ['of a kind that nobody frames', { kind: 'aircraft' }, 0],
  ['of an inherited kind', { kind: 'toString' }, 0],
])("orders a flight to another page's target %s: %o", (_, flaw, orders) => {
  const order = vi.fn();
  onTestFinished(setNavigationPolicy({ order, reserve: () => null }));
  const events = new EventTarget();
  const stop = listenForWorldFocusRequests({} as GlobeViewer, events);
  const send = () => events.dispatchEvent(new CustomEvent('zlm:world-request-focus', { detail: { ...ship, ...flaw } }));
  send();
  stop();
  send();
  expect(order).toHaveBeenCalledTimes(orders);
});
