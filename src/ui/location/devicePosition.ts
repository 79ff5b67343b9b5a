/** Where the device is, and what the place there is called. */

import * as v from 'valibot';
import { isValidPoint } from '../../../contract/places.ts';
import { outsideAddress } from '../../app/clientEnvironment.ts';
import { fetchJson } from '../../app/sources/fetchJson.ts';
import { NominatimAddress } from '../../places/search/nominatimGeocoder.ts';

declare global {
  /** Set by the Android host. */
  var AndroidBridge: { getLastKnownLocation?(): string | null } | undefined;
}

const POSITION_UNAVAILABLE = 2;

const DevicePosition = v.pipe(
  v.object({
    latitude: v.number(),
    longitude: v.number(),
    accuracy: v.fallback(v.number(), 0),
    altitude: v.fallback(v.number(), 0),
  }),
  v.check(({ latitude, longitude }) => isValidPoint(latitude, longitude)),
);

/** Degrees and metres; accuracy and altitude are 0 when not known. */
export type DevicePosition = v.InferOutput<typeof DevicePosition>;

/** The host's last known position; null where there is no host, or it knows none. */
export function hostPosition(): DevicePosition | null {
  try {
    const parsed = v.safeParse(
      DevicePosition,
      JSON.parse(globalThis.AndroidBridge?.getLastKnownLocation?.() || 'null'),
    );
    return parsed.success ? parsed.output : null;
  } catch (error) {
    console.warn('[GPS] AndroidBridge location check error:', error);
    return null;
  }
}

/** Rejects with an error whose `code` is that of the browser's position service. */
export function browserPosition(onAsking: () => void): Promise<DevicePosition> {
  return new Promise((resolve, reject) => {
    if (!navigator.geolocation) return reject({ code: POSITION_UNAVAILABLE });
    onAsking();
    navigator.geolocation.getCurrentPosition(
      ({ coords: { latitude, longitude, accuracy, altitude } }) =>
        resolve({ latitude, longitude, accuracy, altitude: altitude ?? 0 }),
      reject,
      { enableHighAccuracy: true, timeout: 10_000, maximumAge: 30_000 },
    );
  });
}

/** All three are empty when the service fails. It is told the position to four decimals only. */
export async function namePosition({ latitude, longitude }: DevicePosition, fetchImpl?: typeof fetch) {
  const url = `${outsideAddress('nominatim')}/reverse?format=json&lat=${latitude.toFixed(4)}&lon=${longitude.toFixed(4)}`;
  const request = {
    label: 'Nominatim',
    schema: NominatimAddress,
    headers: { accept: 'application/json' },
    timeoutMs: 10_000,
    fetchImpl,
  };
  const answer = await fetchJson(url, request).catch(() => null);
  const first = (...keys: string[]) => keys.map((key) => answer?.data.address[key]).find(Boolean) ?? '';
  const place = first('city', 'town', 'village', 'municipality', 'county', 'suburb');
  const detail = first('neighbourhood', 'road', 'state', 'country');
  const label = place
    ? [place, detail].filter(Boolean).join(', ')
    : (answer?.data.display_name.split(',', 2).join() ?? '');
  return { place, detail, label };
}
