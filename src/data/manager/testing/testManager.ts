import { vi } from 'vitest';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import type { DataLayer } from '../../dataLayer.ts';
import { DataManager, type DataManagerOptions } from '../dataManager.ts';
import type { DataChangeEvent } from '../managerEvents.ts';
import { manualTimers } from './manualTimers.ts';

/** A manager over layers whose every hook is noted, on a clock that only the test moves. */
export function openManager(layers: readonly DataLayer[], options: DataManagerOptions = {}) {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const clock = manualTimers();
  const viewer = {} as GlobeViewer;
  const manager = new DataManager(viewer, { timers: clock.timers, ...options });
  const calls: string[] = [];
  for (const layer of layers) manager.register(noted(layer, calls));
  manager.finalizeRegistrations(layers.map(({ id }) => ({ id, disposition: 'enabled-only' })));
  const events: DataChangeEvent[] = [];
  manager.subscribe((event) => events.push(event));
  const take = (type: DataChangeEvent['type']) => events.filter((event) => event.type === type);
  return { manager, clock, calls, events, take };
}

/** A step that ends when the test says so. */
export function heldStep() {
  let release = () => {};
  const held = new Promise<void>((resolve) => {
    release = resolve;
  });
  return { step: () => held, release };
}

function noted(layer: DataLayer, calls: string[]): DataLayer {
  const hooks = (['init', 'enable', 'update', 'disable', 'destroy', 'setParams'] as const).filter(
    (name) => name !== 'setParams' || layer.setParams,
  );
  const wrapped = hooks.map((name) => {
    const call = (...input: never[]) => {
      calls.push(`${layer.id} ${name}`);
      return (layer[name] as ((...input: never[]) => unknown) | undefined)?.(...input);
    };
    return [name, call];
  });
  return { ...layer, ...Object.fromEntries(wrapped) };
}
