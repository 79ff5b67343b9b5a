/*
 * Runs one excerpt through a YouTube player and reports a single final phase. The session starts
 * on a deadline, loads the API, attaches a player and then polls its time, with player events
 * triggering extra polls. The shared phase is the gate: once it is no longer live, later events,
 * timers and loads change nothing.
 */
import { attempt } from '../../../lib/attempt.ts';
import type { YouTubeApi, YouTubePlayer } from './playerScripts.ts';

const START_TIMEOUT_MS = 5_000;
const FINISH_GRACE_MS = 5_000;
const POLL_MS = 100;
const ENDED = 0;
const PLAYING = 1;

export type ClipPhase = 'starting' | 'playing' | 'completed' | 'unavailable' | 'timeout' | 'blocked' | 'cancelled';

export interface ClipState {
  readonly phase: ClipPhase;
  readonly currentTime: number;
}

export interface YouTubeClipOptions {
  iframe: HTMLIFrameElement;
  startAtSec?: number;
  endAtSec: number;
  loadApi(): Promise<YouTubeApi>;
  /** Told how the clip ended, unless it was destroyed. */
  onStatus?(phase: ClipPhase): void;
}

export const isClipLive = (phase: ClipPhase): boolean => phase === 'starting' || phase === 'playing';

/** Plays an excerpt, muted, in an iframe that is already in the page. Every failure becomes a phase. */
export function createYouTubeClipSession({ iframe, startAtSec = 0, endAtSec, loadApi, onStatus }: YouTubeClipOptions) {
  let phase: ClipPhase = 'starting';
  let currentTime = startAtSec;
  let player: YouTubePlayer | undefined;
  let pollTimer: ReturnType<typeof setTimeout> | undefined;
  // Covers the loading of the API as well as the start of playback.
  let deadline = setTimeout(end, START_TIMEOUT_MS, 'timeout');

  function settle(last: ClipPhase): void {
    phase = last;
    clearTimeout(pollTimer);
    clearTimeout(deadline);
  }

  function end(last: ClipPhase): void {
    if (!isClipLive(phase)) return;
    // The phase is settled before the pause, so an event caused by pausing finds the clip over and
    // cannot end it twice.
    settle(last);
    attempt(() => player?.pauseVideo()); // its frame may be gone already
    onStatus?.(last);
  }

  function whileLive(step: () => void): void {
    try {
      if (isClipLive(phase)) step();
    } catch {
      end('unavailable');
    }
  }

  // Without a state from an event, the player is asked for it, if it can tell.
  function poll(state = player?.getPlayerState?.()) {
    const before = currentTime;
    const time = player?.getCurrentTime?.();
    if (Number.isFinite(time)) currentTime = time!;
    // A player may stop just short of the mark: with an end at 7, an ended state passes from 6.9,
    // otherwise 7 must be reached.
    if (currentTime >= endAtSec - (state === ENDED ? 0.1 : 0)) return end('completed');
    if (state === ENDED) return end('unavailable');
    // Advancing time also counts as playing, for a player that gives no state.
    if (phase === 'starting' && (state === PLAYING || currentTime > before)) {
      phase = 'playing';
      clearTimeout(deadline);
      // An excerpt from 10 to 17 seconds gets 7 + 5 = 12 seconds from here.
      deadline = setTimeout(end, (endAtSec - startAtSec) * 1000 + FINISH_GRACE_MS, 'timeout');
    }
    // An event may poll between two timed polls; clearing keeps a single chain of them.
    clearTimeout(pollTimer);
    pollTimer = setTimeout(() => whileLive(poll), POLL_MS);
  }

  function attach({ Player }: YouTubeApi): void {
    player = new Player(iframe, {
      events: {
        onReady: ({ target }) =>
          whileLive(() => {
            player = target ?? player;
            poll();
            // The poll above can itself end the clip, which must then not be started.
            if (!isClipLive(phase)) return;
            player?.mute();
            player?.playVideo();
          }),
        onStateChange: ({ target, data }) =>
          whileLive(() => {
            player = target ?? player;
            poll(data);
          }),
        onError: () => end('unavailable'),
        onAutoplayBlocked: () => end('blocked'),
      },
    });
  }

  loadApi().then(
    (api) => whileLive(() => attach(api)),
    () => end('unavailable'),
  );

  return {
    getState: (): ClipState => ({ phase, currentTime }),
    destroy(): void {
      // Settled first, so events raised by the teardown are ignored and onStatus is not called.
      settle('cancelled');
      attempt(() => player?.destroy());
      player = undefined;
    },
  };
}
