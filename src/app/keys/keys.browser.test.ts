import { afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { KEY_NAMES, KeyStore } from './keyStore.ts';
import { installKeyHeaderInterceptor } from './requestKeyInterceptor.ts';
import { readVoiceCloudAuth, writeVoiceCloudAuth } from './voiceCloudAuth.ts';

const { GOOGLE_MAPS, NASA_FIRMS, TOMTOM, AISSTREAM } = KEY_NAMES;
const keyStore = new KeyStore();

function blockStorage(): void {
  const refuse = () => {
    throw new DOMException('Storage is full', 'QuotaExceededError');
  };
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(refuse);
  vi.spyOn(Storage.prototype, 'removeItem').mockImplementation(refuse);
  vi.spyOn(Storage.prototype, 'getItem').mockImplementation(refuse);
}

beforeAll(() => {
  const settings = JSON.stringify({ keys: { [GOOGLE_MAPS]: 'from-server' } });
  document.head.insertAdjacentHTML('beforeend', `<script type="application/json" id="zlm-env">${settings}</script>`);
});
beforeEach(() => localStorage.clear());
afterEach(() => {
  vi.restoreAllMocks();
});

describe('the key store', () => {
  test("prefers the user's key to the server's, and takes blanks for none", () => {
    expect(keyStore.getKey(GOOGLE_MAPS)).toBe('from-server');
    expect(keyStore.setKey(GOOGLE_MAPS, '  mine ')).toBe(true);
    expect(localStorage.getItem('ZLM_KEY_GOOGLE_MAPS_API_KEY')).toBe('mine');
    expect(keyStore.getKey(GOOGLE_MAPS)).toBe('mine');
    keyStore.setKey(GOOGLE_MAPS, '   ');
    expect(keyStore.getKey(GOOGLE_MAPS)).toBe('from-server');
    localStorage.setItem('ZLM_KEY_TOMTOM_API_KEY', '  ');
    expect(keyStore.hasKey(TOMTOM)).toBe(false);
  });

  test('says when the browser kept nothing, and tells everyone of the change', () => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    const error = vi.spyOn(console, 'error').mockImplementation(() => {});
    const broken = () => {
      throw new Error('This listener is broken.');
    };
    const heard = vi.fn();
    const stops = [keyStore.subscribe(broken), keyStore.subscribe(heard)];
    blockStorage();
    expect(keyStore.setKey(TOMTOM, ' secret ')).toBe(false);
    expect(heard).toHaveBeenCalledExactlyOnceWith(TOMTOM, 'secret');
    expect(keyStore.getKey(GOOGLE_MAPS)).toBe('from-server');
    expect(warn).toHaveBeenCalledWith('[KeyStore] Listener error:', expect.any(Error));
    expect(JSON.stringify([...warn.mock.calls, ...error.mock.calls])).not.toContain('secret');
    for (const stop of stops) stop();
    keyStore.removeKey(TOMTOM);
    expect(heard).toHaveBeenCalledOnce();
  });

  test('tests the candidate, even an empty one, before the key in use', async () => {
    keyStore.setKey(AISSTREAM, 'long-enough-key');
    expect(await keyStore.testKey(AISSTREAM)).toMatchObject({ ok: true });
    expect(await keyStore.testKey(AISSTREAM, ' ')).toEqual({ ok: false, message: 'Key is empty' });
  });
});

describe('the request key interceptor', () => {
  const plainFetch = vi.fn<typeof fetch>(async () => new Response());
  const realFetch = window.fetch;

  /** The keys that a call carried to the outside. */
  async function sent(...call: Parameters<typeof fetch>) {
    plainFetch.mockClear();
    await fetch(...call);
    const [target, options] = plainFetch.mock.calls[0]!;
    const headers = new Headers(options?.headers ?? (target as Request).headers);
    return Object.fromEntries([...headers].filter(([name]) => name.startsWith('x-')));
  }

  beforeEach(() => {
    window.fetch = plainFetch;
    installKeyHeaderInterceptor(keyStore);
    installKeyHeaderInterceptor(keyStore);
  });
  afterEach(() => {
    window.fetch = realFetch;
    delete window.__zlm_fetch_interceptor_installed;
  });

  test('sends the latest keys to the companion server alone', async () => {
    expect(await sent('/api/firms')).toEqual({});
    keyStore.setKey(NASA_FIRMS, 'f');
    keyStore.setKey(TOMTOM, 't');
    const keys = { 'x-firms-map-key': 'f', 'x-tomtom-key': 't' };
    expect(await sent('/api/firms')).toEqual(keys);
    expect(await sent(new URL('/api/firms', location.href))).toEqual(keys);
    expect(await sent('https://maps.example/api/geocode')).toEqual({});
    expect(await sent('//maps.example/api/geocode')).toEqual({});
    expect(await sent('/models/jet.glb')).toEqual({});
    expect(plainFetch).toHaveBeenCalledOnce();
  });

  test("keeps the caller's own headers and options", async () => {
    keyStore.setKey(NASA_FIRMS, 'f');
    keyStore.setKey(TOMTOM, 't');
    const { signal } = new AbortController();
    const own = await sent('/api/traffic', { headers: { 'X-TomTom-Key': 'own' }, signal });
    expect(own).toEqual({ 'x-firms-map-key': 'f', 'x-tomtom-key': 'own' });
    expect(plainFetch.mock.calls[0]![1]!.signal).toBe(signal);
    const request = new Request('/api/firms', { headers: { 'x-own': '1' } });
    expect(await sent(request)).toEqual({ 'x-own': '1', 'x-firms-map-key': 'f', 'x-tomtom-key': 't' });
  });

  test('a key that no header can carry holds up neither the call nor the other keys', async () => {
    keyStore.setKey(NASA_FIRMS, 'ключ');
    keyStore.setKey(TOMTOM, 't');
    expect(await sent('/api/firms')).toEqual({ 'x-tomtom-key': 't' });
  });
});

test('the chosen voice sign-in holds even where it can not be stored', () => {
  expect(readVoiceCloudAuth()).toBe('api-key');
  blockStorage();
  expect(writeVoiceCloudAuth(' OAuth ')).toBe('oauth');
  expect(readVoiceCloudAuth()).toBe('oauth');
  vi.restoreAllMocks();
  expect(writeVoiceCloudAuth('nonsense')).toBe('api-key');
  expect(localStorage.getItem('zelmora.voice.cloudAuth')).toBe('api-key');
});
