import { Listeners } from '../../lib/listeners.ts';
import type { AircraftSnapshotSource } from './contacts.ts';

const REFRESH_AFTER_MS = 60_000;
const TIME_LIMIT_MS = 10_000;

export interface MilitaryRegistryOptions {
  source?: AircraftSnapshotSource;
  now?: () => number;
}

export type MilitaryRegistry = ReturnType<typeof createMilitaryRegistry>;

/**
 * Which aircraft are military, for all layers. While the layer of military flights is on, it feeds the registry;
 * otherwise the registry asks the military feed itself, about once a minute and only when somebody cares.
 */
export function createMilitaryRegistry({ source, now = Date.now }: MilitaryRegistryOptions = {}) {
  const icaos = new Set<string>();
  const listeners = new Listeners<boolean>('[Data:Military] listener');
  const handOvers = new Listeners<'military'>('[Data:Military] hand-over listener');
  let isLayerActive = false;
  let followedByFlights: string | null = null;
  let registeredAt = 0;
  let configured: { source: AircraftSnapshotSource; controller: AbortController; refreshing: boolean } | null = null;
  let detach = () => {};

  function forgetAll(): void {
    icaos.clear();
    registeredAt = 0;
  }

  function configureSource(next: AircraftSnapshotSource, { signal }: { signal?: AbortSignal | null } = {}): () => void {
    if (typeof next?.getSnapshot !== 'function') throw new TypeError('A snapshot source is required');
    detach();
    forgetAll();
    const own = { source: next, controller: new AbortController(), refreshing: false };
    configured = own;
    detach = () => {
      own.controller.abort();
      signal?.removeEventListener('abort', detachOwn);
      if (configured !== own) return;
      configured = null;
      forgetAll();
    };
    const detachOwn = detach;
    signal?.addEventListener('abort', detachOwn, { once: true });
    if (signal?.aborted) detachOwn();
    return detachOwn;
  }

  function registerMilitaryIcaos(ids: Iterable<string | null | undefined> | null | undefined): void {
    const knownBefore = icaos.size;
    for (const id of ids ?? []) {
      const icao = normalized(id);
      if (icao) icaos.add(icao);
    }
    registeredAt = now();
    if (isLayerActive && icaos.size > knownBefore) handOvers.publish('military');
  }

  if (source) configureSource(source);

  return Object.freeze({
    /** Replaces the feed and forgets what the old one said. Returns a function that takes this feed away again. */
    configureSource,
    registerMilitaryIcaos,
    isMilitaryIcao: (id: string) => icaos.has(normalized(id)),

    isMilitaryLayerActive: () => isLayerActive,
    setMilitaryLayerActive(active: boolean): void {
      if (active === isLayerActive) return;
      isLayerActive = active;
      listeners.publish(active);
    },
    onMilitaryLayerActiveChange(listener: (active: boolean) => void): () => void {
      return listeners.add(listener);
    },

    /** The aircraft that live flights follow stays with them, so that the camera isn't torn off it. */
    isFollowedByFlights: (id: string) => id === followedByFlights,
    setFollowedByFlights(id: string | null): void {
      const released = followedByFlights;
      followedByFlights = id;
      if (isLayerActive && released && released !== id && icaos.has(released)) handOvers.publish('military');
    },
    /** While both layers are on: more aircraft belong to this one now. */
    onHandOver: (listener: (toLayerId: 'military') => void) => handOvers.add(listener),

    /** Never fails: without news the aircraft stay what they were. */
    async refreshMilitaryRegistryIfStale(): Promise<void> {
      const own = configured;
      if (!own || own.refreshing || isLayerActive || now() - registeredAt < REFRESH_AFTER_MS) return;
      own.refreshing = true;
      try {
        const signal = AbortSignal.any([own.controller.signal, AbortSignal.timeout(TIME_LIMIT_MS)]);
        const ids = await readIdentities(own.source, signal);
        if (own === configured && !signal.aborted) registerMilitaryIcaos(ids);
      } catch {
        // Asked again at the next need.
      } finally {
        own.refreshing = false;
      }
    },

    dispose(): void {
      detach();
      forgetAll();
      listeners.clear();
      handOvers.clear();
      isLayerActive = false;
    },
    getDiagnostics: () => ({ known: icaos.size, registeredAt, isLayerActive, refreshing: configured?.refreshing }),
  });
}

async function readIdentities(source: AircraftSnapshotSource, signal: AbortSignal): Promise<readonly string[]> {
  if (source.getIdentities) return source.getIdentities({}, { signal });
  return (await source.getSnapshot({}, { signal })).records.map(({ id }) => id);
}

function normalized(id: string | null | undefined): string {
  return String(id ?? '')
    .trim()
    .toLowerCase();
}
