/** The platforms' own player scripts: each is loaded once, when first needed. A failed load is tried again. */

import type { PageAddressName } from '../../../../contract/pageAddresses.ts';
import { outsideAddress } from '../../../app/clientEnvironment.ts';
import { element } from '../../../lib/element.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import type { EmbedProvider } from './embedSource.ts';

/**
 * Limits the load of a script unless its options say otherwise; Facebook sessions use the same
 * figure again for the wait after the parse, so with loadFacebookSdk the two waits can add up to
 * 30 seconds.
 */
export const MEDIA_PROVIDER_TIMEOUT_MS = 15_000;
const YOUTUBE_API_TIMEOUT_MS = 5_000;

const PRECONNECT_ORIGINS: Record<EmbedProvider, readonly PageAddressName[]> = {
  youtube: ['youTubeEmbeds', 'youTube', 'youTubeThumbnails'],
  facebook: ['facebook'],
  x: [],
};

export interface YouTubePlayer {
  mute(): void;
  playVideo(): void;
  pauseVideo(): void;
  destroy(): void;
  getCurrentTime?(): number;
  getPlayerState?(): number;
}

/**
 * Both event fields are optional, so a handler has to manage without a target or data.
 */
export type YouTubeEvents = Record<
  'onReady' | 'onStateChange' | 'onError' | 'onAutoplayBlocked',
  (event: { target?: YouTubePlayer; data?: number }) => void
>;

export interface YouTubeApi {
  Player: new (iframe: HTMLIFrameElement, options: { events: YouTubeEvents }) => YouTubePlayer;
}

export interface FacebookPlayer {
  mute(): void;
  play(): unknown;
  pause(): void;
}

export type FacebookListener = (message: { type: string; id?: string; instance: FacebookPlayer }) => void;

export interface FacebookSdk {
  XFBML: { parse(host: HTMLElement): void };
  Event: Record<'subscribe' | 'unsubscribe', (event: string, listener: FacebookListener) => void>;
}

export interface XWidgets {
  createTweet(id: string, host: HTMLElement, options: object): Promise<HTMLElement | undefined>;
}

/** What the scripts put on the window, and what they call there. */
interface PlayerGlobals {
  /**
   * Partial, because a script may create its global before the methods on it are there. Each
   * loader tests for the method it needs before it casts.
   */
  YT?: Partial<YouTubeApi>;
  FB?: Partial<FacebookSdk>;
  twttr?: { widgets?: Partial<XWidgets>; ready?(callback: () => void): void };
  onYouTubeIframeAPIReady?: () => void;
  fbAsyncInit?: () => void;
}

const pageGlobals = globalThis as PlayerGlobals;
/**
 * Loads under way, by script address. Callers that ask during a load share its promise, and the
 * entry goes once the load settles.
 */
const pending = new Map<string, Promise<unknown>>();

export function preconnectProvider(provider: EmbedProvider): void {
  for (const name of PRECONNECT_ORIGINS[provider]) {
    const { origin } = new URL(outsideAddress(name));
    // The marker on the link makes repeated calls harmless, also where two names share an origin.
    if (document.querySelector(`link[data-zlm-media-preconnect="${origin}"]`)) continue;
    document.head.append(
      element('link', {
        rel: 'preconnect',
        href: origin,
        crossorigin: 'anonymous',
        'data-zlm-media-preconnect': origin,
      }),
    );
  }
}

export function loadYouTubeIframeApi(src = `${outsideAddress('youTube')}/iframe_api`): Promise<YouTubeApi> {
  return loadPlayerScript({
    src,
    api: () => (pageGlobals.YT?.Player ? (pageGlobals.YT as YouTubeApi) : undefined),
    timeoutMs: YOUTUBE_API_TIMEOUT_MS,
    texts: { unusable: 'YouTube API unavailable', failed: 'YouTube API unavailable', late: 'YouTube API timed out' },
    listen(script, ready, loading) {
      // The API reports through one global function, so it has to be in place before the script
      // runs.
      loading.add(chainCallback('onYouTubeIframeAPIReady', ready));
      // If the load ended without a usable player, the element is taken out. Otherwise the next
      // attempt would find it in the page and wait for a callback that may already have been made.
      loading.add(() => pageGlobals.YT?.Player || script.remove());
    },
  });
}

/**
 * The fragment is read by the SDK itself: xfbml=0 turns off its automatic pass over the page, so
 * embeds are parsed when a session asks.
 */
export function loadFacebookSdk(src = `${outsideAddress('facebookSdk')}#xfbml=0&version=v24.0`): Promise<FacebookSdk> {
  return loadPlayerScript({
    src,
    attributes: { id: 'facebook-jssdk', defer: true, crossorigin: 'anonymous' },
    // Both parts are needed, as a session subscribes to the ready event and then parses.
    api: () =>
      pageGlobals.FB?.XFBML?.parse && pageGlobals.FB.Event?.subscribe ? (pageGlobals.FB as FacebookSdk) : undefined,
    texts: {
      unusable: 'Facebook player API did not initialize.',
      failed: 'Facebook player API could not load.',
      late: 'Facebook player API timed out.',
    },
    listen: (_, ready, loading) => loading.add(chainCallback('fbAsyncInit', ready)),
  });
}

export function loadXWidgets(src = outsideAddress('xWidgets')): Promise<XWidgets> {
  return loadPlayerScript({
    src,
    attributes: { charset: 'utf-8', 'data-zlm-x-widgets': 'true' },
    api: () => (pageGlobals.twttr?.widgets?.createTweet ? (pageGlobals.twttr.widgets as XWidgets) : undefined),
    texts: {
      unusable: 'X embed API did not initialize.',
      failed: 'X embed could not load.',
      late: 'X embed timed out.',
    },
    listen(script, ready, loading) {
      // Where the platform offers its own ready queue, that decides when the widgets are usable.
      // Without one, the check of the API follows at once and rejects if nothing is there.
      const whenReady = () => (pageGlobals.twttr?.ready ? pageGlobals.twttr.ready(ready) : ready());
      // A script that has already loaded fires no second load event, so waiting for one would end
      // in the timeout.
      if (pageGlobals.twttr?.ready || script.dataset.zlmXLoaded) return whenReady();
      // Registered on the script itself and not on the loading lifetime, so a load that finishes
      // after the timeout is still marked for the next attempt.
      script.addEventListener('load', () => script.setAttribute('data-zlm-x-loaded', 'true'), { once: true });
      loading.listen(script, 'load', whenReady);
    },
  });
}

interface PlayerScript<Api> {
  src: string;
  attributes?: { id?: string; [name: string]: string | boolean | undefined };
  /** The platform's object, once it can be used. */
  api(): Api | undefined;
  timeoutMs?: number;
  texts: { unusable: string; failed: string; late: string };
  /**
   * Arranges for ready to be called when the script reports in; whatever it hangs on the page is
   * handed to loading for removal afterwards.
   */
  listen(script: HTMLScriptElement, ready: () => void, loading: Lifetime): void;
}

/**
 * Answers from the page if the API is already there, then from a load under way, and only then
 * starts a new one. The first of ready, error or timeout settles the promise; later calls to
 * resolve or reject have no effect.
 */
function loadPlayerScript<Api>(options: PlayerScript<Api>): Promise<Api> {
  const { src, attributes = {}, api, timeoutMs = MEDIA_PROVIDER_TIMEOUT_MS, texts, listen } = options;
  if (api()) return Promise.resolve(api()!);
  if (pending.has(src)) return pending.get(src) as Promise<Api>;

  const loading = new Lifetime();
  const load = new Promise<Api>((resolve, reject) => {
    // An element already in the page is reused, by address or by id. Where the attributes hold no
    // id, the second test matches nothing, since the id of a script element is a string.
    const present = [...document.scripts].find((each) => each.src === src || each.id === attributes.id);
    const script = present ?? element('script', { src, async: true, ...attributes });
    loading.timeout(() => reject(new Error(texts.late)), timeoutMs);
    loading.listen(script, 'error', () => {
      script.remove(); // an element that has failed never loads again
      reject(new Error(texts.failed));
    });
    // A script can report in without having set up its API, so the API is tested again here.
    listen(script, () => (api() ? resolve(api()!) : reject(new Error(texts.unusable))), loading);
    // Appended last, with the listeners and global callbacks already in place.
    if (!present) document.head.append(script);
  }).finally(() => {
    // Runs after success and failure alike. It is asynchronous even if the promise settles at
    // once, so the entry set below is there to be deleted.
    pending.delete(src);
    loading.destroy();
  });
  pending.set(src, load);
  return load;
}

/** Returns a function that puts the former callback back. */
function chainCallback(name: 'onYouTubeIframeAPIReady' | 'fbAsyncInit', ready: () => void): () => void {
  // Another part of the page may have set this callback, so it is kept and called first.
  const former = pageGlobals[name];
  const own = () => {
    former?.();
    ready();
  };
  pageGlobals[name] = own;
  return () => {
    // If someone has chained a further callback on top, it is left alone, because restoring the
    // former one would cut theirs off. Ours then stays in the chain, where ready acts on a settled
    // promise.
    if (pageGlobals[name] === own) pageGlobals[name] = former;
  };
}
