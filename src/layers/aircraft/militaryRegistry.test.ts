import { expect, test, vi } from 'vitest';
import type { AircraftSnapshotSource } from './contacts.ts';
import { createMilitaryRegistry } from './militaryRegistry.ts';

function identitySource(answer: () => Promise<string[]>) {
  return { getSnapshot: vi.fn(), getIdentities: vi.fn(answer) } satisfies AircraftSnapshotSource;
}

test('asks the feed once a minute, and never while the layer of military flights feeds it', async () => {
  let now = 1_000_000;
  const source = identitySource(async () => [' AE01CE ', '']);
  const registry = createMilitaryRegistry({ source, now: () => now });
  await Promise.all([registry.refreshMilitaryRegistryIfStale(), registry.refreshMilitaryRegistryIfStale()]);
  expect(source.getIdentities).toHaveBeenCalledOnce();
  expect(['ae01ce', 'AE01CE', ''].map(registry.isMilitaryIcao)).toEqual([true, true, false]);

  now += 59_999;
  await registry.refreshMilitaryRegistryIfStale();
  now += 1;
  const heard = vi.fn();
  registry.onMilitaryLayerActiveChange(heard);
  registry.setMilitaryLayerActive(true);
  registry.setMilitaryLayerActive(true);
  await registry.refreshMilitaryRegistryIfStale();
  expect(source.getIdentities).toHaveBeenCalledOnce();
  expect(heard.mock.calls).toEqual([[true]]);
});

test('a failed refresh is tried again; an answer of a feed that was replaced counts for nothing', async () => {
  let answer = (_: string[]) => {};
  const old = identitySource(() => new Promise((resolve) => (answer = resolve)));
  const registry = createMilitaryRegistry({ source: old });
  const refreshing = registry.refreshMilitaryRegistryIfStale();
  const next = identitySource(async () => Promise.reject(new Error('down')));
  const application = new AbortController();
  registry.configureSource(next, { signal: application.signal });
  answer(['ae01ce']);
  await refreshing;
  expect(registry.isMilitaryIcao('ae01ce')).toBe(false);

  await registry.refreshMilitaryRegistryIfStale();
  await registry.refreshMilitaryRegistryIfStale();
  expect(next.getIdentities).toHaveBeenCalledTimes(2);
  application.abort();
  await registry.refreshMilitaryRegistryIfStale();
  expect(next.getIdentities).toHaveBeenCalledTimes(2);
});
