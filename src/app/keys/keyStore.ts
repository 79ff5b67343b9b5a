import { Listeners } from '../../lib/listeners.ts';
import { safeStorage } from '../../lib/storage.ts';
import { clientEnvironment } from '../clientEnvironment.ts';
import { type KeyTestResult, testProviderKey } from './keyChecks.ts';

/** The provider keys that the page can store, under the same names as in the server's environment. */
export const KEY_NAMES = Object.freeze({
  GOOGLE_MAPS: 'GOOGLE_MAPS_API_KEY',
  OPENAI: 'OPENAI_API_KEY',
  AISSTREAM: 'AISSTREAM_API_KEY',
  NASA_FIRMS: 'FIRMS_MAP_KEY',
  TOMTOM: 'TOMTOM_API_KEY',
  CESIUM_ION: 'CESIUM_ION_TOKEN',
  MAPILLARY: 'MAPILLARY_CLIENT_TOKEN',
  OPENSKY_ID: 'OPENSKY_CLIENT_ID',
  OPENSKY_SECRET: 'OPENSKY_CLIENT_SECRET',
  LL2: 'LL2_API_TOKEN',
});

export type KeyName = (typeof KEY_NAMES)[keyof typeof KEY_NAMES];

const KEY_STORAGE_PREFIX = 'ZLM_KEY_';

export type KeyListener = (keyName: KeyName, value: string) => void;

/** The user's own provider keys, kept in this browser. Nothing is cached: whoever reads sees the latest. */
export class KeyStore {
  readonly #listeners = new Listeners<Parameters<KeyListener>>('[KeyStore] Listener');

  /** The stored key, else the one that the server set for this page, else an empty text. */
  getKey(keyName: KeyName): string {
    return (
      safeStorage()
        .read(KEY_STORAGE_PREFIX + keyName)
        ?.trim() ||
      clientEnvironment().keys[keyName]?.trim() ||
      ''
    );
  }

  /** An empty value removes the key. False when the browser did not take the change. */
  setKey(keyName: KeyName, value: string | null | undefined): boolean {
    const key = value?.trim() ?? '';
    const isStored = store(KEY_STORAGE_PREFIX + keyName, key);
    this.#listeners.publish([keyName, key]);
    return isStored;
  }

  removeKey(keyName: KeyName): boolean {
    return this.setKey(keyName, '');
  }

  hasKey(keyName: KeyName): boolean {
    return this.getKey(keyName) !== '';
  }

  subscribe(listener: KeyListener): () => void {
    return this.#listeners.add((change) => listener(...change));
  }

  /** Asks the provider about a candidate, or about the key in use. Changes nothing and never rejects. */
  async testKey(keyName: KeyName, candidate?: string): Promise<KeyTestResult> {
    const key = candidate?.trim() ?? this.getKey(keyName);
    return key ? testProviderKey(keyName, key) : { ok: false, message: 'Key is empty' };
  }
}

function store(storageKey: string, value: string): boolean {
  try {
    if (value) localStorage.setItem(storageKey, value);
    else localStorage.removeItem(storageKey);
    return true;
  } catch (error) {
    console.warn('[KeyStore] Failed to write to localStorage:', error);
    return false;
  }
}
