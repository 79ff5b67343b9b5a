import type { Cartesian3 } from '@cesium/engine';
import type { RenderGovernor } from '../../../app/renderGovernor.ts';
import type { SceneMediaHold } from '../../../data/sceneHooks.ts';
import type { StoryState } from '../event/storyState.ts';
import type { EmbeddedMedia } from '../media/embeddedMedia.ts';
import { hasEmbedWindow, usesEmbeddedMedia } from '../media/embedSource.ts';
import { isClipLive } from '../media/youTubeClip.ts';
import { activeObservationIndex, beatIndex, type ObservationSchedule } from '../story/schedule.ts';
import type { EvidenceFrame } from './evidenceFrame.ts';
import { LocalClip } from './localClip.ts';

const PLAYER_POLL_MS = 100;
/** Leaves time for the exit before the director gives the shot up. */
const MAX_PLAYER_WAIT_MS = 18_000;
const MAX_SHOT_WAIT_MS = 20_000;

export interface CardMediaOptions {
  state: StoryState;
  schedule: ObservationSchedule;
  anchors: readonly Cartesian3[];
  frames: readonly EvidenceFrame[];
  embedded: EmbeddedMedia;
  render: RenderGovernor;
}

/** Decides what stands at the current observation: a platform's player, a clip inside the card, or the bare card. */
export class CardMedia {
  readonly #options: CardMediaOptions;
  readonly #isEmbeddable: readonly boolean[];
  #clip: LocalClip | null = null;
  #player: { index: number; autoplay: boolean } | null = null;
  /** The card whose media a scene is playing; it stays set while they leave. */
  #held = -1;
  /** The card whose media are over for this beat. */
  #exited = -1;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(options: CardMediaOptions) {
    this.#options = options;
    this.#isEmbeddable = options.schedule.map(({ observation }) => usesEmbeddedMedia(observation));
  }

  get clip(): LocalClip | null {
    return this.#clip;
  }

  get isHoldingBeat(): boolean {
    return this.#held >= 0 && this.#held === this.#beat;
  }

  get beatHasPlayer(): boolean {
    return this.#hasPlayer(this.#beat);
  }

  get #beat(): number {
    return beatIndex(this.#options.state.beatId, this.#options.schedule);
  }

  isCardReplaced(index: number): boolean {
    return index === this.#player?.index || index === this.#exited;
  }

  shotHold(): SceneMediaHold | null {
    const { state, schedule } = this.#options;
    const beat = this.#beat;
    if (!state.autoplaysMedia || !this.#hasPlayer(beat) || !hasEmbedWindow(schedule[beat]!.observation.media))
      return null;
    return { pending: this.#exited !== beat || this.#held === beat, maxWaitMs: MAX_SHOT_WAIT_MS };
  }

  /** Runs at every change of the story, so at every frame while it plays. */
  sync() {
    const { state, schedule, embedded } = this.#options;
    const beat = state.isScene ? this.#beat : -1;
    if (state.isScene && beat < 0) return this.hide({ immediate: true });
    if (!state.isSettled) {
      this.hide({ preserveWarm: state.mayPlayMedia });
      if (state.mayPlayMedia) embedded.warm(this.#isEmbeddable[beat] ? schedule[beat]!.observation : undefined);
      return;
    }
    const index = state.controls.evidenceHoldCard ? beat : activeObservationIndex(state.progress, schedule);
    if (!state.showsEvidence || index < 0) return this.hide();
    const seek = state.controls.timelineSeek;
    if (seek && seek.holdElapsedSec >= state.mediaPlaySec && this.#hasPlayer(index)) this.#exited = index;
    if (index === this.#exited) return this.hide({ immediate: Boolean(seek) });
    if (!this.#showPlayer(index)) this.#showClip(index);
  }

  hide(how?: Parameters<EmbeddedMedia['hide']>[0]): void {
    this.#unloadClip();
    this.#player = null;
    this.#options.embedded.hide(how);
  }

  /** Forgets that media were held or are over, so that they can play again. */
  reset(): void {
    clearTimeout(this.#timer);
    if (this.#held >= 0) {
      this.#options.embedded.pause();
      this.#player = null;
    }
    this.#held = this.#exited = -1;
  }

  /** The scene has stopped: the beat's card and media go. */
  endBeat(): void {
    this.reset();
    this.#exited = this.#beat;
    this.hide({ immediate: true });
  }

  destroy(): void {
    clearTimeout(this.#timer);
    this.#unloadClip();
    this.#options.embedded.destroy();
  }

  #hasPlayer(index: number): boolean {
    const { embedded, schedule } = this.#options;
    return Boolean(
      (this.#isEmbeddable[index] && embedded.supportsPlayback) || schedule[index]?.observation.media.videoPath,
    );
  }

  #showPlayer(index: number): boolean {
    const { state, schedule, anchors, embedded } = this.#options;
    const autoplay = state.autoplaysMedia || state.playing;
    if (this.#player?.index !== index || this.#player.autoplay !== autoplay) {
      const isShown =
        this.#isEmbeddable[index] &&
        embedded.show({ observation: schedule[index]!.observation, anchor: anchors[index]!, autoplay });
      this.#player = isShown ? { index, autoplay } : null;
    }
    if (!this.#player) {
      embedded.hide();
      return false;
    }
    this.#unloadClip();
    this.#hold(index);
    return true;
  }

  #showClip(index: number): void {
    const { state, schedule, frames } = this.#options;
    const entry = schedule[index]!;
    if (this.#clip?.entry !== entry) this.#unloadClip();
    if (!entry.observation.media.videoPath) return;
    this.#clip ??= new LocalClip({ entry, frame: frames[index]!, onReady: () => this.sync() });
    if (!this.#clip.isReady) return;
    this.#clip.follow(state.progress, state.autoplaysMedia ? 'autoplay' : state.playing ? 'playing' : 'paused');
    this.#hold(index);
  }

  #unloadClip(): void {
    this.#clip?.unload();
    this.#clip = null;
  }

  /** An excerpt plays until its player says that it is over; all else for a fixed time. */
  #hold(index: number) {
    const { state, schedule, embedded } = this.#options;
    if (!state.autoplaysMedia || index === this.#held) return;
    this.#held = index;
    embedded.play();
    if (!this.#player || !hasEmbedWindow(schedule[index]!.observation.media)) {
      return this.#after(state.mediaPlaySec * 1000, () => this.#exit());
    }
    const givenUpAt = performance.now() + MAX_PLAYER_WAIT_MS;
    const poll = () => {
      const isOver = !isClipLive(embedded.getPlaybackState()?.phase ?? 'starting') || performance.now() >= givenUpAt;
      if (isOver) this.#exit();
      else this.#after(PLAYER_POLL_MS, poll);
    };
    this.#after(PLAYER_POLL_MS, poll);
  }

  #exit(): void {
    const { state, render } = this.#options;
    this.#exited = this.#held;
    this.hide();
    render.governorRequestRender('bhote-koshi-scene-media-exit');
    this.#after(state.mediaExitSec * 1000, () => {
      this.#held = -1;
    });
  }

  #after(delayMs: number, callback: () => void): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(callback, delayMs);
  }
}
