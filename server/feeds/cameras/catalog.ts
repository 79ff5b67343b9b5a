import { createHash } from 'node:crypto';
import type { CameraCatalog, CameraSource, TrimmedPack } from '../../../contract/cameras.ts';
import { HttpError } from '../../http/httpError.ts';
import { HOUR_MS, MINUTE_MS, SECOND_MS, STALE_MS, type UpstreamAnswer } from '../../upstream/upstream.ts';
import type { FeedServices } from '../feed.ts';
import { locate } from './addresses.ts';
import { OPERATORS, type Operator } from './operators.ts';
import { type ListedCamera, numberOf, text } from './readers.ts';

/** A camera with the addresses that only the server may know. */
interface Camera {
  readonly source: CameraSource;
  readonly stillUrl?: string;
  /** Of the kind that `source.feedType` says. */
  readonly videoUrl?: string;
}

export interface OperatedCamera extends Camera {
  readonly operator: Operator;
}

/** The largest operator has about 4,000. */
const MAX_CAMERAS_PER_PACK = 6000;
const LIST_TIME_LIMIT_MS = 45 * SECOND_MS;
/** A list that takes longer is missing from this answer, and there for the next. */
const CATALOG_PATIENCE_MS = 8.5 * SECOND_MS;
/** A picture doesn't wait long for its list to be renewed: the old list will do. */
const LOOKUP_PATIENCE_MS = 2 * SECOND_MS;

/** How long a list that came short is not believed. */
const SHORT_LIST_MS = 12 * HOUR_MS;

type Services = Pick<FeedServices, 'settings' | 'upstream'>;

const LISTS = OPERATORS.flatMap((operator) =>
  (operator.districts ?? ['']).map((district) => ({
    operator,
    district,
    prefix: `${operator.pack}-${district && `${district.toLowerCase()}-`}`,
  })),
);
type List = (typeof LISTS)[number];

/** The cameras of all operators. One that fails costs only its own. */
export async function loadCatalog(services: Services): Promise<CameraCatalog> {
  const { addresses, option } = services.settings;
  const lists = LISTS.filter(
    ({ operator: { listHost, key } }) => addresses[listHost] && (!key?.isNeeded || option(key.setting)),
  );
  const answers = await Promise.allSettled(lists.map((list) => loadList(services, list, CATALOG_PATIENCE_MS)));
  if (lists.length > 0 && answers.every(({ status }) => status === 'rejected')) {
    throw new HttpError(502, 'No camera operator answers.');
  }
  const missing = new Set<string>();
  const byPack = new Map<string, CameraSource[]>();
  for (const [index, answer] of answers.entries()) {
    const { pack, provider } = lists[index]!.operator;
    if (answer.status === 'rejected') missing.add(provider);
    else byPack.set(pack, [...(byPack.get(pack) ?? []), ...answer.value.map(({ source }) => source)]);
  }
  const trimmedPacks = [...byPack].flatMap(([pack, { length }]): TrimmedPack[] =>
    length > MAX_CAMERAS_PER_PACK ? [{ pack, served: MAX_CAMERAS_PER_PACK, available: length }] : [],
  );
  const sources = [...byPack.values()].flatMap((cameras) => cameras.slice(0, MAX_CAMERAS_PER_PACK));
  return { sources, trimmedPacks, missingProviders: [...missing] };
}

export async function findCamera(services: Services, id: string): Promise<OperatedCamera> {
  const list = LISTS.find(({ prefix }) => id.startsWith(prefix));
  const cameras = list ? await loadList(services, list, LOOKUP_PATIENCE_MS) : [];
  const camera = cameras.find(({ source }) => source.id === id);
  if (!list || !camera) throw new HttpError(404, 'There is no such camera.');
  return { ...camera, operator: list.operator };
}

async function loadList(services: Services, list: List, patienceMs: number): Promise<readonly Camera[]> {
  const { settings, upstream } = services;
  const { operator, district, prefix } = list;
  const { headers, listFreshMs = HOUR_MS } = operator;
  const keeping = { freshMs: listFreshMs, staleMs: STALE_MS.steady, timeLimitMs: LIST_TIME_LIMIT_MS, patienceMs };
  const key = operator.key && settings.option(operator.key.setting);
  const paths = operator.listPaths(district);
  const urls = paths.map((path) => {
    const url = settings.addresses[operator.listHost] + path;
    return key ? `${url}${url.includes('?') ? '&' : '?'}${operator.key!.name}=${encodeURIComponent(key)}` : url;
  });
  const call = { ...keeping, key: `cameras ${prefix} ${settings.addresses[operator.listHost]}`, failureMs: MINUTE_MS };
  function read(answers: readonly UpstreamAnswer[]): Camera[] {
    const documents = answers.map((answer) => answer.text());
    const cameras = toCameras(operator.read(documents, district), list, settings.addresses);
    if (operator.comesShort) refuseShortList(call.key, cameras.length, answers[0]!.receivedAt);
    return cameras;
  }
  const { value } =
    urls.length === 1
      ? await upstream.get({ ...call, url: urls[0]!, headers, disk: true, read: (answer) => read([answer]) })
      : await upstream.share({
          ...call,
          async make(signal) {
            const request = { headers, signal, timeLimitMs: LIST_TIME_LIMIT_MS };
            return read(await Promise.all(urls.map((url) => upstream.fetch({ ...request, url }))));
          },
        });
  return value;
}

interface WholeList {
  readonly length: number;
  /** When the first of the short lists after it was received. */
  shortSinceMs?: number;
}

const wholeLists = new Map<string, WholeList>();

/** As after a failure, the last whole list then stays in use, and the operator is soon asked again. */
function refuseShortList(key: string, length: number, receivedAt: number): void {
  const whole = wholeLists.get(key);
  if (whole && length < whole.length / 2) {
    whole.shortSinceMs ??= receivedAt;
    if (receivedAt - whole.shortSinceMs < SHORT_LIST_MS) throw new Error('Most cameras are missing');
  }
  wholeLists.set(key, { length });
}

/** By an address's ending. */
const VIDEO_TYPES = { m3u8: 'hls', mp4: 'mp4', webm: 'webm', mjpg: 'mjpeg', mjpeg: 'mjpeg' } as const;

function videoType(address: string): (typeof VIDEO_TYPES)[keyof typeof VIDEO_TYPES] | undefined {
  const [, ending] = /\.(m3u8|mp4|webm|mjpe?g)(?:\?|$)/.exec(address) ?? [];
  return VIDEO_TYPES[ending as keyof typeof VIDEO_TYPES];
}

/** Drops what has no id, no place or no picture at the operator's own hosts, and whatever is listed twice. */
function toCameras(
  listed: readonly ListedCamera[],
  { operator, prefix }: Pick<List, 'operator' | 'prefix'>,
  addresses: FeedServices['settings']['addresses'],
): Camera[] {
  const { pack, provider, city, cityId, license, credit, mediaHosts } = operator;
  const cameras = new Map<string, Camera>();
  for (const row of listed) {
    const [key, lat, lon] = [text(row.key), numberOf(row.lat), numberOf(row.lon)];
    const stillUrl = locate(text(row.still), mediaHosts, addresses);
    const type = videoType(text(row.video));
    // A still is cheaper than a picture cut out of a stream.
    const videoUrl =
      type && !(type === 'mjpeg' && stillUrl) ? locate(text(row.video), mediaHosts, addresses) : undefined;
    const feedType = videoUrl ? type! : 'image';
    const isPlaced = Math.abs(lat) <= 90 && Math.abs(lon) <= 180 && lat !== 0 && lon !== 0;
    const code = /^[\w.-]{1,40}$/.test(key) ? key : createHash('sha256').update(key).digest('hex').slice(0, 10);
    const id = prefix + code;
    if (!key || !isPlaced || !(stillUrl || videoUrl) || cameras.has(id)) continue;
    const source: CameraSource = {
      id,
      lat,
      lon,
      name: text(row.name).slice(0, 140) || key,
      city: text(row.place).slice(0, 60) || city,
      cityId,
      provider,
      headingDeg: row.headingDeg,
      headingConfidence: row.headingDeg === undefined ? 'low' : 'medium',
      groundElevationM: Number.isFinite(row.groundElevationM) ? row.groundElevationM : undefined,
      feedType,
      sourceKind: videoUrl ? 'stream' : 'snapshot',
      url: `/api/cctv/${videoUrl && feedType !== 'mjpeg' ? 'media' : 'frame'}/${id}`,
      license,
      credit,
      code,
      pack,
    };
    cameras.set(id, { source, stillUrl, videoUrl });
  }
  return [...cameras.values()];
}
