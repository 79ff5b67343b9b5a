import * as v from 'valibot';
import { isCountryCode } from '../../contract/countries.ts';
import { isSafeRadioHttpsUrl, RadioStation } from '../../contract/radio.ts';

const MAX_STATIONS = 3_000;
const PLAYLIST = /\.(pls|m3u8?|asx|xspf)(\?|$)/i;

/** The directory's rows that a browser can play, in their order. What can be tidied is; any other fault costs the row. */
export function readStations(bytes: Uint8Array): RadioStation[] {
  const stations = new Map<string, RadioStation>();
  for (const row of v.parse(v.array(v.unknown()), JSON.parse(new TextDecoder().decode(bytes)))) {
    const station = v.safeParse(RadioStation, tidy((row ?? {}) as Record<string, unknown>));
    if (station.success && stations.size < MAX_STATIONS) stations.set(station.output.id, station.output);
  }
  if (stations.size === 0) throw new Error('The directory holds no playable station.');
  return [...stations.values()];
}

function tidy(row: Record<string, unknown>): object | null {
  const streamUrl = text(row.url_resolved) || text(row.url);
  if (row.hls || row.lastcheckok === 0 || PLAYLIST.test(streamUrl) || (row.geo_lat === 0 && row.geo_long === 0))
    return null;
  const [homepage, countryCode, bitrate] = [
    text(row.homepage),
    text(row.countrycode).toUpperCase(),
    Number(row.bitrate),
  ];
  return {
    id: row.stationuuid,
    name: text(row.name, 140),
    lat: row.geo_lat,
    lon: row.geo_long,
    streamUrl,
    homepage: isSafeRadioHttpsUrl(homepage) ? homepage : null,
    tags: list(row.tags, 80).slice(0, 24),
    languages: list(row.language, 40).slice(0, 8),
    state: text(row.state, 80),
    country: text(row.country, 80),
    countryCode: isCountryCode(countryCode) ? countryCode : '',
    metadataTrust: 'untrusted-community',
    codec: text(row.codec),
    bitrate: Number.isInteger(bitrate) && bitrate >= 8 && bitrate <= 1_024 ? bitrate : null,
  };
}

function text(value: unknown, maxLength?: number): string {
  return typeof value === 'string'
    ? value
        .replace(/[\s\p{Cc}]+/gu, ' ')
        .trim()
        .slice(0, maxLength)
        .trim()
    : '';
}

function list(value: unknown, maxLength: number): string[] {
  return [
    ...new Set(
      text(value)
        .split(',')
        .map((item) => text(item, maxLength)),
    ),
  ].filter(Boolean);
}
