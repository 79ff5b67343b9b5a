import { Cartesian3, Event as EngineEvent } from '@cesium/engine';
import { afterEach, expect, test, vi } from 'vitest';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { testPack } from '../testing/testFlood.ts';
import { createEmbeddedMedia, type EmbeddedMediaOptions } from './embeddedMedia.ts';
import { loadFacebookSdk, loadXWidgets, loadYouTubeIframeApi } from './playerScripts.ts';

// No test may reach a real platform.
vi.mock('../../../app/clientEnvironment.ts', () => ({
  clientEnvironment: () => ({}),
  outsideAddress: () => 'http://127.0.0.1:9',
}));

const anchor = new Cartesian3(1, 0, 0);
const post = (sourceUrl: string, embedEndAtSec?: number) => testPack({ sourceUrl, embedEndAtSec }).evidenceSpine[0]!;
const script = (code: string) => URL.createObjectURL(new Blob([code], { type: 'text/javascript' }));
const cards = () => [...document.querySelectorAll<HTMLElement>('.bhote-embedded-callout')];
const status = () => expect.poll(() => cards().at(-1)?.querySelector('[role=status]')?.textContent);

function open(options: Partial<EmbeddedMediaOptions> = {}) {
  document.body.innerHTML = '<div style="position: fixed; inset: 0 auto auto 0; width: 800px; height: 600px"></div>';
  const container = document.body.firstElementChild;
  const scene = {
    canvas: container,
    postRender: new EngineEvent(),
    postProcessStages: [],
    camera: { positionWC: Cartesian3.ZERO, directionWC: new Cartesian3(1, 0, 0) },
    cartesianToCanvasCoordinates: () => ({ x: 700, y: 100 }),
  };
  return { scene, media: createEmbeddedMedia({ viewer: { scene, container } as unknown as GlobeViewer, ...options }) };
}

afterEach(() => {
  for (const name of ['YT', 'FB', 'twttr']) Reflect.deleteProperty(window, name);
});

test('a blocked YouTube excerpt says so beside its place, and leaves no frame behind', async () => {
  const api =
    script(`window.YT = { Player: class { constructor(_, { events }) { setTimeout(events.onAutoplayBlocked); } } };
    setTimeout(() => onYouTubeIframeAPIReady(), 50);`);
  const { media, scene } = open({ youtubeLoader: () => loadYouTubeIframeApi(api) });
  media.show({ observation: post('https://youtu.be/test-video1', 7), anchor, autoplay: true });
  await status().toBe('YOUTUBE BLOCKED · OPEN ORIGINAL');
  expect(cards()[0]!.getBoundingClientRect()).toMatchObject({ right: 700 - 42, top: 100 + 42, width: 214 });

  scene.camera.directionWC.x = -1;
  scene.postRender.raiseEvent();
  expect(cards()[0]!.hidden).toBe(true);
  expect([media.play(), media.pause(), document.querySelector('iframe')]).toEqual([false, true, null]);
});

test('a warmed Facebook video is parsed once, and tells when it may not play', async () => {
  const sdk =
    script(`let listener; window.FB = { parsed: 0, Event: { subscribe: (_, given) => { listener = given; }, unsubscribe() {} },
    XFBML: { parse() { FB.parsed++; listener({ type: 'video', instance: { mute() {}, pause() {}, play: () => Promise.reject() } }); } } };
    fbAsyncInit();`);
  const { media } = open({ facebookLoader: () => loadFacebookSdk(sdk) });
  const observation = post('https://fb.watch/test');
  media.warm(observation);
  media.show({ observation, anchor });
  await status().toBe('FACEBOOK · PROVIDER CONTROLS');
  media.show({ observation, anchor, autoplay: true });
  await status().toBe('AUTOPLAY BLOCKED · USE PROVIDER CONTROLS');
  expect([Reflect.get(window, 'FB').parsed, cards().length]).toEqual([1, 1]);
  media.destroy();
  expect(document.querySelector('#bhote-koshi-embedded-media-root')).toBeNull();
});

test('a failed X script is tried again, and a late one does not fill a card that has gone', async () => {
  const good = script(
    `window.twttr = { made: [], widgets: { createTweet: async (id, host) => twttr.made.push(id) && host } };`,
  );
  const addresses = ['blob:missing', good, good];
  const { media } = open({ xLoader: () => loadXWidgets(addresses.shift()) });
  media.show({ observation: post('https://x.com/test/status/1'), anchor });
  await status().toBe('X embed could not load. OPEN ORIGINAL.');
  media.show({ observation: post('https://x.com/test/status/2'), anchor });
  media.show({ observation: post('https://x.com/test/status/3'), anchor });
  await status().toBe('X POST · PROVIDER CONTROLS');
  expect([Reflect.get(window, 'twttr').made, document.querySelectorAll('[data-zlm-x-widgets]').length]).toEqual([
    ['3'],
    1,
  ]);
  await expect.poll(() => cards().length).toBe(1);
});

test('a browser that is named in the settings gets no players', () => {
  const { media } = open({ userAgent: 'Mozilla/5.0 pinokio/3.1' });
  expect([media.show({ observation: post('https://fb.watch/test'), anchor }), cards()]).toEqual([false, []]);
});
