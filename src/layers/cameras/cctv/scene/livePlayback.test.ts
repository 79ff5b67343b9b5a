/*
 * Checks when a stream playback gives up, retries and releases its lease, using fake timers, a
 * bare event target as the video and a stub player. The start helper wires these together; its
 * play function moves the video's clock in step with the timers, and hiccup sends a fatal network
 * error to the listener that the playback registered.
 */
import type Hls from 'hls.js';
import { afterEach, expect, test, vi } from 'vitest';
import { createLivePlayback } from './livePlayback.ts';

afterEach(() => vi.useRealTimers());

async function start() {
  // Has to come before the playback is created, which sets its start timer at once.
  vi.useFakeTimers();
  const nothing = () => {};
  const video = Object.assign(new EventTarget(), {
    ...{ pause: nothing, load: nothing, removeAttribute: nothing, play: async () => {} },
    ...{ currentTime: 0, buffered: { length: 0 } },
  });
  let report: (event: string, error: object) => void = nothing;
  const loadSource = vi.fn();
  class Player {
    static isSupported = () => true;
    static Events = {};
    static ErrorTypes = { MEDIA_ERROR: 'media' };
    on = (_: string, listener: typeof report) => {
      report = listener;
    };
    attachMedia = nothing;
    destroy = nothing;
    loadSource = loadSource;
  }
  const onFailure = vi.fn();
  const fetchImpl = vi.fn<typeof fetch>(async () => new Response());
  const playback = createLivePlayback(video as unknown as HTMLVideoElement, '/media/a?ts=1', 'hls', {
    loadHls: async () => ({ Player: Player as unknown as typeof Hls }),
    ...{ onFailure, fetchImpl },
  });
  // Lets the loading promise settle, so that the player exists and has its listener.
  await vi.advanceTimersByTimeAsync(0);
  async function play(seconds: number) {
    // Stops the start timer, which would otherwise end the 61 s runs.
    video.dispatchEvent(new Event('canplay'));
    for (let second = 0; second < seconds; second++) {
      // The clock moves before each tick, so that the playback counts the second as clean.
      video.currentTime++;
      await vi.advanceTimersByTimeAsync(1000);
    }
  }
  return {
    playback,
    play,
    hiccup: () => report('', { fatal: true, type: 'network' }),
    loadSource,
    onFailure,
    fetchImpl,
  };
}

test('gives up after 30 s without a picture, and releases its lease once', async () => {
  const { playback, onFailure, fetchImpl, loadSource } = await start();
  await vi.advanceTimersByTimeAsync(30_000);
  playback.dispose();
  expect(onFailure).toHaveBeenCalledOnce();
  expect(loadSource.mock.calls[0]![0]).toMatch(/^\/media\/a\?ts=1&lease=[\w-]{36}$/);
  expect(fetchImpl.mock.calls).toEqual([[loadSource.mock.calls[0]![0], { method: 'DELETE', keepalive: true }]]);
});

// At 5 s apart the errors add up, and the third ends playback. At 61 s the count is cleared before
// each new error. Both load three times: once at the start and once after each of the first two
// errors, as the last retry is cancelled or not yet due.
test.each([
  { secondsBetween: 5, failures: 1 },
  { secondsBetween: 61, failures: 0 },
])('three fatal errors $secondsBetween s apart: $failures failure', async ({ secondsBetween, failures }) => {
  const { play, hiccup, onFailure, loadSource } = await start();
  for (let count = 0; count < 3; count++) {
    await play(secondsBetween);
    hiccup();
  }
  expect(loadSource).toHaveBeenCalledTimes(3);
  expect(onFailure).toHaveBeenCalledTimes(failures);
});
