import { describe, expect, test, vi } from 'vitest';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import type { SafeStorage } from '../../lib/storage.ts';
import type { DataLayer, LayerParams, TrackingRestoreResult } from '../dataLayer.ts';
import { DataManager } from '../manager/dataManager.ts';
import { LAYER_STATE_STORAGE_KEY, normalizeLayerState, serializeStoredLayerState } from './layerStateCodec.ts';
import { LayerStateCoordinator, type LayerStateCoordinatorOptions } from './layerStateCoordinator.ts';
import { LAYER_STATE_REGISTRY } from './registry.ts';
import type { TrackingRestoreStatus } from './sharedTracking.ts';

/** A layer that takes its params as they come. */
function plainLayer(id: string, params: LayerParams = {}, more: Partial<DataLayer> = {}) {
  const layer = {
    id,
    setParams: vi.fn((changes: LayerParams): boolean => Boolean(Object.assign(params, changes))),
    getParams: () => params,
    enable: vi.fn((): unknown => undefined),
  };
  return Object.assign(layer, more) as typeof layer;
}

function memoryStorage(initial: Record<string, string> = {}): SafeStorage & { texts: Map<string, string> } {
  const texts = new Map(Object.entries(initial));
  return {
    texts,
    read: (key) => texts.get(key) ?? null,
    write: (key, value) => Boolean(texts.set(key, value)),
    remove: (key) => texts.delete(key),
  };
}

function setUp(layers: DataLayer[], options: LayerStateCoordinatorOptions & { stored?: string } = {}) {
  const manager = new DataManager({} as GlobeViewer);
  for (const layer of layers) manager.register(layer);
  manager.finalizeRegistrations(LAYER_STATE_REGISTRY.filter(({ id }) => manager.layers.has(id)));
  const storage = memoryStorage(options.stored ? { [LAYER_STATE_STORAGE_KEY]: options.stored } : {});
  const links = { setLayerStateProvider: vi.fn(), onLayerStateChange: vi.fn() };
  const coordinator = new LayerStateCoordinator(manager, links, { storage, ...options });
  return { manager, coordinator, storage, links, stored: () => storage.texts.get(LAYER_STATE_STORAGE_KEY) };
}

const stateWith = (enabledLayerIds: string[], options = {}) => normalizeLayerState({ enabledLayerIds, options });

describe('at the start', () => {
  test('a browser without a past shows the defaults, and keeps the first choice', async () => {
    const { manager, coordinator, stored } = setUp([plainLayer('bikeshare')]);
    await expect(coordinator.start()).resolves.toEqual([]);
    expect([coordinator.source, stored()]).toEqual(['defaults', undefined]);
    await manager.setEnabled('bikeshare', true, { origin: 'user' });
    expect(stored()).toBe(serializeStoredLayerState(stateWith(['bikeshare'])));
  });

  test('the last visit comes back, options first, and unbuilt layers are kept for later', async () => {
    const cctv = plainLayer('cctv');
    const radio = plainLayer('radio');
    const text = serializeStoredLayerState(stateWith(['cctv', 'wind'], { cctv: { coverageMode: 'viewshed' } }));
    const { manager, coordinator, stored } = setUp([radio, cctv], { stored: text });
    const results = await coordinator.start();

    expect(coordinator.source).toBe('local');
    expect(results.map(({ layerId, succeeded, settledEnabled }) => [layerId, succeeded, settledEnabled])).toEqual([
      ['cctv', true, true],
      ['radio', true, false],
    ]);
    expect(cctv.setParams).toHaveBeenCalledWith(
      { coverageMode: 'viewshed', showProjection: true, autoHop: false },
      expect.objectContaining({ origin: 'local-restore' }),
    );
    expect(cctv.setParams.mock.invocationCallOrder[0]).toBeLessThan(cctv.enable.mock.invocationCallOrder[0]!);
    expect(stored()).toBe(text);
    await manager.setEnabled('radio', true, { origin: 'voice' });
    expect(coordinator.getDurableState().enabledLayerIds).toEqual(['cctv', 'radio', 'wind']);
  });

  test('a link keeps the browser’s own layers out, with or without layers of its own', async () => {
    const text = serializeStoredLayerState(stateWith(['radio']));
    const open = (shareLayerState: ReturnType<typeof stateWith> | null) => {
      const flights = plainLayer('flights');
      const page = setUp([flights, plainLayer('radio')], { stored: text });
      return { ...page, flights, started: page.coordinator.start({ shareLayerState, allowLocalState: false }) };
    };

    const plain = open(null);
    await plain.started;
    expect([plain.coordinator.source, plain.manager.isEnabled('radio')]).toEqual(['legacy-share', false]);

    const shared = open(stateWith(['flights'], { flights: { selectedFlightsTrackingId: 'abc123' } }));
    await shared.started;
    expect([shared.manager.isEnabled('flights'), shared.manager.isEnabled('radio')]).toEqual([true, false]);
    // What a link follows waits for the camera.
    expect(shared.flights.setParams.mock.calls[0]![0]).toEqual({ models3d: true, models3dMode: 'proximity' });
    expect(shared.stored()).toBe(text);
    // A camera move clears follows, but that alone doesn't make the shared layers the user's own.
    shared.manager.setLayerParams('flights', { models3d: true }, { origin: 'tool' });
    const follow = { selectedFlightsTrackingId: 'abc123' };
    shared.manager.setLayerParams('flights', follow);
    shared.manager.setLayerParams('flights', { selectedFlightsTrackingId: null }, { origin: 'tool' });
    expect(shared.coordinator.getDurableState().options.flights).not.toMatchObject(follow);
    expect(shared.stored()).toBe(text);
    // Nor does the end of a context mode, which tells of layers that are off.
    shared.manager.adoptLayerVisibility('radio', false, { origin: 'user' });
    expect(shared.stored()).toBe(text);
    await shared.manager.setEnabled('radio', true, { origin: 'user' });
    expect(shared.coordinator.getDurableState().enabledLayerIds).toEqual(['flights', 'radio']);
    const stored = () => expect(shared.stored()).toBe(serializeStoredLayerState(shared.coordinator.getDurableState()));
    stored();

    // From then on the browser must not remember a follow that the page has given up.
    shared.manager.setLayerParams('flights', { selectedFlightsTrackingId: 'def456' }, { origin: 'user' });
    expect(shared.stored()).toContain('def456');
    shared.coordinator.cancelPendingShareTracking(undefined, { clearSelection: true });
    shared.manager.setLayerParams('flights', { selectedFlightsTrackingId: null }, { origin: 'tool' });
    stored();
  });

  test('a reloaded page still forgets what the user stops following', async () => {
    const state = stateWith(['flights'], { flights: { selectedFlightsTrackingId: 'abc123' } });
    const page = setUp([plainLayer('flights')], { stored: serializeStoredLayerState(state) });
    await page.coordinator.start({ shareLayerState: state, allowLocalState: false });
    page.coordinator.cancelPendingShareTracking(undefined, { clearSelection: true });
    expect(page.stored()).toBe(serializeStoredLayerState(stateWith(['flights'])));
  });

  test('the user overrules the restore of one layer, and only of that one', async () => {
    const slow = plainLayer('radio');
    const { manager, coordinator } = setUp([slow, plainLayer('cctv')], {
      stored: serializeStoredLayerState(stateWith(['radio', 'cctv'])),
    });
    const enabling = new Promise<void>((resolve) => {
      slow.enable.mockImplementation(() => {
        resolve();
        return new Promise((done) => setTimeout(done, 5));
      });
    });
    const restored = coordinator.start();
    await enabling;
    await manager.setEnabled('radio', false, { origin: 'user' });
    const [cctv, radio] = await restored;
    expect(cctv).toMatchObject({ layerId: 'cctv', succeeded: true, persistenceWrite: false });
    expect(radio).toMatchObject({ layerId: 'radio', succeeded: false, settledEnabled: false });
    expect(coordinator.getDurableState().enabledLayerIds).toEqual(['cctv']);
  });

  test('a layer that refuses its options is still switched', async () => {
    const { coordinator } = setUp([plainLayer('radio', {}, { setParams: () => false }), plainLayer('cctv')]);
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    vi.spyOn(console, 'error').mockImplementation(() => {});
    const [, radio] = await coordinator.start({ shareLayerState: stateWith(['radio']) });
    expect(radio).toMatchObject({ settledEnabled: true, errorClass: 'ParamsRejected', succeeded: false });
    vi.restoreAllMocks();
  });

  test('comes only after the registrations, and not after the end', () => {
    const open = new DataManager({} as GlobeViewer);
    expect(() => new LayerStateCoordinator(open)).toThrow('Layer state requires finalized data-layer registrations');
    const { coordinator, links } = setUp([plainLayer('radio')]);
    coordinator.destroy();
    expect(links.setLayerStateProvider).toHaveBeenLastCalledWith(null);
    expect(() => coordinator.start()).toThrow('Layer-state coordinator is destroyed');
  });
});

describe('a change', () => {
  test('counts as the layer took it, and only when a person made it', async () => {
    const radio = plainLayer('radio', { volume: 0.8, filter: 'all' });
    const radioParams = radio.getParams();
    radio.setParams.mockImplementation(({ volume }) => {
      radioParams.volume = Number(volume) / 2;
      return true;
    });
    const military = plainLayer('military', { models3d: true, selectedMilitaryTrackingId: 'AE01' });
    const { manager, coordinator } = setUp([radio, military]);
    coordinator.start();
    await manager.setEnabled('military', true, { origin: 'user' });
    const options = () => coordinator.getDurableState().options;

    manager.setLayerParams('radio', { volume: 0.6 });
    expect(options().radio?.volume).toBe(0.8);
    manager.setLayerParams('radio', { volume: 0.6 }, { origin: 'user' });
    expect(options().radio).toEqual({ volume: 0.3, filter: 'all' });

    // Military Flights shares the options of the flights, and its follow comes along unasked.
    manager.setLayerParams('military', { models3d: false }, { origin: 'user' });
    expect(options().flights).toMatchObject({ models3d: false, selectedMilitaryTrackingId: 'ae01' });
    await manager.setEnabled('military', false, { origin: 'user' });
    expect(options().flights?.selectedMilitaryTrackingId).toBeNull();
  });

  test('that the browser cannot keep is told', async () => {
    const onSaveFailed = vi.fn();
    const full = { ...memoryStorage(), write: () => false };
    const { manager, coordinator } = setUp([plainLayer('radio')], { storage: full, onSaveFailed });
    coordinator.start();
    await manager.setEnabled('radio', true, { origin: 'user' });
    expect(onSaveFailed).toHaveBeenCalledOnce();
    expect(coordinator.getDurableState().enabledLayerIds).toEqual(['radio']);
  });
});

describe('a shared follow', () => {
  async function share({
    answer = { status: 'missing', reason: 'target-absent-from-snapshot' } as TrackingRestoreResult,
    createdAgoMs = null as number | null,
    isFromStorage = false,
  } = {}) {
    const state = stateWith(['flights'], { flights: { selectedFlightsTrackingId: 'abc123' } });
    let nowMs = 1_000_000_000;
    const statuses: TrackingRestoreStatus[] = [];
    let follows: string | null = null;
    const dropFollow = vi.fn();
    const flights = plainLayer(
      'flights',
      {},
      {
        // Follows once the aircraft shows up, and reports only what it really follows.
        setParams: vi.fn(() => true),
        getParams: () => ({ selectedFlightsTrackingId: follows }),
        resolveTrackingRestoreTarget: () => answer,
        cancelPendingTrackingRestore: dropFollow,
      },
    );
    const page = setUp([flights, plainLayer('radio')], {
      now: () => nowMs,
      setTimer: (callback, ms) => setTimeout(callback, ms),
      onTrackingRestoreStatus: (status) => statuses.push(status),
      ...(isFromStorage && { stored: serializeStoredLayerState(state) }),
    });
    await page.coordinator.start({
      shareLayerState: isFromStorage ? null : state,
      shareCreatedAtMs: createdAgoMs === null ? null : nowMs - createdAgoMs,
      allowLocalState: isFromStorage,
    });
    return {
      ...page,
      dropFollow,
      statuses,
      classifications: () => statuses.map(({ classification }) => classification),
      followed: () => page.coordinator.getDurableState().options.flights?.selectedFlightsTrackingId,
      appear: () => {
        follows = 'abc123';
      },
      putAside: () => {
        follows = null;
      },
      pass: async (ms: number) => {
        for (let passed = 0; passed < ms; passed += 1000) {
          nowMs += 1000;
          await vi.advanceTimersByTimeAsync(1000);
        }
      },
    };
  }

  test.each([
    ['is there at once', { status: 'found' }, null, 0, ['followed'], 'abc123'],
    ['appears later', { status: 'missing' }, null, 20_000, ['pending', 'followed'], 'abc123'],
    ['is long gone', { status: 'missing' }, 600_000, null, ['pending', 'expired'], null],
    ['is nowhere', { status: 'missing' }, null, null, ['pending', 'unavailable'], null],
    ['has no feed', { status: 'source-unavailable' }, 600_000, null, ['pending', 'source-unavailable'], null],
  ] as const)('%s', async (_name, answer, createdAgoMs, appearsAfterMs, expected, kept) => {
    vi.useFakeTimers();
    const page = await share({ answer, createdAgoMs });
    await page.coordinator.restoreShareTrackingSelection();
    if (appearsAfterMs !== null) {
      await page.pass(appearsAfterMs);
      page.appear();
    }
    await page.pass(100_000);
    expect(page.classifications()).toEqual(expected);
    // Once it has begun it is the user's own: in a context mode, which puts it aside, a search must not end it.
    page.putAside();
    page.coordinator.cancelPendingShareTracking(undefined, { clearSelection: true });
    expect(page.followed()).toBe(kept);
    expect(page.stored()).toBeUndefined();
    expect(vi.getTimerCount()).toBe(0);
    vi.useRealTimers();
  });

  test('ends with whatever the user does', async () => {
    vi.useFakeTimers();
    const begin = async () => {
      const page = await share();
      await page.coordinator.restoreShareTrackingSelection();
      return page;
    };

    const switched = await begin();
    await switched.manager.setEnabled('flights', false, { origin: 'user' });
    expect(switched.statuses.at(-1)).toMatchObject({
      classification: 'cancelled',
      reason: 'superseded-by-explicit-visibility',
    });
    expect(switched.followed()).toBeNull();

    const moved = await begin();
    expect(moved.coordinator.cancelPendingShareTracking(undefined, { clearSelection: true })).toBe(true);
    expect(moved.dropFollow).toHaveBeenCalled();
    expect(moved.followed()).toBeNull();
    await moved.pass(100_000);
    expect(moved.classifications()).toEqual(['pending', 'cancelled']);

    // A search that finds nothing leaves the camera where it is.
    const searched = await begin();
    searched.appear();
    expect(searched.coordinator.cancelPendingShareTracking(undefined, { clearSelection: true })).toBe(false);
    expect(searched.followed()).toBe('abc123');

    const ended = await begin();
    ended.coordinator.destroy();
    expect(vi.getTimerCount()).toBe(0);
    vi.useRealTimers();
  });

  test('of the last visit waits no longer than one of a link, and is kept for the next visit', async () => {
    vi.useFakeTimers();
    const page = await share({ isFromStorage: true, answer: { status: 'source-unavailable' } });
    await page.pass(100_000);
    expect([page.classifications(), page.followed()]).toEqual([['pending', 'source-unavailable'], null]);
    expect(page.stored()).toContain('abc123');
    vi.useRealTimers();
  });
});
