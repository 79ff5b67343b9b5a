import { afterEach, describe, expect, test, vi } from 'vitest';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { DataManager } from './dataManager.ts';
import { playRandomSession } from './testing/randomSession.ts';
import { heldStep, openManager } from './testing/testManager.ts';

afterEach(() => vi.restoreAllMocks());

/** More of them: `SEEDS=5000 npx vitest run --project node src/data/manager/dataManager.test.ts`. */
test('whatever layers and callers do, each layer ends where it was wanted last', { timeout: 600_000 }, async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const failed: Record<number, string[]> = {};
  for (let seed = 1; seed <= Number(process.env.SEEDS ?? 40); seed += 1) {
    const faults = await playRandomSession(seed);
    if (faults.length > 0) failed[seed] = faults;
  }
  expect(failed).toEqual({});
});

test('registrations close with one known entry for each layer', async () => {
  const manager = new DataManager({} as GlobeViewer, { allowQaRegistration: true });
  const entry = (id: string, disposition = 'enabled-only') => ({ id, disposition }) as never;
  manager.register({ id: 'tides' });
  manager.register({ id: 'wind' });
  expect(() => manager.register({ id: 'wind' })).toThrow('Duplicate data-layer id: wind');
  expect(() => manager.register({ id: '' })).toThrow('Data layer must provide a stable id');
  expect(() => manager.registerForQa({ id: 'trial' })).toThrow('QA layer registration is not authorized');
  expect(() => manager.finalizeRegistrations([entry('tides'), entry('fog')])).toThrow(
    'Layer serialization registry mismatch (missing: wind; extra: fog)',
  );
  expect(() => manager.finalizeRegistrations([entry('tides', 'forever')])).toThrow(
    'Invalid layer serialization disposition: tides',
  );
  expect(manager.finalizeRegistrations([entry('wind'), entry('tides')])).toBe(true);
  expect(() => manager.register({ id: 'fog' })).toThrow('Data-layer registrations are finalized');

  expect(manager.registerForQa({ id: 'trial' })).toBe('trial');
  expect(await manager.unregisterForQa('tides')).toBe(false);
  expect(await manager.unregisterForQa('trial')).toBe(true);
  expect([...manager.layers.keys()]).toEqual(['tides', 'wind']);
});

describe('a newer request', () => {
  test('ends an enabling layer and finds it off', async () => {
    const { step, release } = heldStep();
    const { manager, clock, calls, take } = openManager([{ id: 'tides', enable: step }]);
    const on = manager.setEnabled('tides', true);
    await clock.pass(1);
    const off = manager.setEnabled('tides', false, { origin: 'user' });
    expect(manager.isEffectivelyEnabled('tides')).toBe(false);
    await clock.pass(1);
    expect(calls).toEqual(['tides init', 'tides enable', 'tides disable']); // at once, whatever `enable` still does
    release();

    expect(await Promise.all([on, off])).toEqual([false, true]);
    expect(calls.at(-1)).toBe('tides disable');
    expect(take('visibility-cancelled')).toMatchObject([
      { phase: 'enable', cancellationReason: 'superseded', successorIntentEpoch: 2, successorOrigin: 'user' },
    ]);
    expect(take('visibility')).toMatchObject([{ enabled: false, intentEpoch: 2 }]);
    expect(manager.getLayerLifecycleState('tides')).toEqual({
      enabled: false,
      lifecycleState: 'disabled',
      uncertain: false,
    });
  });

  test('brings a disabling layer back', async () => {
    const { step, release } = heldStep();
    const { manager, clock, calls, take } = openManager([{ id: 'tides', disable: step }]);
    await manager.setEnabled('tides', true);
    calls.length = 0;
    const off = manager.setEnabled('tides', false);
    await clock.pass(1);
    const on = manager.setEnabled('tides', true);
    release();

    expect(await Promise.all([off, on])).toEqual([false, true]);
    expect(calls.slice(0, 2)).toEqual(['tides disable', 'tides enable']);
    expect(take('visibility-cancelled')).toMatchObject([{ phase: 'disable', cancellationReason: 'superseded' }]);
    expect(manager.isEnabled('tides')).toBe(true);
  });

  test('does not leave a layer as the guards forbid', async () => {
    const { manager, clock, take } = openManager([
      { id: 'tides', update: (_, { signal }) => clock.wait(1000, signal) },
    ]);
    manager.addVisibilityGuard(({ enabled }) => !enabled && 'on duty');
    void manager.setEnabled('tides', true);
    await clock.pass(1);
    const off = manager.setEnabled('tides', false);
    await clock.pass(2000);
    expect([await off, manager.isEnabled('tides')]).toEqual([false, true]);
    expect(take('visibility-blocked')).toMatchObject([{ enabled: false, reason: 'on duty' }]);
  });

  test('of three quick toggles only the last runs', async () => {
    const { manager, calls, take } = openManager([{ id: 'tides' }]);
    const toggles = [1, 2, 3].map(() => manager.toggle('tides', { origin: 'user' }));
    expect(await Promise.all(toggles)).toEqual([false, false, true]);
    expect(calls).toEqual(['tides init', 'tides enable', 'tides update']);
    expect(take('visibility-cancelled')).toMatchObject([{ successorIntentEpoch: 3 }, { successorIntentEpoch: 3 }]);
  });
});

test('a source that is missing or a guard keeps a layer off, and says why', async () => {
  const { manager, calls, take } = openManager([{ id: 'tides' }, { id: 'wind' }], {
    getSourceAvailability: (id) => (id === 'wind' ? { available: false, reason: '' } : null),
  });
  const answers: unknown[] = [{ reason: '  ' }, ' busy ', new Error('broken guard')];
  manager.addVisibilityGuard(() => {
    const answer = answers.shift();
    if (answer instanceof Error) throw answer;
    return answer;
  });
  const results = [];
  for (const id of ['tides', 'wind']) results.push(await manager.setEnabled(id, true));
  results.push(await manager.setEnabled('tides', false), await manager.setEnabled('tides', false));
  expect(results).toEqual([true, false, false, true]);
  expect(take('visibility-blocked')).toMatchObject([
    { layerId: 'wind', reason: 'Data source unavailable' },
    { layerId: 'tides', reason: 'busy' },
  ]);
  expect(calls).toEqual(['tides init', 'tides enable', 'tides update', 'tides disable']);
});

test('a layer that refuses its first start gets another', async () => {
  const init = vi.fn().mockResolvedValueOnce(false);
  const { manager, calls, take } = openManager([{ id: 'tides', init }]);
  expect(await manager.setEnabled('tides', true)).toBe(false);
  expect(take('visibility-failed')).toMatchObject([{ phase: 'init', error: { name: 'LifecycleRejectedError' } }]);
  expect(await manager.setEnabled('tides', true)).toBe(true);
  expect(calls.filter((call) => call === 'tides init')).toHaveLength(2);
});

test('a withdrawn request changes nothing', async () => {
  const { manager, calls, take } = openManager([{ id: 'tides' }]);
  expect(await manager.setEnabled('tides', true, { signal: AbortSignal.abort() })).toBe(false);
  expect(take('visibility-cancelled')).toMatchObject([{ phase: 'queued', cancellationReason: 'caller-abort' }]);
  expect(calls).toEqual([]);
});

test('clearing switches off the newest layer first and spares what somebody wants again', async () => {
  const { manager, calls } = openManager(['a', 'b', 'c'].map((id) => ({ id })));
  for (const id of ['a', 'b', 'c']) await manager.setEnabled(id, true);
  calls.length = 0;
  const clearing = manager.clearSelectedLayers();
  expect([...manager.getEnabledLayerIds()]).toEqual([]);
  void manager.setEnabled('a', true, { origin: 'voice' });

  const { targetIds, clearedIds, items } = await clearing;
  expect([targetIds, clearedIds]).toEqual([
    ['c', 'b', 'a'],
    ['c', 'b'],
  ]);
  expect(items[2]).toMatchObject({ id: 'a', superseded: true, enabled: true });
  expect(calls).toEqual(['c disable', 'b disable']);
});

test('a layer that refuses to go stays usable, and the others go', async () => {
  const disable = vi.fn().mockRejectedValueOnce(new Error('stuck'));
  const { manager, clock } = openManager([{ id: 'a', updateInterval: 1000 }, { id: 'b', disable }, { id: 'c' }]);
  for (const id of ['a', 'b']) await manager.setEnabled(id, true);
  await manager.destroyAll();
  expect(manager.getAll()).toMatchObject([{ id: 'b', enabled: true, lifecycleState: 'enabled' }]);
  expect(await manager.setEnabled('b', false)).toBe(true);
  expect(await manager.destroyLayer('b')).toBe(true);
  expect(clock.count()).toBe(0);
});
