import type { Cartesian3 } from '@cesium/engine';
import type { FloodObservation } from '../../../../contract/floodEvent.ts';
import { messageOf } from '../../../../contract/messageOf.ts';
import { clientEnvironment } from '../../../app/clientEnvironment.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { listenToScene } from '../../../engine/sceneEvents.ts';
import { element } from '../../../lib/element.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import { prefersReducedMotion } from '../../../lib/reducedMotion.ts';
import { Callout } from './callout.ts';
import { buildEmbedUrl, type EmbedSource, resolveEmbedSource } from './embedSource.ts';
import { FacebookSession } from './facebookSession.ts';
import { loadFacebookSdk, loadXWidgets, loadYouTubeIframeApi, preconnectProvider } from './playerScripts.ts';
import { type ClipState, createYouTubeClipSession, isClipLive } from './youTubeClip.ts';
import './embeddedMedia.css';

const CALLOUT_EXIT_MS = 620;
const WARMUP_CLASS = 'bhote-embedded-media-warmup';
const FRAME_ATTRIBUTES = { loading: 'eager', referrerpolicy: 'strict-origin-when-cross-origin' };

/** Shows one witness post at a time in its platform's own player, and preloads the next. No call throws. */
export interface EmbeddedMedia {
  readonly supportsPlayback: boolean;
  /** Without an observation it drops what was preloaded. */
  warm(observation?: FloodObservation): boolean;
  show(request: { observation: FloodObservation; anchor: Cartesian3; autoplay?: boolean }): boolean;
  /** Only a YouTube excerpt that plays by itself has one. */
  getPlaybackState(): ClipState | null;
  play(): boolean;
  /** Only Facebook's player can be paused from outside; any other card goes at once. */
  pause(): boolean;
  hide(options?: { immediate?: boolean; preserveWarm?: boolean }): void;
  destroy(): void;
}

export interface EmbeddedMediaOptions {
  viewer: GlobeViewer;
  userAgent?: string;
  youtubeLoader?: typeof loadYouTubeIframeApi;
  facebookLoader?: typeof loadFacebookSdk;
  xLoader?: typeof loadXWidgets;
}

interface Post {
  readonly source: EmbedSource;
  readonly key: string;
  readonly startAtSec: number;
  readonly endAtSec?: number;
}

interface Shown {
  readonly key: string;
  readonly callout: Callout;
  anchor: Cartesian3;
  clip?: ReturnType<typeof createYouTubeClipSession>;
  facebook?: FacebookSession;
}

const NO_EMBEDDED_MEDIA: EmbeddedMedia = Object.freeze({
  supportsPlayback: false,
  warm: () => false,
  show: () => false,
  getPlaybackState: () => null,
  play: () => false,
  pause: () => false,
  hide() {},
  destroy() {},
});

export function createEmbeddedMedia({
  viewer: { scene, container },
  userAgent = navigator.userAgent,
  youtubeLoader = loadYouTubeIframeApi,
  facebookLoader = loadFacebookSdk,
  xLoader = loadXWidgets,
}: EmbeddedMediaOptions): EmbeddedMedia {
  if (refusesPlayers(userAgent)) return NO_EMBEDDED_MEDIA;
  const lifetime = new Lifetime();
  const root = element('div', { id: 'bhote-koshi-embedded-media-root', 'aria-live': 'polite' });
  let shown: Shown | null = null;
  let warmed: { key: string; node: HTMLElement; facebook?: FacebookSession } | null = null;

  const place = () => shown?.callout.place(scene, shown.anchor, root.getBoundingClientRect());
  container.append(root);
  lifetime.add(() => root.remove());
  lifetime.add(listenToScene(scene.postRender, 'witness media', place));

  function tell(callout: Callout, text: string): void {
    callout.setStatus(text);
    place();
  }

  function fail(callout: Callout, text: string): void {
    callout.setStatus(`${text} OPEN ORIGINAL.`, { unavailable: true });
    place();
  }

  function dropWarm(): void {
    warmed?.facebook?.dispose();
    warmed?.node.remove();
    warmed = null;
  }

  function hide({ immediate = false, preserveWarm = false } = {}) {
    if (!preserveWarm) dropWarm();
    if (!shown) return;
    const { callout, clip, facebook } = shown;
    shown = null;
    callout.current.destroy();
    clip?.destroy();
    facebook?.setPlaying(false);
    const remove = lifetime.add(() => {
      facebook?.dispose();
      callout.card.remove();
    });
    if (immediate || callout.card.hidden || prefersReducedMotion()) return remove();
    callout.card.classList.remove('is-entering');
    callout.card.classList.add('is-leaving');
    lifetime.timeout(remove, CALLOUT_EXIT_MS);
  }

  function showYouTube(card: Shown, { source, key, startAtSec, endAtSec = 0 }: Post, autoplay: boolean): void {
    const { callout } = card;
    const isClip = autoplay && endAtSec > startAtSec;
    const url = new URL(buildEmbedUrl(source, { autoplay, startAtSec, endAtSec })!);
    if (isClip) url.searchParams.set('enablejsapi', '1');
    if (isClip && location.origin !== 'null') url.searchParams.set('origin', location.origin);
    const iframe = element('iframe', {
      src: url.href,
      title: `YOUTUBE media: ${callout.title}`,
      allow: 'autoplay; encrypted-media; picture-in-picture; fullscreen',
      ...FRAME_ATTRIBUTES,
    });
    callout.current.listen(iframe, 'load', () => {
      if (warmed?.key === key) dropWarm();
      if (!card.clip || isClipLive(card.clip.getState().phase)) tell(callout, 'YOUTUBE · PROVIDER CONTROLS');
    });
    callout.player.append(iframe);
    if (!isClip) return;
    card.clip = createYouTubeClipSession({
      iframe,
      startAtSec,
      endAtSec,
      loadApi: youtubeLoader,
      onStatus: (phase) => phase === 'completed' || tell(callout, `YOUTUBE ${phase.toUpperCase()} · OPEN ORIGINAL`),
    });
  }

  function showFacebook(card: Shown, { source }: Post, autoplay: boolean): void {
    const { callout } = card;
    const session = warmed?.facebook ?? new FacebookSession(source, facebookLoader);
    warmed = null;
    card.facebook = session;
    session.host.className = 'bhote-facebook-player-host';
    session.host.ariaHidden = null;
    adopt(callout.player, session.host);
    session.watch({
      onReady: () => tell(callout, 'FACEBOOK · PROVIDER CONTROLS'),
      onError: (text) => fail(callout, text || 'Facebook embed unavailable'),
      onPlaybackBlocked: () => tell(callout, 'AUTOPLAY BLOCKED · USE PROVIDER CONTROLS'),
    });
    session.setPlaying(autoplay);
  }

  async function showX({ callout }: Shown, { source }: Post): Promise<void> {
    callout.setStatus('LOADING X POST…');
    try {
      const widgets = await xLoader();
      if (callout.current.destroyed) return;
      const options = { align: 'center', conversation: 'none', dnt: true, theme: 'dark', width: 390 };
      if (await widgets.createTweet(source.id!, callout.player, options)) tell(callout, 'X POST · PROVIDER CONTROLS');
      else fail(callout, 'The X post is unavailable or cannot be embedded.');
    } catch (error) {
      fail(callout, messageOf(error) || 'X embed unavailable');
    }
  }

  return {
    supportsPlayback: true,

    warm(observation) {
      const post = observation && postOf(observation);
      if (post && post.key === warmed?.key) return true;
      dropWarm();
      if (!post || post.source.provider === 'x') return false;
      preconnectProvider(post.source.provider);
      const facebook =
        post.source.provider === 'facebook' ? new FacebookSession(post.source, facebookLoader) : undefined;
      const node =
        facebook?.host ??
        element('iframe', {
          src: buildEmbedUrl(post.source, post),
          title: 'Preloading YOUTUBE media',
          tabindex: '-1',
          ...FRAME_ATTRIBUTES,
        });
      root.append(Object.assign(node, { className: WARMUP_CLASS, ariaHidden: 'true' }));
      warmed = { key: post.key, node, facebook };
      return true;
    },

    show({ observation, anchor, autoplay = false }) {
      const post = postOf(observation);
      if (!post) {
        hide();
        return false;
      }
      const { provider } = post.source;
      const key = provider === 'facebook' ? post.key : `${post.key}:${Number(autoplay)}`;
      if (shown?.key === key) {
        shown.anchor = anchor;
        shown.facebook?.setPlaying(autoplay);
      } else {
        preconnectProvider(provider);
        hide({ preserveWarm: warmed?.key === post.key });
        shown = { key, anchor, callout: new Callout(post.source, observation) };
        root.append(shown.callout.card);
        void { youtube: showYouTube, facebook: showFacebook, x: showX }[provider](shown, post, autoplay);
      }
      place();
      return true;
    },

    getPlaybackState: () => shown?.clip?.getState() ?? null,
    play: () => shown?.facebook?.setPlaying(true) ?? false,
    pause() {
      dropWarm();
      if (!shown || shown.facebook) return shown?.facebook?.setPlaying(false) ?? false;
      hide({ immediate: true });
      return true;
    },
    hide,
    destroy() {
      hide({ immediate: true });
      lifetime.destroy();
    },
  };
}

/** Some shells that wrap a browser cannot run the platforms' players. */
function refusesPlayers(userAgent: string): boolean {
  const word = (clientEnvironment().noPlayersUserAgent ?? 'Pinokio').toLowerCase();
  return userAgent.split(/\s/).some((token) => word && token.toLowerCase().startsWith(`${word}/`));
}

function postOf({ media }: FloodObservation): Post | null {
  const source = resolveEmbedSource(media.sourceUrl);
  if (!source) return null;
  const startAtSec = source.provider === 'youtube' ? Math.max(0, media.embedStartAtSec ?? media.clipInSec ?? 0) : 0;
  const endAtSec = media.embedEndAtSec;
  return {
    source,
    startAtSec,
    endAtSec,
    key: [source.provider, source.id ?? source.url, startAtSec, endAtSec].join(':'),
  };
}

/** `append` reloads the frames inside a node that is already in the page; `moveBefore` does not. */
function adopt(parent: HTMLElement & { moveBefore?(node: Node, child: null): void }, node: HTMLElement): void {
  if (node.isConnected && parent.moveBefore) parent.moveBefore(node, null);
  else parent.append(node);
}
