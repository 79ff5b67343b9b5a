import type { Cartesian3 } from '@cesium/engine';
import type { FloodEventPack } from '../../../../contract/floodEvent.ts';
import { type ChangeOrigin, isAskedFor } from '../../../data/dataLayer.ts';
import type { LayerServices } from '../../../data/layerServices.ts';
import type { SceneClockSnapshot, SceneController } from '../../../data/sceneHooks.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import type { Lifetime } from '../../../lib/lifetime.ts';
import { evidenceEntries, openSource } from '../cards/cardEntries.ts';
import { CardMedia } from '../cards/cardMedia.ts';
import { openEvidenceFrame } from '../cards/evidenceFrame.ts';
import { clamp01, mix } from '../easing.ts';
import { createEmbeddedMedia } from '../media/embeddedMedia.ts';
import { createEventPanel, type EventPanel, type PanelCommands } from '../panel/eventPanel.ts';
import { describePanel, shownObservation } from '../panel/panelModel.ts';
import { buildStoryCameraKeys } from '../story/cameraTrack.ts';
import {
  activeObservationIndex,
  adjacentObservationIndex,
  type ObservationSchedule,
  STORY_DURATION_SEC,
  scheduleObservations,
} from '../story/schedule.ts';
import { BeatMotion } from './beatMotion.ts';
import { type CorridorView, createCorridorView } from './corridorView.ts';
import { findAnchors } from './eventPack.ts';
import { createImagerySplit, type ImagerySplit } from './imagerySplit.ts';
import { SceneCommands } from './sceneCommands.ts';
import { flyToEventViewpoint, StoryCamera } from './storyCamera.ts';
import type { EventLayerParams, StoryState } from './storyState.ts';
import { runTween } from './tween.ts';

const OVERLAY_SOURCE_ID = 'bhote-koshi-witnesses';
const AUTO_START_MS = 2_400;

/** All that draws or needs a page. */
const PAGE_VIEWS = { createCorridorView, createImagerySplit, createEventPanel, createEmbeddedMedia, openEvidenceFrame };
export type StoryViews = typeof PAGE_VIEWS;

export interface FloodStoryOptions extends Pick<LayerServices, 'overlay' | 'render' | 'clicks' | 'navigation'> {
  viewer: GlobeViewer;
  pack: FloodEventPack;
  state: StoryState;
  /** Ends when the layer is switched off. */
  lifetime: Lifetime;
  views?: StoryViews;
  director(): SceneController | null;
  isPhotoreal(): boolean;
  close(): void;
}

/** The story while the layer is on. Whatever changes the state ends in `show`, which brings every view up to date. */
export class FloodStory {
  readonly media: CardMedia;
  readonly #options: FloodStoryOptions;
  readonly #state: StoryState;
  readonly #schedule: ObservationSchedule;
  readonly #motion: BeatMotion;
  readonly #camera: StoryCamera;
  readonly #scene: SceneCommands;
  readonly #corridor: CorridorView;
  readonly #imagery: ImagerySplit;
  readonly #panel: EventPanel;
  #stopClock = () => {};
  #autoStart: number | null = null;
  #shownBeatId: string | null = null;

  /** Throws the lifetime's reason when that ends meanwhile. */
  static async open(options: FloodStoryOptions): Promise<FloodStory> {
    const { viewer, pack, lifetime, render, views = PAGE_VIEWS } = options;
    const schedule = scheduleObservations(pack.evidenceSpine, pack.reconstruction.corridor);
    let setSplit = (_split: number) => {};
    const own = async <View extends { destroy(): void }>(opening: Promise<View>) => {
      const view = await opening;
      lifetime.add(() => view.destroy());
      return view;
    };
    const [imagery, corridor, anchors] = await Promise.all([
      own(views.createImagerySplit(viewer, pack.imagery, (split) => setSplit(split))),
      own(views.createCorridorView(viewer, render)),
      findAnchors(
        viewer,
        schedule.map(({ observation }) => observation),
      ),
    ]);
    lifetime.signal.throwIfAborted();
    const story = new FloodStory(options, { schedule, anchors, imagery, corridor });
    setSplit = (split) => story.#setSplit(split);
    return story;
  }

  private constructor(
    options: FloodStoryOptions,
    {
      schedule,
      anchors,
      imagery,
      corridor,
    }: { schedule: ObservationSchedule; anchors: Cartesian3[]; imagery: ImagerySplit; corridor: CorridorView },
  ) {
    const { viewer, pack, state, lifetime, overlay, render, clicks, views = PAGE_VIEWS } = options;
    const frames = schedule.map(({ observation }) => views.openEvidenceFrame(observation, render, lifetime.signal));
    const media = new CardMedia({
      state,
      schedule,
      anchors,
      frames,
      render,
      embedded: views.createEmbeddedMedia({ viewer }),
    });
    lifetime.add(() => media.destroy());
    this.media = media;
    this.#options = options;
    this.#state = state;
    this.#schedule = schedule;
    this.#imagery = imagery;
    this.#corridor = corridor;
    this.#motion = new BeatMotion({ state, pack, schedule, render, media, onChange: () => this.show() });
    this.#camera = new StoryCamera(viewer, buildStoryCameraKeys(schedule, anchors), () => this.show());
    this.#scene = new SceneCommands(state, options.director, () => this.#showPanel());
    this.#panel = views.createEventPanel(pack, this.#commands());
    lifetime.add(() => {
      this.#stopClock();
      this.#motion.stop();
      this.#camera.stop();
      this.#scene.cancelSeekFrame();
      this.#panel.destroy();
    });

    const entries = evidenceEntries({
      state,
      schedule,
      anchors,
      frames,
      isCardReplaced: (i) => media.isCardReplaced(i),
    });
    overlay.setEntries(OVERLAY_SOURCE_ID, entries, { cohortLimit: 16, collisionCapacity: 12, moving: false });
    lifetime.add(() => overlay.clearSource(OVERLAY_SOURCE_ID));
    lifetime.add(
      clicks.listenForGlobeClicks(viewer, {
        layerId: OVERLAY_SOURCE_ID,
        owns: () => false,
        onClick: ({ id }) => entries.find((entry) => entry.id === id)?.activate?.(),
      }),
    );
    const interrupt = () => {
      this.#cancelAutoStart();
      this.#camera.stop();
    };
    lifetime.listen(viewer.canvas, 'pointerdown', interrupt);
    lifetime.listen(viewer.canvas, 'wheel', interrupt, { passive: true });
    lifetime.listen(globalThis.window, 'zlm:map-stack-changed', () => this.show());
  }

  /** When somebody asked for the layer by itself, flies to the gorge and then plays. */
  begin(origin: ChangeOrigin): void {
    this.followParams({});
    if (this.#state.isScene || !isAskedFor(origin)) return;
    this.#focusCorridor();
    this.#autoStart = this.#options.lifetime.timeout(() => {
      if (this.#state.progress === 0) this.#play();
    }, AUTO_START_MS);
  }

  /** The state has read these params already. */
  followParams({ cinematic, autoPlay, sceneContext }: EventLayerParams): void {
    const state = this.#state;
    if (sceneContext && !sceneContext.seeking && !this.#scene.running) this.#scene.pendingSeek = null;
    if (state.beatId !== this.#shownBeatId || !state.isSettled || !state.autoplaysMedia) this.media.reset();
    this.#shownBeatId = state.beatId;
    const wasPlaying = state.playing && !state.isScene;
    this.#pause();
    this.#motion.update();
    if (state.isScene) {
      this.#cancelAutoStart();
      this.#camera.stop();
    } else if (cinematic === true) this.#startCinematic({ play: wasPlaying || autoPlay !== false });
    else if (wasPlaying || autoPlay === true) this.#play();
    this.show();
  }

  followSceneClock(snapshot: SceneClockSnapshot) {
    const { context, isScene } = this.#state;
    if (!isScene || snapshot.sceneId !== context.sceneId) return;
    const hasStopped = snapshot.stopped || (context.running && !snapshot.running);
    Object.assign(context, snapshot);
    if (!hasStopped) return this.#showPanel();
    this.#motion.stop();
    this.media.endBeat();
    this.show();
  }

  show(): void {
    const { lifetime, render, isPhotoreal } = this.#options;
    if (lifetime.destroyed) return;
    const { controls, progress, split, showsImagery } = this.#state;
    const { line, drawnFraction } = this.#motion;
    const keepsFront =
      controls.evidencePath === 'source' ||
      controls.evidencePath === 'history' ||
      controls.evidencePathPersistent === true;
    this.#corridor.draw(
      line,
      drawnFraction,
      drawnFraction < 1 || keepsFront,
      isPhotoreal() && !controls.imageryComparison,
    );
    this.#imagery.show(showsImagery, split);
    this.#camera.follow(progress);
    this.media.sync();
    this.#showPanel();
    render.governorRequestRender('bhote-koshi-progress');
  }

  getCinematicState() {
    const { progress } = this.#state;
    const { clip } = this.media;
    return {
      active: this.#camera.isActive,
      progress,
      evidenceId: this.#schedule[activeObservationIndex(progress, this.#schedule)]?.observation.id ?? null,
      mediaReady: clip?.isReady ?? false,
      mediaEvidenceId: clip?.entry.observation.id ?? null,
    };
  }

  #showPanel(): void {
    const { pack, lifetime } = this.#options;
    if (lifetime.destroyed) return;
    this.#panel.show(
      describePanel({ pack, state: this.#state, schedule: this.#schedule, camera: this.#camera, scene: this.#scene }),
    );
  }

  #commands(): PanelCommands {
    const state = this.#state;
    const scene = this.#scene;
    const byUser =
      <Input extends unknown[]>(command: (...input: Input) => void) =>
      (...input: Input) => {
        this.#cancelAutoStart();
        command(...input);
        this.show();
      };
    return {
      close: this.#options.close,
      play: byUser(() => (state.isScene ? scene.replayShot() : this.#togglePlay())),
      playScene: () => scene.continueScene(),
      toggleCinematic: byUser(() => (this.#camera.isActive ? this.#camera.stop() : this.#startCinematic())),
      step: byUser((direction: number) => (state.isScene ? scene.loadAdjacentShot(direction) : this.#step(direction))),
      replayStory: byUser(() => {
        this.#moveTo(0);
        this.#startCinematic();
      }),
      openSource: () => openSource(shownObservation(state, this.#schedule)),
      focusCorridor: byUser(() => this.#focusCorridor()),
      previewProgress: byUser((value: number) => (state.isScene ? scene.previewSeek(value) : this.#moveTo(value))),
      commitProgress: (value) => state.isScene && scene.commitSeek(value),
      setSplit: (split) => this.#setSplit(split),
    };
  }

  #setSplit(split: number): void {
    this.#state.split = clamp01(split);
    this.show();
  }

  #play(): void {
    const state = this.#state;
    if (state.playing) return;
    const from = state.progress % 1;
    Object.assign(state, { playing: true, progress: from });
    this.#stopClock = runTween(this.#options.render, {
      hold: 'bhote-koshi-playback',
      durationMs: (1 - from) * STORY_DURATION_SEC * 1000,
      step: (share) => {
        state.progress = share === 1 ? 1 : mix(from, 1, share);
        state.playing = share < 1;
        this.show();
        if (share === 1) this.#camera.stop({ preserveReplay: true });
      },
    });
  }

  #pause(): void {
    this.#stopClock();
    this.#state.playing = false;
  }

  #togglePlay(): void {
    if (this.#state.playing) this.#pause();
    else if (this.#state.progress === 1 && this.#camera.replays) this.#startCinematic();
    else this.#play();
  }

  #moveTo(progress: number): void {
    this.#pause();
    this.#state.progress = clamp01(progress);
  }

  #startCinematic({ play = true } = {}): void {
    const camera = this.#camera;
    if (!camera.isActive && !this.#options.navigation.order('location', () => camera.start())) return;
    this.#state.progress %= 1;
    if (play) this.#play();
  }

  #step(direction: number): void {
    const entry = this.#schedule[adjacentObservationIndex(this.#state.progress, this.#schedule, direction)];
    if (!entry) return;
    this.#startCinematic({ play: false });
    this.#moveTo(entry.activationProgress);
  }

  #focusCorridor(): void {
    const { viewer, pack, navigation } = this.#options;
    this.#camera.stop();
    this.#setSplit(0.5);
    navigation.order('location', () => flyToEventViewpoint(viewer, pack.viewpoints.corridor));
  }

  #cancelAutoStart(): void {
    this.#options.lifetime.cancelTimeout(this.#autoStart);
  }
}
