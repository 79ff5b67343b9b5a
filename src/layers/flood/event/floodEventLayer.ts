import { FLOOD_EVENT_ID, type FloodEventPack } from '../../../../contract/floodEvent.ts';
import { messageOf } from '../../../../contract/messageOf.ts';
import { BHOTE_KOSHI_CREDIT } from '../../../app/credits/creditTexts.ts';
import type { ImageryComparisonHold } from '../../../app/mapStacks/imageryComparison.ts';
import type { MapStackController } from '../../../app/mapStacks/mapStackController.ts';
import type { DataLayer, LayerParams } from '../../../data/dataLayer.ts';
import type { LayerShellServices } from '../../../data/layerHooks.ts';
import type { LayerServices } from '../../../data/layerServices.ts';
import type { DataManager } from '../../../data/manager/dataManager.ts';
import type { SceneController, SceneMediaPlayback } from '../../../data/sceneHooks.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { abortError, isAbort, joinSignals, raceWithAbort } from '../../../lib/abort.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import { loadFloodEventPack } from './eventPack.ts';
import type { FloodStory, StoryViews } from './floodStory.ts';
import { type EventLayerParams, StoryState } from './storyState.ts';

const FLOOD_EVENT_NAME = 'Bhote Koshi Flood';
const SOURCE = 'Schematic reconstruction';

export interface FloodEventLayerOptions
  extends Pick<LayerServices, 'overlay' | 'render' | 'clicks' | 'credits' | 'navigation'> {
  eventLoader?: typeof loadFloodEventPack;
  views?: StoryViews;
}

/** The Bhote Koshi flood as a story on the globe, told from its own panel or beat by beat in a scene. */
export function createBhoteKoshiEventLayer({
  eventLoader = loadFloodEventPack,
  credits,
  ...services
}: FloodEventLayerOptions) {
  let state = new StoryState();
  let pack: FloodEventPack | null = null;
  let on: Lifetime | null = null;
  let story: FloodStory | null = null;
  let mapHold: ImageryComparisonHold | undefined;
  let dataManager: DataManager | undefined;
  let mapStacks: MapStackController | undefined;
  let shell: LayerShellServices | null = null;
  let director: SceneController | null = null;
  let leaveSceneClock: (() => void) | undefined;
  let leaveMediaSignal = () => {};

  async function open(viewer: GlobeViewer, lifetime: Lifetime, signal: AbortSignal): Promise<FloodStory> {
    const [{ FloodStory }, loaded] = await Promise.all([import('./floodStory.ts'), pack ?? eventLoader({ signal })]);
    pack = loaded;
    signal.throwIfAborted();
    credits.registerDynamicCredit(viewer, BHOTE_KOSHI_CREDIT);
    mapHold = mapStacks?.acquireImageryComparison({
      owner: FLOOD_EVENT_NAME,
      switchPolicy: state.isScene ? 'preserve' : 'esri',
    });
    await mapHold?.ready;
    signal.throwIfAborted();
    return FloodStory.open({
      ...services,
      viewer,
      pack,
      state,
      lifetime,
      director: () => director,
      isPhotoreal: () => mapStacks?.getActiveId() === 'photoreal',
      close: () => void dataManager?.setEnabled(FLOOD_EVENT_ID, false, { origin: 'user' }),
    });
  }

  async function disable(): Promise<void> {
    on?.destroy();
    on = story = null;
    leaveMediaSignal();
    state = new StoryState();
    try {
      await mapHold?.release();
    } finally {
      services.render.governorRequestRender('bhote-koshi-disable');
    }
  }

  function setSceneMediaPlayback(playback?: SceneMediaPlayback): void {
    const signal = playback?.signal;
    const stop = () => setSceneMediaPlayback();
    leaveMediaSignal();
    leaveMediaSignal = () => signal?.removeEventListener('abort', stop);
    signal?.addEventListener('abort', stop);
    state.mediaPlayback = playback ?? null;
    story?.media.reset();
    story?.media.hide({ immediate: true });
  }

  function attachSceneController(next: SceneController | null): void {
    leaveSceneClock?.();
    director = next;
    leaveSceneClock = next?.subscribeSceneClock((snapshot) => story?.followSceneClock(snapshot));
    story?.show();
  }

  const layer = {
    id: FLOOD_EVENT_ID,
    name: FLOOD_EVENT_NAME,
    icon: '🌊',
    source: SOURCE,
    showInTogglePanel: false,
    updateInterval: 0,

    async enable(viewer, options) {
      if (story) return;
      const lifetime = new Lifetime();
      const signal = joinSignals(lifetime.signal, options?.signal)!;
      on = lifetime;
      try {
        const opened = await raceWithAbort(open(viewer, lifetime, signal), signal);
        signal.throwIfAborted();
        story = opened;
        story.begin(options?.origin ?? 'local-restore');
      } catch (cause) {
        const error = signal.aborted ? abortError('Bhote Koshi event enable cancelled') : cause;
        if (on === lifetime)
          await disable().catch((late) => console.warn('[Data:BhoteKoshi] Failed-enable cleanup error:', late));
        // The layer has no row in which to say what went wrong. The timer puts this after the page's general toast.
        if (!isAbort(error)) setTimeout(() => shell?.showToast?.(messageOf(error)));
        throw error;
      }
    },
    disable,
    async destroy() {
      attachSceneController(null);
      pack = null;
      await disable();
    },

    setParams(params: LayerParams) {
      state.read(params as EventLayerParams);
      story?.followParams(params as EventLayerParams);
    },
    getParams: () => state.toParams(),
    getStats: () => ({
      count: story ? 1 : 0,
      status: story ? 'nominal' : 'idle',
      source: SOURCE,
      coverage: story ? 'Rasuwa · 26 Aug 2026' : 'Event reconstruction',
    }),

    attachDataManager(manager) {
      dataManager = manager;
    },
    attachMapStackController(controller) {
      mapStacks = controller;
    },
    attachShellServices(next) {
      shell = next;
    },
    attachSceneController,
    setSceneMediaPlayback,
    getSceneShotMediaHold: (beatId) => (story && beatId === state.beatId ? story.media.shotHold() : null),
  } satisfies DataLayer;

  return {
    ...layer,
    getPlaybackState: () => ({
      enabled: story !== null,
      playing: state.playing,
      progress: state.progress,
      split: state.split,
    }),
    getCinematicState: () =>
      story?.getCinematicState() ?? {
        active: false,
        progress: state.progress,
        evidenceId: null,
        mediaReady: false,
        mediaEvidenceId: null,
      },
  };
}
