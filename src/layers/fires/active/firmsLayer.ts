import type { DataLayer } from '../../../data/dataLayer.ts';
import { type AnalystRecord, wholeLimit } from '../../../data/layerHooks.ts';
import type { DataManager } from '../../../data/manager/dataManager.ts';
import { createPolledFeed } from '../../../data/polledFeed.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import { type FireDetection, fireKey, parseFireDetections } from './fireDetections.ts';
import { FIRMS_LAYER_ID } from './fireDrawing.ts';
import { FireIndex } from './fireIndex.ts';
import { createFireScene, FIRMS_LAYER_NAME, type FireScene, type FireSceneServices } from './fireScene.ts';
import { fireLabel, formatAge, formatAgoMinutes } from './fireTexts.ts';
import type { FirmsAnswer, FirmsSource } from './firmsSource.ts';

const FIRMS_REFRESH_MS = 600_000;
const DEFAULT_DETECTABLE_COUNT = 250;

export interface FirmsLayerOptions extends FireSceneServices {
  source: FirmsSource;
  now?: () => number;
}

/** What satellites saw burning in the last day: cells of a grid from afar, single fires from near. */
export function createFirmsLayer({ source, now = () => Date.now(), ...services }: FirmsLayerOptions) {
  // The rows are dropped as soon as they are parsed: there may be several hundred thousand.
  const poll = createPolledFeed({
    name: FIRMS_LAYER_ID,
    load: async (signal) => digest(await source.getSnapshot({ signal })),
    show,
  });
  let scene: FireScene | null = null;
  let on: Lifetime | null = null;
  /** Kept while the layer is off, so that it comes back at once. */
  let held = { fires: new FireIndex(), stale: false, fetchedAt: null as number | null };
  let dataManager: DataManager | null = null;
  /** What the row says when the key is missing or refused. */
  let keyProblem: string | null = null;
  let loading = false;

  function digest(answer: FirmsAnswer) {
    if (answer.keyRequired) return answer.refusal ?? 'KEY REQUIRED';
    const fetchedAt = Number.isFinite(answer.fetchedAt) ? answer.fetchedAt : now();
    return { fires: new FireIndex(parseFireDetections(answer.fires)), stale: answer.stale === true, fetchedAt };
  }

  function show(answer: typeof held | string): number {
    const fresh = typeof answer === 'string' ? null : answer;
    keyProblem = typeof answer === 'string' ? answer : null;
    held = fresh ?? { ...held, stale: false };
    if (fresh) scene?.show(fresh.fires);
    return held.fires.byFrp.length;
  }

  function disable(): void {
    poll.cancel();
    on?.destroy();
    scene?.destroy();
    [scene, loading] = [null, false];
  }

  const strongest = (limit: number) => (scene ? held.fires.byFrp.slice(0, limit) : []);

  return {
    id: FIRMS_LAYER_ID,
    name: FIRMS_LAYER_NAME,
    icon: '▲',
    source: 'NASA FIRMS',
    requiresKeyId: 'firms',
    updateInterval: FIRMS_REFRESH_MS,

    enable(viewer) {
      disable();
      scene = createFireScene(viewer, services, now);
      scene.show(held.fires);
      // The next poll may be ten minutes away.
      on = new Lifetime();
      on.listen(globalThis.window, 'zlm:keys-updated', () => {
        if (keyProblem || poll.getStats().error) void dataManager?.refreshLayer(FIRMS_LAYER_ID).catch(() => {});
      });
    },
    /** A failure, or a missing key, leaves the layer on: its row says what is wrong. */
    async update(_viewer, { signal }) {
      const asking = scene;
      if (!asking) return;
      loading = true;
      await poll.update(signal);
      if (scene === asking) loading = false;
    },
    attachDataManager(manager) {
      dataManager = manager;
    },
    disable,
    destroy() {
      disable();
      poll.reset();
      [held, keyProblem] = [{ fires: new FireIndex(), stale: false, fetchedAt: null }, null];
    },

    getStats() {
      const { fires, stale, fetchedAt: lastUpdate } = held;
      const count = fires.byFrp.length;
      const ageMs = now() - (lastUpdate ?? 0);
      const failure = poll.getStats().error && 'live feed unavailable';
      const error = keyProblem ?? (stale ? `STALE · cached ${formatAge(ageMs) || '<1h'}` : failure);
      const restingLabel = error ?? (lastUpdate ? `LIVE · updated ${formatAgoMinutes(ageMs)}` : '');
      const loadingLabel = loading ? (count > 0 ? 'refreshing...' : 'loading...') : restingLabel;
      return {
        count,
        cells: scene?.getDiagnostics().drawn ?? 0,
        lastUpdate,
        loading,
        stale,
        keyRequired: keyProblem !== null,
        error,
        loadingLabel,
      };
    },
    getStrongestFire() {
      const [fire] = held.fires.byFrp;
      return fire ? { latitude: fire.lat, longitude: fire.lon, frp: fire.frp, label: fireLabel(fire) } : null;
    },
    getDetectableObjects: ({ maxCount } = {}) =>
      strongest(wholeLimit(maxCount, DEFAULT_DETECTABLE_COUNT)).map((fire) => ({
        position: scene!.firePosition(fire),
        id: callsign(fire),
        type: 'FIRE' as const,
      })),
    getAnalystRecords: (limit) => strongest(wholeLimit(limit)).map(mapAnalystRecord),
    getSelectedInfo() {
      const fire = scene?.getSelected();
      if (!fire) return null;
      const { lat: latitude, lon: longitude, frp, confidence, acqMs, sensor, satellite } = fire;
      const seen = { confidencePct: confidence * 100, observedAt: acqMs || null, source: sensor || satellite || null };
      return { id: fireKey(fire), label: fireLabel(fire), latitude, longitude, frp, ...seen };
    },
    getDiagnostics: () => ({ ...scene?.getDiagnostics() }),
  } satisfies DataLayer & Record<'getStrongestFire' | 'getDiagnostics', unknown>;
}

const callsign = ({ index }: FireDetection) => `FIRE-${String(index).padStart(5, '0')}`;

function mapAnalystRecord(fire: FireDetection): AnalystRecord<'local-firms'> {
  const { lat, lon, frp, confidence, satellite, sensor, acqMs } = fire;
  return {
    id: callsign(fire),
    lat,
    lon,
    frp,
    confidence,
    satellite: satellite.trim() || sensor || null,
    sensor: sensor || null,
    acqTime: acqMs || null,
  };
}
