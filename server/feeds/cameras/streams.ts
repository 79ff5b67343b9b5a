import { createHash } from 'node:crypto';
import { HttpError } from '../../http/httpError.ts';
import { busyPause } from '../../upstream/refusals.ts';
import { MINUTE_MS, SECOND_MS } from '../../upstream/upstream.ts';
import { UpstreamError } from '../../upstream/upstreamError.ts';
import type { FeedServices } from '../feed.ts';
import { locate } from './addresses.ts';
import type { OperatedCamera } from './catalog.ts';

export const SEGMENT_TIME_LIMIT_MS = 20 * SECOND_MS;
const MAX_PLAYLIST_BYTES = 256 * 1024;
const MAX_SEGMENT_BYTES = 16 * 1024 * 1024;
const LEASE_IDLE_MS = MINUTE_MS;
const MAX_LEASES = 32;
const MAX_PARTS_PER_LEASE = 1024;

/** Something that a camera's playlist named. */
interface Part {
  readonly kind: 'playlist' | 'segment' | 'key';
  readonly url: string;
}

/** One viewer's playback: the addresses that it may ask for, by token. */
interface Lease {
  readonly parts: Map<string, Part>;
  usedAt: number;
}

/** Hands on live streams. A caller never names an address: only tokens of what the camera's own playlists named. */
export function createStreams({ settings, upstream, now }: Pick<FeedServices, 'settings' | 'upstream' | 'now'>) {
  /** The one used longest ago first. */
  const leases = new Map<string, Lease>();

  function useLease(key: string, mayOpen: boolean): Lease | undefined {
    for (const [other, { usedAt }] of leases) if (now() - usedAt > LEASE_IDLE_MS) leases.delete(other);
    const lease = leases.get(key) ?? (mayOpen ? { parts: new Map(), usedAt: 0 } : undefined);
    if (!lease) return undefined;
    lease.usedAt = now();
    leases.delete(key);
    leases.set(key, lease);
    if (leases.size > MAX_LEASES) leases.delete(leases.keys().next().value!);
    return lease;
  }

  async function servePlaylist(camera: OperatedCamera, leaseId: string, lease: Lease, url: string) {
    const { value } = await upstream.get({
      url,
      freshMs: 0,
      failureMs: SECOND_MS,
      maxBytes: MAX_PLAYLIST_BYTES,
      pauseAfter: busyPause,
      read: (answer) => answer.text(),
    });
    const playlist = rewritePlaylist(value, (name, kind) => {
      const named = URL.canParse(name, url) ? new URL(name, url).href : '';
      const target = locate(named, camera.operator.mediaHosts, settings.addresses);
      if (!target) throw new UpstreamError('unreadable', "The stream names an address that is not its operator's.");
      // The same address keeps its token: players compare a renewed playlist with the last.
      const token = createHash('sha256').update(target).digest('base64url').slice(0, 22);
      lease.parts.delete(token);
      lease.parts.set(token, { kind, url: target });
      return `${camera.source.url}?lease=${leaseId}&token=${token}`;
    });
    for (const [token, { kind }] of lease.parts) {
      if (lease.parts.size <= MAX_PARTS_PER_LEASE) break;
      if (kind !== 'playlist' || lease.parts.size > 2 * MAX_PARTS_PER_LEASE) lease.parts.delete(token);
    }
    return new Response(playlist, { headers: { 'content-type': 'application/vnd.apple.mpegurl' } });
  }

  async function servePart({ kind, url }: Part, range: string | null): Promise<Response> {
    const { bytes, status, headers } = await upstream.fetch({
      url,
      headers: range && /^bytes=\d+-\d*$/.test(range) ? { range } : {},
      timeLimitMs: SEGMENT_TIME_LIMIT_MS,
      maxBytes: kind === 'key' ? 16 : MAX_SEGMENT_BYTES,
      pauseAfter: busyPause,
    });
    const type = segmentType(bytes) ?? (isEncrypted(bytes) ? 'application/octet-stream' : undefined);
    if (!type) throw new UpstreamError('unreadable', 'The stream sent no video.');
    const part = headers.get('content-range');
    return new Response(bytes, { status, headers: { 'content-type': type, ...(part && { 'content-range': part }) } });
  }

  return {
    async serve(camera: OperatedCamera, request: Request): Promise<Response> {
      const { leaseId, token } = readQuery(request);
      const lease = useLease(`${camera.source.id} ${leaseId}`, token === null);
      const part = token === null ? { kind: 'playlist' as const, url: camera.videoUrl! } : lease?.parts.get(token);
      if (!lease || !part) throw new HttpError(404, 'This stream has no such part.');
      if (part.kind === 'playlist') return servePlaylist(camera, leaseId, lease, part.url);
      return servePart(part, request.headers.get('range'));
    },
    release(cameraId: string, request: Request): void {
      leases.delete(`${cameraId} ${readQuery(request).leaseId}`);
    },
  };
}

function readQuery(request: Request): { leaseId: string; token: string | null } {
  const query = new URL(request.url).searchParams;
  const leaseId = query.get('lease') ?? 'shared';
  if (!/^[\w-]{1,64}$/.test(leaseId)) throw new HttpError(400, '"lease" must be a UUID.');
  return { leaseId, token: query.get('token') };
}

/** What a player needs. Other tags can carry addresses in ways of their own, and are left out. */
const KEPT_TAG =
  /^#EXT(M3U|INF|-X-(VERSION|TARGETDURATION|MEDIA-SEQUENCE|DISCONTINUITY(-SEQUENCE)?|ENDLIST|PLAYLIST-TYPE|PROGRAM-DATE-TIME|INDEPENDENT-SEGMENTS|BYTERANGE|GAP|STREAM-INF|MEDIA|KEY|MAP))(:|$)/;

/** The playlist with every address replaced. */
function rewritePlaylist(playlist: string, replace: (name: string, kind: Part['kind']) => string): string {
  const lines = playlist.split(/[\r\n]+/).map((line) => line.trim());
  if (lines[0] !== '#EXTM3U') throw new UpstreamError('unreadable', 'The stream sent no playlist.');
  const listsVariants = lines.some((line) => line.startsWith('#EXT-X-STREAM-INF'));
  const rewritten = lines.flatMap((line) => {
    if (!line.startsWith('#')) return line ? replace(line, listsVariants ? 'playlist' : 'segment') : [];
    if (!KEPT_TAG.test(line)) return [];
    if (line.startsWith('#EXTINF')) return `${line.split(',')[0]},`;
    const kind = line.startsWith('#EXT-X-KEY') ? 'key' : line.startsWith('#EXT-X-MAP') ? 'segment' : 'playlist';
    return line.replace(
      /URI\s*=\s*(?:"([^"]*)"|([^,]*))/g,
      (_, quoted, bare) => `URI="${replace(quoted ?? bare, kind)}"`,
    );
  });
  return `${rewritten.join('\n')}\n`;
}

function segmentType(bytes: Uint8Array): string | undefined {
  if (bytes[0] === 0x47 && bytes.length >= 188 && (bytes[188] ?? 0x47) === 0x47) return 'video/mp2t';
  const start = Buffer.from(bytes.subarray(0, 8)).toString('latin1');
  if (/^(ftyp|styp|moof|moov|sidx|emsg|prft)$/.test(start.slice(4))) return 'video/mp4';
  return start.startsWith('ID3') ? 'audio/aac' : undefined;
}

/** Keys and encrypted segments have no known first bytes: they come in blocks of 16, and are no text. */
function isEncrypted(bytes: Uint8Array): boolean {
  return bytes.length % 16 === 0 && bytes.subarray(0, 16).some((byte) => byte < 9 || byte > 126);
}
