import { outsideAddress } from '../clientEnvironment.ts';
import { defaultFetch } from '../sources/liveSource.ts';
import type { KeyName } from './keyStore.ts';

export interface KeyTestResult {
  readonly ok: boolean;
  /** One sentence for the user; never holds the key. */
  readonly message: string;
  /** The provider offers no way to tell: the key may be right or wrong. */
  readonly untested?: true;
}

export interface KeyTestOptions {
  fetchImpl?: typeof fetch;
  /** Longest wait for a provider. */
  timeoutMs?: number;
}

type KeyTest = (key: string, ask: (url: string, init?: RequestInit) => Promise<Response>) => Promise<KeyTestResult>;

/** Tries a key at its provider, or at least looks at its form. */
export async function testProviderKey(
  keyName: KeyName,
  key: string,
  { fetchImpl = defaultFetch, timeoutMs = 15_000 }: KeyTestOptions = {},
): Promise<KeyTestResult> {
  const test = KEY_TESTS[keyName];
  if (!test) return { ok: false, untested: true, message: 'There is no test for this key.' };
  const signal = AbortSignal.timeout(timeoutMs);
  // The address may hold the key: it must not stay in the browser's cache, nor go on to anyone else.
  const ask = (url: string, init?: RequestInit) =>
    fetchImpl(url, { ...init, signal, cache: 'no-store', credentials: 'omit' });
  const result = await test(key, ask).catch((error) => failure(`Connection test failed: ${describe(error)}`));
  return { ...result, message: withoutKey(result.message, key) };
}

const KEY_TESTS: Partial<Record<KeyName, KeyTest>> = {
  async GOOGLE_MAPS_API_KEY(key, ask) {
    const response = await ask(withQuery(`${outsideAddress('googleTiles')}/v1/createSession`, { key }), {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ mapType: 'satellite', language: 'en-US', region: 'US' }),
    });
    if (response.ok) return success('Google 3D Tiles API key is valid!');
    const reason = await readReason(response, ['error', 'message']);
    return failure(`Google Maps Error: ${reason ?? `HTTP ${response.status}: ${response.statusText}`}`);
  },

  async OPENAI_API_KEY(key, ask) {
    const response = await ask(`${outsideAddress('openAi')}/models`, { headers: { authorization: `Bearer ${key}` } });
    if (response.ok) return success('OpenAI API key is valid!');
    const reason = await readReason(response, ['error', 'message']);
    return failure(`OpenAI Error: ${reason ?? `HTTP ${response.status} (Unauthorized or invalid key)`}`);
  },

  async FIRMS_MAP_KEY(key, ask) {
    try {
      const path = `/api/data_availability/csv/${encodeURIComponent(key)}/VIIRS_NOAA20_NRT`;
      const response = await ask(`${outsideAddress('firms')}${path}`);
      const isRefused = !response.ok || /invalid|error/i.test(await response.text());
      return isRefused ? failure('NASA FIRMS key was rejected by provider') : success('NASA FIRMS key is valid!');
    } catch (error) {
      return /^[0-9a-f]{32}$/i.test(key)
        ? success('NASA FIRMS key format verified (32-character hex key)!')
        : failure(`NASA FIRMS connection test: ${describe(error)}`);
    }
  },

  async TOMTOM_API_KEY(key, ask) {
    const address = `${outsideAddress('tomTom')}/traffic/services/4/flowSegmentData/relative0/10/json`;
    const response = await ask(withQuery(address, { point: '30.2672,-97.7431', unit: 'KMPH', key }));
    if (response.ok) return success('TomTom API key is valid!');
    const reason = await readReason(response, ['message'], ['detailedError', 'message']);
    return failure(`TomTom Error: ${reason ?? `HTTP ${response.status}`}`);
  },

  async CESIUM_ION_TOKEN(key, ask) {
    // The world's terrain, which every token may read. Most tokens may not list assets.
    const address = `${outsideAddress('cesiumIon')}/v1/assets/1/endpoint`;
    const response = await ask(withQuery(address, { access_token: key }));
    if (response.ok) return success('Cesium Ion token is valid!');
    const reason = await readReason(response, ['message']);
    return failure(`Cesium Ion Error: ${reason ?? `HTTP ${response.status}`}`);
  },

  async AISSTREAM_API_KEY(key) {
    return /^[\w.-]{10,}$/.test(key)
      ? success('AISStream API key format verified!')
      : failure('AISStream key appears invalid (must be >= 10 characters).');
  },

  async MAPILLARY_CLIENT_TOKEN(key, ask) {
    const response = await ask(
      withQuery(`${outsideAddress('mapillaryGraph')}/images`, { access_token: key, limit: '1' }),
    );
    if (response.ok) return success('Mapillary Client Token is valid!');
    const reason = await readReason(response, ['error', 'message']);
    return failure(`Mapillary Error: ${reason ?? `HTTP ${response.status}`}`);
  },

  async LL2_API_TOKEN(key) {
    return key.length >= 8
      ? success('Launch Library 2 API token format verified!')
      : failure('Token must be at least 8 characters.');
  },
};

const success = (message: string): KeyTestResult => ({ ok: true, message });
const failure = (message: string): KeyTestResult => ({ ok: false, message });

const withQuery = (address: string, query: Record<string, string>) => `${address}?${new URLSearchParams(query)}`;

const describe = (error: unknown) => (error instanceof Error && error.message) || String(error);

/** The provider's own words: the first of these fields of its JSON answer that holds text. */
async function readReason(response: Response, ...fields: string[][]): Promise<string | undefined> {
  const answer: unknown = await response.json().catch(() => null);
  return fields
    .map((path) => path.reduce((value, name) => (value as Record<string, unknown> | null | undefined)?.[name], answer))
    .find((text): text is string => typeof text === 'string' && text.trim() !== '');
}

/** Some providers, and some browsers, repeat the key that they did not like. */
function withoutKey(message: string, key: string): string {
  return message.replaceAll(key, '…').replaceAll(encodeURIComponent(key), '…');
}
