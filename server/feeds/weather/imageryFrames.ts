import type { Box } from '../../../contract/geo.ts';
import { overlapOf, type WeatherProductName } from '../../../contract/weather.ts';
import { HttpError } from '../../http/httpError.ts';
import { HOUR_MS, type Kept, MINUTE_MS, SECOND_MS, STALE_MS } from '../../upstream/upstream.ts';
import type { FeedServices } from '../feed.ts';
import { readLayerOffer } from './capabilities.ts';
import { type Cut, checkPicture, cutFrame, decodeFrame, FRAME_SIZE } from './framePictures.ts';
import { IMAGERY_PRODUCTS, type ImageryOrigin } from './imageryProducts.ts';

export interface Listing {
  readonly origin: ImageryOrigin;
  readonly bounds: Box;
  readonly times: readonly string[];
}

type Area = Pick<Cut, 'box' | 'size'>;

/** A page that plays an older list still gets its frames for this long. */
const GRACE_MS = 15 * MINUTE_MS;
/** One for each product on show and one ahead, at 32 MiB each. */
const MAX_DECODED_FRAMES = 6;
const DECODED_FOR_MS = 30 * SECOND_MS;

/** Knows which frames are on offer, and cuts pictures from them. */
export function createImageryFrames({ settings, upstream, now }: FeedServices) {
  const offered = new Map<string, { listing: Listing; at: number }>();
  const decoded = new Map<string, Promise<Buffer>>();
  const addressOf = ({ service, path }: ImageryOrigin) => `${settings.addresses[service]}${path}`;

  function listAt(product: WeatherProductName, origin: ImageryOrigin): Promise<Kept<Listing>> {
    return upstream.get({
      url: `${addressOf(origin)}?service=WMS&version=1.3.0&request=GetCapabilities`,
      key: `weather times ${origin.layer}`,
      timeLimitMs: 6 * SECOND_MS,
      freshMs: MINUTE_MS,
      staleMs: STALE_MS.weather,
      read(answer) {
        const { times, bounds } = readLayerOffer(answer.text(), origin.layer);
        const { bounds: ours } = IMAGERY_PRODUCTS[product];
        // The service offers more than it has: beyond 60° the global clouds change their contrast from hour to hour.
        return { origin, times, bounds: (bounds && overlapOf(bounds, ours)) ?? ours };
      },
    });
  }

  /** The first fresh list among the product's origins, else the newest old one, else null. */
  async function list(product: WeatherProductName): Promise<Kept<Listing> | null> {
    let best: Kept<Listing> | null = null;
    for (const origin of IMAGERY_PRODUCTS[product].origins) {
      const kept = await listAt(product, origin).catch(() => null);
      if (kept && (!best || !kept.stale || kept.confirmedAt > best.confirmedAt)) best = kept;
      if (best && !best.stale) break;
    }
    for (const [key, { at }] of offered) if (now() - at > GRACE_MS) offered.delete(key);
    for (const time of best?.value.times ?? []) offered.set(`${product} ${time}`, { listing: best!.value, at: now() });
    return best;
  }

  /** Only listed times are asked for: for any other the service would silently send the nearest frame. */
  async function listingOf(product: WeatherProductName, time: string): Promise<Listing> {
    const key = `${product} ${time}`;
    const isKnown = now() - (offered.get(key)?.at ?? Number.NEGATIVE_INFINITY) <= GRACE_MS;
    if (!isKnown && !(await list(product))) throw new HttpError(502, 'The weather service gave no answer.');
    const found = offered.get(key);
    if (!found) throw new HttpError(404, 'There is no frame of that time.');
    return found.listing;
  }

  async function fetchPicture({ origin }: Listing, time: string, { box, size }: Area): Promise<Uint8Array> {
    const query = new URLSearchParams({
      service: 'WMS',
      version: '1.1.1',
      request: 'GetMap',
      layers: origin.layer,
      styles: origin.style,
      srs: 'EPSG:4326',
      bbox: [box.west, box.south, box.east, box.north].join(),
      width: String(size.width),
      height: String(size.height),
      format: 'image/png',
      transparent: 'true',
      time,
    });
    const { value } = await upstream.get({
      url: `${addressOf(origin)}?${query}`,
      timeLimitMs: 20 * SECOND_MS,
      maxBytes: 32 * 1024 ** 2,
      retry: true,
      freshMs: 16 * HOUR_MS,
      read: (answer) => checkPicture(answer.bytes),
    });
    return value;
  }

  /** The tiles of a frame are asked for together, so its pixels are kept for a moment. */
  function pixelsOf(key: string, picture: Uint8Array): Promise<Buffer> {
    const known = decoded.get(key);
    if (known) return known;
    const pixels = decodeFrame(picture);
    decoded.set(key, pixels);
    if (decoded.size > MAX_DECODED_FRAMES) decoded.delete(decoded.keys().next().value!);
    setTimeout(() => decoded.delete(key), DECODED_FOR_MS).unref();
    return pixels;
  }

  /**
   * A PNG of the box, or of the whole frame. Radar is sharper than its frame, and its colours are fixed, so a small box
   * is asked for by itself.
   */
  async function cut(product: WeatherProductName, time: string, size: Cut['size'], part?: Box) {
    const listing = await listingOf(product, time);
    const key = JSON.stringify([listing.origin.layer, listing.bounds, time]);
    const wanted = { box: part ?? listing.bounds, size, isSmooth: IMAGERY_PRODUCTS[product].isSmooth };
    const frame = { box: listing.bounds, size: FRAME_SIZE };
    if (product === 'radar' && pixelDeg(wanted) < pixelDeg(frame)) return fetchPicture(listing, time, wanted);
    const { value } = await upstream.share({
      key: `weather picture ${key} ${JSON.stringify(wanted)}`,
      timeLimitMs: 24 * SECOND_MS,
      freshMs: HOUR_MS,
      make: async () => cutFrame(await pixelsOf(key, await fetchPicture(listing, time, frame)), listing.bounds, wanted),
    });
    return value;
  }

  return { list, cut };
}

const pixelDeg = ({ box, size }: Area) => (box.east - box.west) / size.width;
