/*
 * Checks which links are accepted as embeds, what the embed address carries, and how an excerpt
 * session ends. The first two call the functions directly. The last runs the session against a
 * fake player on fake timers, so waits of many seconds pass at once.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { buildEmbedUrl, resolveEmbedSource } from './embedSource.ts';
import type { YouTubeApi, YouTubeEvents } from './playerScripts.ts';
import { createYouTubeClipSession } from './youTubeClip.ts';

afterEach(() => vi.useRealTimers());

// The first seven links are accepted, the rest refused. Port 443 is the default for https and
// vanishes in parsing, while 8443 remains. The accepted video id has 11 characters and a refused
// one has 12.
test.each([
  [' https://m.youtube.com:443/watch?v=test-video1 ', 'youtube'],
  ['https://youtu.be/test-video1/', 'youtube'],
  ['https://www.youtube-nocookie.com/shorts/test-video1', 'youtube'],
  ['https://www.facebook.com/watch/?v=1', 'facebook'],
  ['https://web.facebook.com/test/videos/1/', 'facebook'],
  ['https://fb.watch/test', 'facebook'],
  ['https://mobile.twitter.com/test/status/1', 'x'],
  ['https://www.youtube.com/watch/?v=test-video1', undefined],
  ['https://www.youtube.com/watch?v=test-video12', undefined],
  ['https://www.youtube.com:8443/watch?v=test-video1', undefined],
  ['https://user@www.youtube.com/watch?v=test-video1', undefined],
  ['http://www.youtube.com/watch?v=test-video1', undefined],
  ['https://youtube.com.example.org/watch?v=test-video1', undefined],
  ['https://www.facebook.com/test/reel/1', undefined],
  ['https://x.com/sixteen_letters_/status/1', undefined],
  ['not a link', undefined],
])('%s is played by %s', (link, provider) => {
  expect(resolveEmbedSource(link)?.provider).toBe(provider);
});

test('the embed address carries only an excerpt that makes sense', () => {
  const query = (options: object) =>
    new URL(buildEmbedUrl(resolveEmbedSource('https://youtu.be/test-video1')!, options)!).search;
  // The start 14.7 is cut to 14, and the end at 14 is dropped because it does not lie after the
  // start.
  expect(query({ startAtSec: 14.7, endAtSec: 14 })).toBe('?playsinline=1&rel=0&start=14');
  // Autoplay brings mute with it, since browsers commonly refuse to start a video with sound.
  expect(query({ endAtSec: 7, autoplay: true })).toBe('?playsinline=1&rel=0&end=7&autoplay=1&mute=1');
});

type Script = (events: YouTubeEvents, player: { time: number }) => void;
const endAt =
  (time: number): Script =>
  (events, player) => {
    player.time = time;
    events.onStateChange({ data: 0 });
  };

// With an end at 7 seconds, an ended event at 6.95 passes the 0.1 second tolerance (6.9), while
// one at 3 does not.
test.each<[string, Script, string]>([
  ['plays to the end', (_, player) => Object.assign(player, { time: 7 }), 'completed'],
  ['ends a moment early', endAt(6.95), 'completed'],
  ['ends far too early', endAt(3), 'unavailable'],
  ['is blocked', (events) => events.onAutoplayBlocked({}), 'blocked'],
  ['fails', (events) => events.onError({}), 'unavailable'],
  ['never starts', () => {}, 'timeout'],
  ['stalls', (_, player) => Object.assign(player, { time: 2 }), 'timeout'],
])('an excerpt that %s is reported once', async (_, script, phase) => {
  vi.useFakeTimers();
  class Player {
    time = 0;
    constructor(_: unknown, { events }: { events: YouTubeEvents }) {
      setTimeout(() => events.onReady({}), 100);
      setTimeout(() => script(events, this), 1_000);
    }
    getCurrentTime = () => this.time;
    mute() {}
    playVideo() {}
  }
  const onStatus = vi.fn();
  const loadApi = async () => ({ Player }) as unknown as YouTubeApi;
  createYouTubeClipSession({ iframe: {} as HTMLIFrameElement, endAtSec: 7, loadApi, onStatus });
  // Long enough for the slowest case: the stalled clip counts as playing from about 1 second, and
  // its limit is 7 + 5 = 12 seconds more.
  await vi.advanceTimersByTimeAsync(14_000);
  // One call with one phase, and no timer left behind.
  expect([onStatus.mock.calls, vi.getTimerCount()]).toEqual([[[phase]], 0]);
});
