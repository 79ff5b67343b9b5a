/*
 * Checks a DataManager against a model of what its layers really did. Each fake layer keeps its
 * true on/off state and reports hooks that are called out of turn, while listeners on the manager
 * book every request and refresh that opens or ends. Once the requests stop and an hour of
 * simulated time has passed, the manager's view is compared with the model. Then the layers are
 * destroyed, and leftover promises and timers count as faults too.
 */
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import type { ChangeOrigin, DataLayer, LayerParams, LifecycleOptions } from '../../dataLayer.ts';
import { DataManager } from '../dataManager.ts';
import { manualTimers } from './manualTimers.ts';

/**
 * Shared by the manager and the layers' overlap check, which must agree on when a hook is given
 * up.
 */
const HOOK_LIMIT_MS = 120_000;
const ORIGINS: ChangeOrigin[] = ['programmatic', 'user', 'voice', 'tool', 'share-restore', 'scene', 'context-restore'];

/**
 * Drives a manager with badly behaved layers and a hundred requests in random order, waits until all is quiet, and
 * returns what is wrong then. The same seed plays the same session.
 */
export async function playRandomSession(seed: number): Promise<string[]> {
  // Every choice draws from this one generator, so adding or reordering a draw changes the rest of
  // the session for a given seed.
  const random = randomNumbers(seed);
  const chance = (probability: number) => random() < probability;
  const pick = <Item>(items: readonly Item[]): Item => items[Math.floor(random() * items.length)]!;
  const clock = manualTimers();
  const faults: string[] = [];

  const wildLayers = ['steady', 'steady-too', 'slow', 'late', 'fickle', 'hopeless'].map((id) =>
    createWildLayer(id, { random, chance, clock, report: (fault) => faults.push(fault) }),
  );
  // An empty viewer is enough, because the layers' hooks ignore it.
  const manager = new DataManager({} as GlobeViewer, { timers: clock.timers, hookLimitMs: HOOK_LIMIT_MS });
  for (const { layer } of wildLayers) manager.register(layer);
  manager.finalizeRegistrations(wildLayers.map(({ layer }) => ({ id: layer.id, disposition: 'enabled-only' })));

  const withdrawn = new Set<unknown>();
  const newest = new Map<string, { enabled: boolean; intentEpoch: number; token: unknown }>();
  // Keyed by layer and epoch: opening adds one, the end of a refresh takes one away, and anything
  // but zero at the end is a fault.
  const open = new Map<string, number>();
  const count = (key: string, by: number) => open.set(key, (open.get(key) ?? 0) + by);
  manager.subscribeVisibilityRequests(({ layerId, enabled, intentEpoch, notificationToken }) => {
    // A request made while another is announced is told first.
    if (intentEpoch > (newest.get(layerId)?.intentEpoch ?? 0)) {
      newest.set(layerId, { enabled, intentEpoch, token: notificationToken });
    }
    count(`${layerId} request ${intentEpoch}`, 1);
  });
  manager.subscribe((event) => {
    if (event.type === 'refresh-transition') count(`${event.layerId} refresh ${event.refreshEpoch}`, 1);
    else if (event.type.startsWith('refresh') && 'refreshEpoch' in event) {
      count(`${event.layerId} refresh ${event.refreshEpoch}`, -1);
    } else if ('intentEpoch' in event && !/will-change|transition/.test(event.type)) {
      // Deleting instead of counting down tolerates several closing events, and also one for an
      // epoch that was never announced.
      open.delete(`${event.layerId} request ${event.intentEpoch}`);
    }
    // A listener may ask for more while it is told.
    if (isBusy && chance(0.02)) request();
  });
  // Remembered because a guard may block the newest request, and then the final state can't be
  // held against it.
  const guarded = chance(0.3);
  if (guarded) {
    manager.addVisibilityGuard(async () => {
      if (chance(0.5)) await clock.wait(random() * 5_000);
      return chance(0.2) ? 'not now' : null;
    });
  }

  // The subscriber above reads this on every event, so it must be initialised before the first
  // request. Clearing it later stops listeners from asking for more during the quiet hour.
  let isBusy = true;
  let waiting = 0;
  const track = (promise: Promise<unknown>) => {
    waiting += 1;
    promise.then(
      () => {
        waiting -= 1;
      },
      (error) => {
        waiting -= 1;
        // Only a rejection that carries `failedLayerIds` is expected.
        if (!error.failedLayerIds) faults.push(`rejected: ${error}`);
      },
    );
  };

  function request(): void {
    const { id } = pick(wildLayers).layer;
    const origin = pick(ORIGINS);
    const controller = chance(0.2) ? new AbortController() : null;
    const signal = controller?.signal ?? null;
    const notificationToken = {};
    if (controller) {
      clock.timers.setTimeout(() => {
        // Noted before the abort, so the final check skips this wish whether or not the signal
        // came in time.
        withdrawn.add(notificationToken);
        controller.abort('changed my mind');
      }, random() * 20_000);
    }
    // The gaps between the limits are the odds: a toggle gets 0.65 - 0.5, or 15 %.
    const kind = random();
    if (kind < 0.5) track(manager.setEnabled(id, chance(0.5), { origin, signal, notificationToken }));
    else if (kind < 0.65) track(manager.toggle(id, { origin }));
    else if (kind < 0.75) track(manager.refreshLayer(id, { signal }));
    else if (kind < 0.8) manager.setLayerParams(id, { mode: random() }, { origin });
    else if (kind < 0.85) manager.adoptLayerVisibility(id, chance(0.5), { origin });
    else if (kind < 0.92) {
      // A withdrawn restore carries no token, so none of these is.
      track(manager.restoreLayerState(id, { enabled: chance(0.5), params: { mode: random() } }, { origin }));
    } else if (kind < 0.95) track(manager.clearSelectedLayers({ origin }));
    else if (kind < 0.98) {
      const wanted = wildLayers.map(({ layer }) => layer.id).filter(() => chance(0.5));
      track(manager.restoreEnabledLayerIds(wanted, { origin, signal, notificationToken }));
    } else track(manager.resolveLayerTrackingTarget(id, 'x', { signal }));
  }

  // Fixed for the session: at 100 the gaps average 50 ms, so requests pile up on hooks that take
  // up to 20 s; at 10,000 they average 5 s.
  const pace = pick([100, 1_000, 10_000]);
  for (let index = 0; index < 100; index += 1) {
    request();
    if (chance(0.7)) await clock.pass(random() * pace);
  }
  isBusy = false;
  await clock.pass(60 * 60_000);

  // A layer may be in the middle of a refresh when the hour ends. Its last key in the map is the
  // newest refresh, and that one is allowed to be open.
  for (const { id, stats } of manager.getAll())
    if (stats.refreshing) open.delete([...open.keys()].findLast((key) => key.startsWith(`${id} refresh`))!);
  if (waiting > 0) faults.push(`${waiting} promises never settled`);
  // One left over means it never ended (1 - 1 = 0 times); -1 means it ended twice.
  for (const [key, left] of open) if (left !== 0) faults.push(`${key} ended ${1 - left} times`);
  for (const { layer, truth } of wildLayers) {
    const state = manager.getLayerLifecycleState(layer.id)!;
    const about = `${layer.id} (${JSON.stringify(state)}, really ${truth.on ? 'on' : 'off'})`;
    if (state.lifecycleState !== (state.enabled ? 'enabled' : 'disabled')) faults.push(`${about} never came to rest`);
    if (!state.uncertain && state.enabled !== truth.on) faults.push(`${about} isn't what it seems`);
    if (manager.isEffectivelyEnabled(layer.id) !== state.enabled) faults.push(`${about} still heads elsewhere`);
    // Sixty times the layers' update interval, which leaves room for updates that fail or hang.
    if (state.enabled && !state.uncertain && clock.now() - truth.updatedAt > 30 * 60_000)
      faults.push(`${about} is never refreshed`);
    const wish = newest.get(layer.id);
    const isReliable = /steady|slow/.test(layer.id);
    if (isReliable && state.uncertain) faults.push(`${about} is in doubt`);
    // Only layers whose hooks never fail can be held to the last wish, and only if no guard or
    // withdrawal could have overruled it.
    if (isReliable && !guarded && wish && !withdrawn.has(wish.token) && wish.enabled !== truth.on) {
      faults.push(`${about} isn't what was wanted last`);
    }
  }

  for (const { layer } of wildLayers) {
    // A destroy hook may return false or throw, so each layer gets up to 50 attempts with an hour
    // between them.
    for (let attempt = 0; attempt < 50 && manager.layers.has(layer.id); attempt += 1) {
      track(manager.destroyLayer(layer.id));
      await clock.pass(60 * 60_000);
    }
  }
  if (manager.layers.size > 0) faults.push(`${[...manager.layers.keys()]} could not be destroyed`);
  if (clock.count() > 0) faults.push(`${clock.count()} timers left`);
  if (waiting > 0) faults.push(`${waiting} promises never settled after the end`);
  return faults;
}

interface Surroundings {
  random: () => number;
  chance: (probability: number) => boolean;
  clock: ReturnType<typeof manualTimers>;
  report: (fault: string) => void;
}

function createWildLayer(id: string, { random, chance, clock, report }: Surroundings) {
  // Changed by the hooks alone, so it stays independent of what the manager believes.
  const truth = { on: false, updatedAt: 0 };
  const running = new Set<{ name: string; signal: AbortSignal | null | undefined; since: number }>();
  const isReliable = /steady|slow/.test(id);
  let initialized = false;
  let params: LayerParams = {};

  // Builds a hook that checks whether it may run now, then takes a random time and ends in a
  // random way.
  const hook = (name: string, effect: (() => void) | null) => async (_: unknown, options?: LifecycleOptions) => {
    const signal = options?.signal;
    if (!initialized && (name === 'enable' || name === 'update')) report(`${id}: ${name} without init`);
    if (name === 'update') truth.updatedAt = clock.now();
    for (const other of running) {
      // A call begun at 10 s counts as given up from 130 s on; after that an overlap is no fault.
      const wasGivenUp = clock.now() - other.since >= HOOK_LIMIT_MS;
      // Disabling may overlap a hook whose signal was aborted, but never another disable.
      const mayInterrupt = name === 'disable' && other.name !== 'disable' && other.signal?.aborted;
      if (!wasGivenUp && !mayInterrupt) report(`${id}: ${name} began while ${other.name} ran`);
    }
    const call = { name, signal, since: clock.now() };
    running.add(call);
    try {
      // Sometimes the effect comes early, so a hook that fails or is aborted afterwards has
      // changed the layer all the same.
      if (effect && chance(0.3)) effect();
      const fate = random();
      // Takes between 120 s and 420 s, so the hook outlasts the limit and may still apply its
      // effect then.
      if (id === 'late' && fate < 0.1) await clock.wait(HOOK_LIMIT_MS + random() * 300_000);
      else if (id === 'hopeless' && fate < 0.1) await new Promise(() => {});
      else if (id !== 'steady') await clock.wait(random() * 20_000, chance(0.5) ? signal : null);
      else if (chance(0.5)) await null;
      if (!isReliable) {
        const answer = random();
        if (answer < 0.1) return false;
        if (answer < 0.2) throw new Error('broken');
        // An abort error although nobody aborted, which must not be mistaken for a withdrawn
        // request.
        if (answer < 0.25) throw new DOMException('by itself', 'AbortError');
      }
      effect?.();
    } finally {
      // A hook that hangs forever never gets here and stays listed, which is why the overlap check
      // looks at its age.
      running.delete(call);
    }
  };

  const layer: DataLayer = {
    id,
    updateInterval: 30_000,
    init: hook('init', null),
    enable: hook('enable', () => {
      truth.on = true;
    }),
    update: hook('update', null),
    disable: hook('disable', () => {
      truth.on = false;
    }),
    destroy: hook('destroy', null),
    setParams(next) {
      if (!isReliable && chance(0.3)) throw new Error('bad params');
      params = next;
    },
    getParams: () => params,
    getStats: () => (chance(0.1) ? { unavailable: true } : { count: 1 }),
    resolveTrackingRestoreTarget: async () => ({ status: 'found' }),
  };
  const { init } = layer;
  layer.init = async (viewer, options) => {
    if (initialized) report(`${id}: second init`);
    const answer = await init!(viewer, options);
    // Only a completed init counts, so a repeat after `false` or an error is allowed.
    if (answer !== false) initialized = true;
    return answer;
  };
  return { layer, truth };
}

/** Mulberry32: small, quick and the same everywhere. */
export function randomNumbers(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    // The unsigned shift and the division by 2^32 give a value from 0 up to but not including 1,
    // so `pick` never runs past the end of its list.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4294967296;
  };
}
