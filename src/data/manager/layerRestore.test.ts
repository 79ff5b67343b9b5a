import { afterEach, expect, test, vi } from 'vitest';
import type { DataLayer, LayerParams } from '../dataLayer.ts';
import { heldStep, openManager } from './testing/testManager.ts';

afterEach(() => vi.restoreAllMocks());

function withParams(id: string, changes: Partial<DataLayer> = {}): DataLayer {
  let params: LayerParams = { mode: 'all' };
  return {
    id,
    setParams(next) {
      if (next.mode === 'bad') return false;
      params = { ...params, ...next };
    },
    getParams: () => params,
    ...changes,
  };
}

test('params are announced, applied and reported; a layer may refuse them', () => {
  const { manager, events } = openManager([withParams('tides'), { id: 'wind' }]);
  expect(manager.setLayerParams('tides', { mode: 'near' }, { origin: 'user' })).toBe(true);
  expect(manager.setLayerParams('tides', { mode: 'bad' })).toBe(false);
  expect(manager.setLayerParams('wind', { mode: 'near' })).toBe(false);
  expect(manager.getLayerParams('tides')).toEqual({ mode: 'near' });
  expect(events).toMatchObject([
    { type: 'params-requested', params: { mode: 'near' }, origin: 'user', paramsIntentEpoch: 1 },
    { type: 'params', params: { mode: 'near' } },
    { type: 'params-requested', paramsIntentEpoch: 2 },
    { type: 'params-failed', error: { name: 'LayerParamsRejectedError' } },
  ]);
});

test('what a layer did by itself can be adopted, but only as it is', async () => {
  const { manager, calls, take } = openManager([withParams('flights')]);
  expect(manager.adoptLayerVisibility('flights', true, { origin: 'user' })).toBe(false);
  await manager.setEnabled('flights', true);
  expect(manager.adoptLayerVisibility('flights', true, { origin: 'user', adoptedFromSelection: true })).toBe(true);
  expect(take('visibility').at(-1)).toMatchObject({ adopted: true, adoptedFromSelection: true, intentEpoch: 1 });
  expect(manager.adoptLayerParams('flights', { mode: 'all' })).toBe(true);
  expect(manager.adoptLayerParams('flights', { mode: 'near' })).toBe(false);
  expect(calls).not.toContain('flights setParams');
});

test('only what a person asks for ends a pending restore, before anything else', async () => {
  const cancelPendingTrackingRestore = vi.fn();
  const { manager } = openManager([withParams('flights', { cancelPendingTrackingRestore })]);
  await manager.setEnabled('flights', true, { origin: 'scene' });
  manager.setLayerParams('flights', {}, { origin: 'share-restore' });
  expect(cancelPendingTrackingRestore).not.toHaveBeenCalled();
  void manager.setEnabled('flights', false, { origin: 'voice' });
  expect(cancelPendingTrackingRestore).toHaveBeenCalledWith({ origin: 'voice', reason: 'explicit-visibility' });
});

test('a restored layer takes its params between `init` and `enable`', async () => {
  const { manager, calls } = openManager([withParams('tides'), { id: 'wind' }]);
  const restore = (id: string, state: { enabled: boolean; params?: LayerParams }) =>
    manager.restoreLayerState(id, state, { origin: 'share-restore' });

  expect(await restore('tides', { enabled: true, params: { mode: 'near' } })).toMatchObject({
    phase: 'settle',
    appliedOptions: { mode: 'near' },
    succeeded: true,
  });
  expect(calls).toEqual(['tides init', 'tides setParams', 'tides enable', 'tides update']);
  expect(await restore('tides', { enabled: false, params: {} })).toMatchObject({
    appliedOptions: {},
    paramsIntentEpoch: null,
    succeeded: true,
  });
  expect(await restore('wind', { enabled: true, params: { mode: 'near' } })).toMatchObject({
    settledEnabled: true,
    errorClass: 'LayerParamsRejectedError',
    succeeded: false,
  });
  expect(await restore('fog', { enabled: true })).toMatchObject({ phase: 'missing', errorClass: 'UnknownLayer' });
});

test('a restore that the user overtakes tells who decided', async () => {
  const { step, release } = heldStep();
  const { manager, clock } = openManager([withParams('tides', { enable: step })]);
  const restoring = manager.restoreLayerState('tides', { enabled: true }, { origin: 'share-restore' });
  await clock.pass(1);
  void manager.setEnabled('tides', false, { origin: 'user' });
  release();
  expect(await restoring).toMatchObject({
    cancellationReason: 'superseded',
    successorOrigin: 'user',
    authoritativeEnabled: false,
    settledEnabled: false,
    succeeded: false,
  });
});

test('a list of layers switches all others off, and names those that did not follow', async () => {
  const { manager } = openManager([{ id: 'a' }, { id: 'b' }, { id: 'c' }, { id: 'd' }], {
    getSourceAvailability: (id) => (id === 'c' ? { available: false, reason: 'no key' } : null),
  });
  for (const id of ['a', 'd']) await manager.setEnabled(id, true);
  await manager.restoreEnabledLayerIds(['b'], { excludeLayerIds: ['d'] });
  expect([...manager.getEnabledLayerIds()]).toEqual(['b', 'd']);
  await expect(manager.restoreEnabledLayerIds(['c', 'a'])).rejects.toMatchObject({
    message: 'Failed to restore layer "c" visibility',
    failedLayerIds: ['c'],
  });
  expect([...manager.getEnabledLayerIds()]).toEqual(['a']);
});

test('a layer is asked for a contact only when it is on and fresh', async () => {
  const resolveTrackingRestoreTarget = vi.fn(async () => ({ status: 'found' as const, name: 'ISS' }));
  const { manager, calls } = openManager([{ id: 'satellites', resolveTrackingRestoreTarget }, { id: 'wind' }]);
  const ask = (id: string, signal?: AbortSignal) => manager.resolveLayerTrackingTarget(id, '25544', { signal });
  expect(await ask('satellites')).toMatchObject({ status: 'unavailable', reason: 'layer-unavailable' });
  for (const id of ['satellites', 'wind']) await manager.setEnabled(id, true);
  calls.length = 0;

  expect(await ask('wind')).toMatchObject({ status: 'unsupported' });
  expect(await ask('satellites', AbortSignal.abort('left'))).toMatchObject({ status: 'cancelled', reason: 'left' });
  expect(await ask('satellites')).toMatchObject({ status: 'found', name: 'ISS', refreshSucceeded: true });
  expect(calls).toEqual(['satellites update']);
  resolveTrackingRestoreTarget.mockResolvedValueOnce({ status: 'ok' } as never);
  expect(await ask('satellites')).toMatchObject({ status: 'source-unavailable' });
  resolveTrackingRestoreTarget.mockRejectedValueOnce(new TypeError('broken'));
  expect(await ask('satellites')).toMatchObject({ status: 'source-unavailable', errorClass: 'TypeError' });
});
