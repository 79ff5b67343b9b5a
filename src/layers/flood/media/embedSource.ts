/** Which witness links can be shown inside the page, and under which address. */

import type { FloodMedia } from '../../../../contract/floodEvent.ts';
import { outsideAddress } from '../../../app/clientEnvironment.ts';

export type EmbedProvider = 'youtube' | 'facebook' | 'x';

export interface EmbedSource {
  readonly provider: EmbedProvider;
  /** Facebook posts have none. */
  readonly id?: string;
  /** What OPEN ORIGINAL opens. */
  readonly url: string;
}

const MAX_LINK_LENGTH = 4_096;
const PRIVATE_HOST = /^(\d+\.){3}\d+$|:|\.(localhost|local|internal|test|invalid)\.?$/;
const YOUTUBE_HOST = /^((www\.|m\.)?youtube|(www\.)?youtube-nocookie)\.com$/;
const FACEBOOK_HOST = /^(www\.|m\.|web\.)?facebook\.com$/;
const FACEBOOK_SHORT_HOST = /^(www\.)?fb\.watch$/;
const FACEBOOK_VIDEO_PATH = /(^\/reel|\/videos|^\/share\/[vr])\/[\w.-]+\/?$/;
const X_HOST = /^(www\.|mobile\.)?(x|twitter)\.com$/;

/** Only public HTTPS addresses pass. */
function parseSafeHttpsUrl(link: string | undefined): URL | null {
  if (!link || link.length > MAX_LINK_LENGTH || !URL.canParse(link.trim())) return null;
  const url = new URL(link.trim());
  const isPlain = url.protocol === 'https:' && !url.username && !url.password && !url.port;
  return isPlain && url.hostname.includes('.') && !PRIVATE_HOST.test(url.hostname) ? url : null;
}

export function resolveEmbedSource(link: string | undefined): EmbedSource | null {
  const url = parseSafeHttpsUrl(link);
  if (!url) return null;
  const videoId = youTubeId(url);
  if (videoId && /^[\w-]{11}$/.test(videoId)) {
    return { provider: 'youtube', id: videoId, url: `${outsideAddress('youTube')}/watch?v=${videoId}` };
  }
  if (isFacebookVideo(url)) return { provider: 'facebook', url: url.href };
  const statusId = X_HOST.test(url.hostname) && /^\/\w{1,15}\/status\/(\d+)\/?$/.exec(url.pathname)?.[1];
  return statusId ? { provider: 'x', id: statusId, url: url.href } : null;
}

export function usesEmbeddedMedia({ media }: { media: FloodMedia }): boolean {
  const source = resolveEmbedSource(media.sourceUrl);
  return source !== null && !(source.provider === 'x' && media.videoPath);
}

/** A YouTube excerpt with an end: a scene waits for its player instead of a fixed time. */
export function hasEmbedWindow({ sourceUrl, embedStartAtSec = 0, embedEndAtSec = 0 }: FloodMedia): boolean {
  return embedEndAtSec > embedStartAtSec && resolveEmbedSource(sourceUrl)?.provider === 'youtube';
}

export interface EmbedOptions {
  autoplay?: boolean;
  startAtSec?: number;
  endAtSec?: number;
}

export function buildEmbedUrl(
  { provider, id }: EmbedSource,
  { autoplay, startAtSec = 0, endAtSec = 0 }: EmbedOptions = {},
): string | null {
  if (provider !== 'youtube') return null;
  const start = Math.max(0, Math.floor(startAtSec));
  const query = new URLSearchParams({
    playsinline: '1',
    rel: '0',
    ...(start > 0 && { start: String(start) }),
    ...(endAtSec > start && { end: String(Math.floor(endAtSec)) }),
    ...(autoplay && { autoplay: '1', mute: '1' }),
  });
  return `${outsideAddress('youTubeEmbeds')}/embed/${id}?${query}`;
}

export function providerLabel(provider: EmbedProvider): string {
  return provider.toUpperCase();
}

export function isPortraitMedia({ orientation, width, height }: FloodMedia, minRatio = 1): boolean {
  return orientation?.toLowerCase() === 'portrait' || Boolean(width && height && height > minRatio * width);
}

function youTubeId({ hostname, pathname, searchParams }: URL): string | null | undefined {
  if (hostname === 'youtu.be') return /^\/([^/]+)\/?$/.exec(pathname)?.[1];
  if (!YOUTUBE_HOST.test(hostname)) return null;
  return pathname === '/watch' ? searchParams.get('v') : /^\/(?:embed|shorts)\/([^/]+)\/?$/.exec(pathname)?.[1];
}

function isFacebookVideo({ hostname, pathname, searchParams }: URL): boolean {
  if (FACEBOOK_SHORT_HOST.test(hostname)) return /^\/[\w.-]+\/?$/.test(pathname);
  if (!FACEBOOK_HOST.test(hostname)) return false;
  return pathname === '/watch/' ? Boolean(searchParams.get('v')) : FACEBOOK_VIDEO_PATH.test(pathname);
}
