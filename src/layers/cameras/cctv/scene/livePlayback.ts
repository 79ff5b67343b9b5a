/*
 * Feeds a video element from a plain URL or, for the feed type 'hls', through a player that is
 * loaded on demand. One abort signal marks the end: it drops the element's listeners and turns
 * later calls of dispose and fail into no-ops. A start timeout, an element error, a failed player
 * load or too many fatal stream errors all lead to fail, which disposes before it reports. While
 * the player runs, a one-second interval sets the speed and counts clean play.
 */
import type Hls from 'hls.js';
import { defaultFetch } from '../../../../app/sources/liveSource.ts';

/**
 * Runs from creation to the first canplay, so it includes loading the player.
 */
const START_TIMEOUT_MS = 30_000;
const RETRY_DELAY_MS = 2000;
const MAX_FATAL_ERRORS = 3;
/** After so many seconds of play without a fatal error, earlier ones are forgotten. */
const CLEAN_PLAY_S = 60;

export interface LivePlaybackOptions {
  loadHls?: () => Promise<{ Player: typeof Hls; workerPath?: string }>;
  /** Called once, after the playback has been disposed. */
  onFailure?: () => void;
  fetchImpl?: typeof fetch;
}

export interface LivePlayback {
  dispose(): void;
}

/** Plays one camera's video. A live stream holds a lease on the server until it is disposed. */
export function createLivePlayback(
  video: HTMLVideoElement,
  mediaUrl: string,
  feedType: string,
  { loadHls = importHls, onFailure, fetchImpl = defaultFetch }: LivePlaybackOptions = {},
): LivePlayback {
  const isStream = feedType === 'hls';
  // '/media/a?ts=1' becomes '/media/a?ts=1&lease=…'. The same URL is later used to release the
  // lease.
  const url = isStream ? `${mediaUrl}${mediaUrl.includes('?') ? '&' : '?'}lease=${leaseId()}` : mediaUrl;
  const ending = new AbortController();
  const { signal } = ending;
  const startTimer = setTimeout(fail, START_TIMEOUT_MS);
  let retryTimer: ReturnType<typeof setTimeout> | undefined;
  let trimTimer: ReturnType<typeof setInterval> | undefined;
  let hls: Hls | undefined;
  let fatalErrors = 0;
  let cleanSeconds = 0;
  let lastTime = 0;

  async function startStream(): Promise<void> {
    const { Player, workerPath } = await loadHls();
    // Disposed while the player was loading: a player made now would never be destroyed.
    if (signal.aborted) return;
    if (!Player.isSupported()) {
      // The browser plays the stream by itself here, without the retries and speed control below.
      if (video.canPlayType('application/vnd.apple.mpegurl')) video.src = url;
      else fail();
      return;
    }
    const player = new Player({
      workerPath,
      maxBufferLength: 24,
      maxMaxBufferLength: 30,
      backBufferLength: 0,
      maxBufferSize: 16 * 1024 * 1024,
      liveSyncDurationCount: 3,
    });
    hls = player;
    player.on(Player.Events.ERROR, (_, { fatal, type }) => {
      if (!fatal) return;
      cleanSeconds = 0;
      if (++fatalErrors >= MAX_FATAL_ERRORS) return fail();
      // One retry waits at a time. The first two errors each lead to one, and the third ends the
      // playback unless clean play has cleared the count.
      clearTimeout(retryTimer);
      const isMedia = type === Player.ErrorTypes.MEDIA_ERROR;
      retryTimer = setTimeout(() => (isMedia ? player.recoverMediaError() : player.loadSource(url)), RETRY_DELAY_MS);
    });
    player.attachMedia(video);
    player.loadSource(url);
    trimTimer = setInterval(followLiveEdge, 1000);
  }

  /** Plays slower before the buffer runs dry, and faster when far behind. */
  function followLiveEdge(): void {
    const { buffered, currentTime } = video;
    // A second counts only if the picture has moved since the last tick; a stall pauses the count,
    // and only a fatal error resets it.
    if (currentTime !== lastTime && ++cleanSeconds >= CLEAN_PLAY_S) fatalErrors = 0;
    lastTime = currentTime;
    if (buffered.length === 0) return;
    const aheadS = buffered.end(buffered.length - 1) - currentTime;
    // With 5 s in hand it plays at 0.8, with 10 s at 0.9, with 20 s at normal speed and with 25 s
    // at 1.05.
    video.playbackRate = aheadS < 6 ? 0.8 : aheadS < 12 ? 0.9 : aheadS > 24 ? 1.05 : 1;
  }

  function play(): void {
    clearTimeout(startTimer);
    // The browser may refuse to start playing; that isn't treated as a failure.
    video.play().catch(() => {});
  }

  function fail(): void {
    if (signal.aborted) return;
    dispose();
    onFailure?.();
  }

  function dispose(): void {
    if (signal.aborted) return;
    // Comes first, so that events caused by emptying the element below can't reach fail.
    ending.abort();
    clearTimeout(startTimer);
    clearTimeout(retryTimer);
    clearInterval(trimTimer);
    hls?.destroy();
    video.pause();
    video.removeAttribute('src');
    // Without a source, load makes the element let go of its media.
    video.load();
    // With keepalive the request can outlive the page.
    if (isStream) fetchImpl(url, { method: 'DELETE', keepalive: true }).catch(() => {});
  }

  video.loop = !isStream;
  video.addEventListener('canplay', play, { signal });
  video.addEventListener('error', fail, { signal });
  if (isStream) startStream().catch(fail);
  else video.src = url;
  return { dispose };
}

async function importHls() {
  const [player, worker] = await Promise.all([import('hls.js/light'), import('hls.js/dist/hls.worker.js?url')]);
  return { Player: player.default, workerPath: worker.default };
}

/** A page served over plain HTTP to another machine has no `randomUUID`. */
const leaseId = () => crypto.randomUUID?.() ?? crypto.getRandomValues(new Uint32Array(4)).join('-');
