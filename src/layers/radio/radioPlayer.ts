/*
 * Plays a live stream through an audio element made for each attempt, and reports every change of
 * state to its owner. `play` lets go of the last element, then wires up and starts a new one. The
 * element's events and the promise of its `play` both end in `sound` or `fail`, which do nothing
 * once the element is no longer the current one. The volume heard follows from the set volume, the
 * ducking and a fade timer that they share.
 */
import type { RadioStation } from '../../../contract/radio.ts';
import { clamp } from '../../lib/clamp.ts';
import { smoothstep } from '../../lib/smoothstep.ts';

const RADIO_DEFAULT_VOLUME = 0.8;
const FADE_STEP_MS = 16;

export type AudioState = 'stopped' | 'loading' | 'buffering' | 'playing' | 'paused' | 'error';
type RadioAudio = Pick<
  HTMLAudioElement,
  'src' | 'volume' | 'play' | 'pause' | 'load' | 'removeAttribute' | 'addEventListener'
>;

/**
 * Loading and buffering count too, so a pause asked for before the first sound still takes hold.
 */
export function isSounding(audioState: AudioState): boolean {
  return audioState === 'loading' || audioState === 'buffering' || audioState === 'playing';
}

export interface RadioPlayerOptions {
  onChange(): void;
  /** The stream sounds, for the first time or again. */
  onSound(): void;
  /** Says whether another station takes over. */
  onFailure(): boolean;
  createAudio?: () => RadioAudio;
}

/** Plays one stream at a time, straight from its broadcaster, and makes way for the agent's voice. */
export function createRadioPlayer({
  onChange,
  onSound,
  onFailure,
  createAudio = () => new Audio(),
}: RadioPlayerOptions) {
  // Changed in place and handed out as the same object, so whoever holds it sees later values
  // without asking again.
  const state = {
    audioState: 'stopped' as AudioState,
    audioError: null as string | null,
    playingStationId: null as string | null,
    volume: RADIO_DEFAULT_VOLUME,
    voiceDucked: false,
    voiceRestoring: false,
  };
  /** Each attempt has an element of its own, so that a late event of an old one is told by whose it is. */
  let audio: RadioAudio | null = null;
  // Holds the wait before a fade or the fade's next step, so one `clearTimeout` ends it at either
  // stage.
  let fade: ReturnType<typeof setTimeout> | undefined;

  function change(next: Partial<typeof state>): void {
    Object.assign(state, next);
    onChange();
  }

  /** A live stream can't be held: left open, it would go on loading. */
  function release(): void {
    const old = audio;
    // Let go of first: the pause event that follows then comes from a disowned element and can't
    // set 'paused'.
    audio = null;
    old?.pause();
    old?.removeAttribute('src');
    old?.load();
  }

  function settleVolume(): void {
    clearTimeout(fade);
    state.voiceRestoring = false;
    if (audio) audio.volume = state.voiceDucked ? 0 : state.volume;
  }

  async function play({ id, streamUrl }: RadioStation): Promise<boolean> {
    release();
    const own = createAudio();
    audio = own;
    const whileOwn = (act: () => void) => () => audio === own && act();
    const sound = whileOwn(() => {
      Object.assign(state, { audioState: 'playing', audioError: null });
      onSound();
      onChange();
    });
    // A failed start can arrive both as an error event and as a rejected promise. Releasing here
    // makes the second one find another owner and stop. It must come before `onFailure`, which may
    // start the next station; 'error' written after that would cover its 'loading'.
    const fail = (audioError: string) => {
      if (audio !== own) return;
      release();
      if (!onFailure()) change({ audioState: 'error', audioError });
    };
    own.addEventListener('playing', sound);
    own.addEventListener(
      'waiting',
      whileOwn(() => state.audioState === 'playing' && change({ audioState: 'buffering' })),
    );
    // Reached when something other than `release` pauses the element, since `release` disowns it
    // first.
    own.addEventListener(
      'pause',
      whileOwn(() => state.audioState !== 'loading' && change({ audioState: 'paused' })),
    );
    own.addEventListener('error', () => fail('Broadcaster stream is unavailable or blocked by the browser.'));
    settleVolume();
    own.src = streamUrl;
    change({ audioState: 'loading', audioError: null, playingStationId: id });
    try {
      if (audio === own) await own.play(); // whoever heard of the change may have stopped it
      sound();
      // False if another attempt, a pause or a stop came in between.
      return audio === own;
    } catch (error) {
      const isRefused = (error as Error).name === 'NotAllowedError';
      fail(isRefused ? 'Playback requires a direct click or tap.' : 'Broadcaster stream could not be started.');
      return false;
    }
  }

  // With the defaults and a volume of 0.8, 1,550 ms after the call t is (1,550 - 650) / 1,800 =
  // 0.5, and the element stands at 0.4.
  function restore(delayMs: number, durationMs: number): void {
    const startsAt = Date.now() + delayMs;
    function step(): void {
      // A duration of 0 goes straight to full volume and avoids dividing by zero.
      const t = durationMs > 0 ? clamp((Date.now() - startsAt) / durationMs, 0, 1) : 1;
      if (audio) audio.volume = state.volume * smoothstep(t);
      if (t < 1) fade = setTimeout(step, FADE_STEP_MS);
      else change({ voiceRestoring: false });
    }
    fade = setTimeout(step, delayMs);
  }

  return {
    state: state as Readonly<typeof state>,
    effectiveVolume: () => audio?.volume ?? (state.voiceDucked ? 0 : state.volume),
    play,
    pause(): void {
      release();
      change({ audioState: 'paused' });
    },
    stop(): void {
      release();
      settleVolume();
      change({ audioState: 'stopped', audioError: null, playingStationId: null });
    },
    setVolume(volume: number): void {
      // `|| 0` turns NaN into silence; `clamp` alone might let it through to the element.
      state.volume = clamp(volume || 0, 0, 1);
      settleVolume();
      onChange();
    },
    /** Silent at once; back after a pause, and gently. */
    setVoiceDucked(voiceDucked: boolean, { restoreDelayMs = 650, restoreDurationMs = 1_800 } = {}): void {
      if (voiceDucked === state.voiceDucked) return;
      state.voiceDucked = voiceDucked;
      if (voiceDucked || !audio) settleVolume();
      else restore(restoreDelayMs, restoreDurationMs);
      change({ voiceRestoring: !voiceDucked && audio !== null });
    },
  };
}
