import type { DataLayer, LifecyclePresentation } from '../../data/dataLayer.ts';
import type { LayerServices } from '../../data/layerServices.ts';
import { normalizeRadioFilter } from '../../data/layerState/radioOptions.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { Listeners } from '../../lib/listeners.ts';
import { NewestRequest } from '../../lib/newestRequest.ts';
import { createRadioCamera } from './radioCamera.ts';
import { type AcceptedCatalog, judgeDirectory, type RadioDirectoryClient } from './radioDirectory.ts';
import { createRadioMarkers, type RadioMarkerServices } from './radioMarkers.ts';
import { isSounding } from './radioPlayer.ts';
import { createRadioSession, type RadioSessionOptions } from './radioSession.ts';

const VOICE_START_LIMIT_MS = 12_000;

export interface RadioLayerOptions
  extends RadioMarkerServices,
    Pick<LayerServices, 'navigation'>,
    Pick<RadioSessionOptions, 'createAudio'> {
  source: RadioDirectoryClient;
  createMarkers?: typeof createRadioMarkers;
}

export type RadioLayer = ReturnType<typeof createRadioLayer>;
export type RadioUIState = ReturnType<RadioLayer['getUIState']>;

/** Internet radio: stations on the globe, and all that the panel, the voice and the agent do with them. */
export function createRadioLayer({
  source,
  createAudio,
  createMarkers = createRadioMarkers,
  ...services
}: RadioLayerOptions) {
  const changes = new Listeners('[Data:Radio] listener');
  const directory = {
    loading: false,
    stale: false,
    degraded: false,
    error: null as string | null,
    updatedAt: null as string | null,
  };
  let viewer: GlobeViewer | null = null;
  let lifecycle: LifecyclePresentation | null = null;
  let accepted: AcceptedCatalog | null = null;
  const request = new NewestRequest();
  let markers: ReturnType<typeof createRadioMarkers> | null = null;

  const isAllowed = () =>
    viewer !== null &&
    (!lifecycle || (lifecycle.lifecycleState === 'enabled' && lifecycle.enabled && !lifecycle.uncertain));
  const view = createRadioCamera(() => viewer, services.navigation);
  const session = createRadioSession({
    isAllowed,
    canTune: () => accepted !== null,
    view,
    createAudio,
    onChange: emitState,
    onStarted: (stationId) => void source.recordClick(stationId).catch(() => {}),
  });

  function emitState(): void {
    if (isAllowed()) {
      markers ??= createMarkers(viewer!, services, onStationClicked);
      markers.show(session.getPicture());
    } else {
      markers?.destroy();
      markers = null;
    }
    changes.publish();
  }

  /** Within the click, so that the browser lets the sound start. */
  function onStationClicked(stationId: string): void {
    session.operations.selectStation(stationId, { autoplay: true, origin: 'user' });
    document.dispatchEvent(new CustomEvent('zlm:radio-selected', { detail: { stationId } }));
  }

  /** No failure takes away stations that are on show. */
  async function update(caller: AbortSignal | null): Promise<void> {
    const { signal, finish } = request.start(caller);
    const hasStations = session.getState().stationCount > 0;
    Object.assign(directory, { loading: true, error: null });
    emitState();
    try {
      const answer = await source.getDirectory({ signal });
      signal.throwIfAborted();
      const { stale, degraded, stations, updatedAt } = answer;
      const fresh = judgeDirectory(answer, accepted);
      if (fresh ? fresh !== accepted : !hasStations) {
        directory.updatedAt = updatedAt;
        session.installStations(stations);
      }
      accepted = fresh ?? accepted;
      Object.assign(directory, { stale, degraded });
      if (!fresh && hasStations) directory.error = 'Directory refresh degraded; showing the previous station catalog.';
      else if (degraded) directory.error = 'Radio directory coverage is degraded.';
    } catch (cause) {
      if (signal.aborted) return;
      console.warn('[Data:Radio] Fetch error:', cause);
      const error = hasStations
        ? 'Directory refresh failed; showing the previous station catalog.'
        : 'Radio directory is temporarily unavailable.';
      Object.assign(directory, { error, stale: hasStations, degraded: hasStations });
    } finally {
      finish();
      if (!request.isRunning) directory.loading = false;
      emitState();
    }
  }

  /** Catalog, selection, filter and volume stay for the next time. */
  function disable(): void {
    request.cancel();
    view.stopTurning();
    viewer = null;
    directory.loading = false;
    session.operations.stopPlayback({ origin: 'layer-disable' });
  }

  function getUIState() {
    return {
      ...directory,
      ...session.getState(),
      enabled: lifecycle?.enabled ?? viewer !== null,
      lifecycleState: lifecycle?.lifecycleState ?? (viewer ? 'enabled' : 'disabled'),
      lifecycleUncertain: lifecycle?.uncertain ?? false,
      presentationActive: isAllowed(),
      acceptedCatalogGeneration: accepted?.generation ?? null,
    };
  }

  /** Only while the voice has the speaker: whether the selected station came to play, silently, before it gave it up. */
  function playForVoice({
    attemptId,
    timeoutMs = VOICE_START_LIMIT_MS,
  }: {
    attemptId?: string;
    timeoutMs?: number;
  } = {}): Promise<boolean> {
    if (!session.getState().voiceDucked) return Promise.resolve(false);
    void session.operations.play({ origin: 'voice', attemptId });
    return new Promise((resolve) => {
      const timer = setTimeout(decide, timeoutMs, false);
      const unsubscribe = changes.add(check);
      function decide(isPlaying: boolean): void {
        clearTimeout(timer);
        unsubscribe();
        resolve(isPlaying);
      }
      function check(): void {
        const { audioState, voiceDucked } = session.getState();
        if (!voiceDucked || !isSounding(audioState)) decide(false);
        else if (audioState === 'playing') decide(true);
      }
      check();
    });
  }

  const layer = {
    id: 'radio',
    name: 'Radio',
    icon: '◉',
    source: 'Radio Browser',
    updateInterval: 2_700_000,

    enable(given) {
      viewer = given;
      emitState();
    },
    update: (_viewer, { signal }) => update(signal),
    disable,
    destroy() {
      disable();
      session.close();
      changes.clear();
    },
    setLifecyclePresentation(presentation) {
      lifecycle = presentation;
      emitState();
    },

    /** Also while the layer is off, so that a link's settings are there before it comes on. */
    setParams(params) {
      const filter = params.filter === undefined ? undefined : normalizeRadioFilter(params.filter);
      const volume = params.volume === undefined ? undefined : Number(params.volume);
      if (filter === null || (volume !== undefined && !Number.isFinite(volume))) return false;
      if (filter !== undefined) session.applyFilter(filter);
      if (volume !== undefined) session.applyVolume(volume);
      return true;
    },
    getParams() {
      const { filter, volume } = session.getState();
      return { filter, volume };
    },
    getStats() {
      const { stationCount: count, filteredCount: filtered, selected, playingStationId: playing } = session.getState();
      const { updatedAt, ...flags } = directory;
      return {
        ...flags,
        count,
        filtered,
        selected: selected?.id ?? null,
        playing,
        lastUpdate: updatedAt ? Date.parse(updatedAt) : null,
      };
    },
    getUIState,
    describeThing(id) {
      const station = session.getPicture().stations.find((each) => each.id === id);
      if (!station) return null;
      const { name, lat: latitude, lon: longitude, country } = station;
      return { name, kind: 'radio station', latitude, longitude, facts: { country } };
    },
  } satisfies DataLayer;

  return {
    ...layer,
    ...session.operations,
    playForVoice,
    /** The listener is told at once, and after every change. */
    subscribe(listener: (state: ReturnType<typeof getUIState>) => void): () => void {
      listener(getUIState());
      return changes.add(() => listener(getUIState()));
    },
  };
}
