import * as v from 'valibot';
import { isCountryCode } from './countries.ts';
import { numberBetween } from './schemas.ts';

/** The radio directory. Strangers typed it in, so the server filters it with the very test that the page applies. */

declare const URL: new (address: string) => { protocol: string; username: string; password: string; hostname: string };

const text = (maxLength: number, minLength = 0) =>
  v.pipe(
    v.string(),
    v.minLength(minLength),
    v.maxLength(maxLength),
    // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is refused
    v.check((value) => !/[\u0000-\u001f\u007f]|^\s|\s$|\s\s/.test(value)),
  );
const SafeUrl = v.pipe(v.string(), v.check(isSafeRadioHttpsUrl));

export const RadioStationId = v.pipe(v.string(), v.regex(/^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i));

export const RadioStation = v.object({
  id: RadioStationId,
  name: text(140, 1),
  lat: numberBetween(-90, 90),
  lon: numberBetween(-180, 180),
  streamUrl: SafeUrl,
  homepage: v.nullable(SafeUrl),
  tags: v.pipe(v.array(text(80, 1)), v.maxLength(24)),
  languages: v.pipe(v.array(text(40, 1)), v.maxLength(8)),
  state: text(80),
  country: text(80),
  countryCode: v.pipe(
    v.string(),
    v.check((code) => code === '' || isCountryCode(code)),
  ),
  metadataTrust: v.literal('untrusted-community'),
  codec: v.pipe(v.string(), v.regex(/^(MP3|AAC|AAC\+|AAC-LC|AAC-HE|HE-AAC)$/i)),
  /** Kilobits a second. */
  bitrate: v.nullable(v.pipe(numberBetween(8, 1_024), v.integer())),
});
export type RadioStation = Readonly<v.InferOutput<typeof RadioStation>>;

export const RadioDirectoryResponse = v.object({
  /** The most popular first. */
  stations: v.pipe(v.array(RadioStation), v.minLength(1)),
  updatedAt: v.string(),
  stale: v.boolean(),
  degraded: v.boolean(),
  /** Never falls within one `catalogInstance`. */
  acceptedGeneration: v.nullable(v.pipe(v.number(), v.safeInteger(), v.minValue(1))),
  catalogInstance: v.optional(v.string()),
});
export type RadioDirectoryResponse = v.InferOutput<typeof RadioDirectoryResponse>;

export const RADIO_MAX_AGE_MS = 7 * 24 * 60 * 60_000;

/** The page loads these addresses, so none may lead into the user's own network. */
export function isSafeRadioHttpsUrl(address: string): boolean {
  try {
    const { protocol, username, password, hostname } = new URL(address);
    const host = hostname.replace(/\.$/, '');
    const isLocal = /(^|\.)localhost$|\.local$|:|^$/.test(host) || isNonGlobalRadioIpv4(host);
    return protocol === 'https:' && !username && !password && !isLocal;
  } catch {
    return false;
  }
}

function isNonGlobalRadioIpv4(host: string): boolean {
  if (!/^\d{1,3}(\.\d{1,3}){3}$/.test(host)) return false;
  const [a, b] = host.split('.').map(Number) as [number, number];
  const isReserved = /^(0|10|127|169\.254|192\.(0|168|88\.99)|198\.(18|19|51\.100)|203\.0\.113)\./.test(host);
  return isReserved || a >= 224 || (a === 100 && b >= 64 && b <= 127) || (a === 172 && b >= 16 && b <= 31);
}
