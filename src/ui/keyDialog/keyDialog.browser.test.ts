import { GoogleMaps, Ion } from '@cesium/engine';
import { afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { KEY_NAMES, KeyStore } from '../../app/keys/keyStore.ts';
import type { MapStackState } from '../../app/mapStacks/mapStackState.ts';
import { createKeyDialog, type KeyDialog } from './keyDialog.ts';
import '../page/page.css';

const keyStore = new KeyStore();
const reload = vi.fn();
const settingsOpened = vi.fn();
const heard = vi.fn();
let map: Partial<MapStackState> = {};
let dialog: KeyDialog;

const find = <Type extends HTMLElement>(selector: string) => document.querySelector<Type>(selector)!;
const input = (keyName: string) => find<HTMLInputElement>(`#input-${keyName}`);
const badge = (keyName: string) => find(`#card-${keyName} .zlm-key-title > span`).textContent;
const press = (keyName: string, label: string) =>
  page
    .elementLocator(find(`#card-${keyName}`))
    .getByRole('button', { name: label })
    .click();
const isOpen = () => find('.zlm-config-dialog').checkVisibility();

beforeAll(() => {
  document.body.innerHTML = '<button id="gear">gear</button><button id="key-setup-chip" hidden></button>';
  find('#key-setup-chip').addEventListener('click', settingsOpened);
  window.addEventListener('zlm:keys-updated', ({ detail }) => heard(detail.changedKeys));
  const mapStacks = { getState: () => map as MapStackState, subscribe: () => () => {} };
  dialog = createKeyDialog({ keyStore, mapStacks, reload, readServerKeys: async () => ['LL2_API_TOKEN'] });
  dialog.buildKeyConfigModal();
  dialog.buildKeyConfigModal();
});
beforeEach(() => {
  localStorage.clear();
  vi.clearAllMocks();
  history.replaceState(null, '', '#');
  map = { activeId: 'osm', activeStack: { label: 'OSM' } as MapStackState['activeStack'], hasCesiumIonToken: false };
  vi.spyOn(window, 'alert').mockImplementation(() => {});
  vi.spyOn(window, 'confirm').mockReturnValue(true);
  find('#gear').focus();
  dialog.openKeyConfigModal();
});
afterEach(() => {
  dialog.closeKeyConfigModal();
  vi.restoreAllMocks();
});

describe('the dialog', () => {
  test('knows of a key that only the server holds', async () => {
    await expect.poll(() => badge('LL2_API_TOKEN')).toBe('● CONFIGURED ON THE SERVER');
    expect(badge('TOMTOM_API_KEY')).toBe('○ KEYLESS FALLBACK');
  });

  test('sends a key that only the server can use to its settings', async () => {
    await userEvent.fill(input('OPENAI_API_KEY'), 'typed');
    expect(badge('OPENAI_API_KEY')).toBe('○ KEYLESS FALLBACK');
    await press('OPENAI_API_KEY', 'Open POWER UP');
    expect([isOpen(), settingsOpened.mock.calls.length]).toEqual([false, 1]);
  });

  test('closes by Escape, button and a click beside it, and forgets what was typed', async () => {
    expect(document.querySelectorAll('.zlm-config-backdrop')).toHaveLength(1);
    await userEvent.fill(input('TOMTOM_API_KEY'), 'typed');
    await userEvent.keyboard('{Escape}');
    expect(isOpen()).toBe(false);
    expect(document.activeElement?.id).toBe('gear');

    dialog.openKeyConfigModal();
    expect(input('TOMTOM_API_KEY').value).toBe('');
    await userEvent.click(find('#zlm-config-title'));
    expect(isOpen()).toBe(true);
    await userEvent.click(find('.zlm-config-backdrop'), { position: { x: 5, y: 5 } });
    expect(isOpen()).toBe(false);

    dialog.openKeyConfigModal();
    await userEvent.click(find('#zlm-config-cancel'));
    expect(isOpen()).toBe(false);
    expect(heard).not.toHaveBeenCalled();
  });

  test('tells which map is drawn, not which key is stored', () => {
    keyStore.setKey(KEY_NAMES.GOOGLE_MAPS, 'useless');
    dialog.openKeyConfigModal();
    expect(find('#zlm-engine-status').textContent).toBe('● OSM + RE:EARTH (FREE)');
    map = { activeId: 'photoreal' };
    dialog.openKeyConfigModal();
    expect(find('#zlm-engine-status').textContent).toBe('● GOOGLE 3D TILES');
  });
});

describe('a card', () => {
  test('shows and clears its key, and says whether one is there', async () => {
    expect(badge('FIRMS_MAP_KEY')).toBe('○ KEYLESS FALLBACK');
    await userEvent.fill(input('FIRMS_MAP_KEY'), 'abc');
    expect(badge('FIRMS_MAP_KEY')).toBe('● CONFIGURED');
    expect(input('FIRMS_MAP_KEY').type).toBe('password');
    await press('FIRMS_MAP_KEY', 'Toggle visibility');
    expect(input('FIRMS_MAP_KEY').type).toBe('text');
    await press('FIRMS_MAP_KEY', 'Clear field');
    expect(badge('FIRMS_MAP_KEY')).toBe('○ KEYLESS FALLBACK');
    expect(document.activeElement).toBe(input('FIRMS_MAP_KEY'));
  });

  test('pastes from the clipboard, or asks where that is closed', async () => {
    const readText = vi.spyOn(navigator.clipboard, 'readText').mockResolvedValue('  pasted\n');
    await press('TOMTOM_API_KEY', 'Paste');
    await vi.waitFor(() => expect(input('TOMTOM_API_KEY').value).toBe('pasted'));

    vi.spyOn(console, 'warn').mockImplementation(() => {});
    const prompt = vi.spyOn(window, 'prompt').mockReturnValueOnce(null).mockReturnValueOnce(' typed ');
    readText.mockRejectedValue(new DOMException('No', 'NotAllowedError'));
    await press('TOMTOM_API_KEY', 'Paste');
    await vi.waitFor(() => expect(prompt).toHaveBeenCalledOnce());
    expect(input('TOMTOM_API_KEY').value).toBe('pasted');
    await press('TOMTOM_API_KEY', 'Paste');
    await vi.waitFor(() => expect(input('TOMTOM_API_KEY').value).toBe('typed'));
  });

  test('tests what the field holds, and shows no answer that is about another key', async () => {
    const result = find('#result-TOMTOM_API_KEY');
    const testKey = vi.spyOn(keyStore, 'testKey');
    await press('TOMTOM_API_KEY', 'Test');
    expect(result.textContent).toBe('Input is empty. Enter or paste a key to test.');
    expect(testKey).not.toHaveBeenCalled();

    testKey.mockResolvedValueOnce({ ok: false, message: 'TomTom Error: no' });
    await userEvent.fill(input('TOMTOM_API_KEY'), 'abc');
    await press('TOMTOM_API_KEY', 'Test');
    await vi.waitFor(() => expect(result.textContent).toBe('✕ TomTom Error: no'));
    expect(result.className).toContain('result-err');
    expect(badge('TOMTOM_API_KEY')).toBe('✕ TEST FAILED');
    await userEvent.fill(input('TOMTOM_API_KEY'), 'ab');
    expect(badge('TOMTOM_API_KEY')).toBe('● CONFIGURED');

    let answer = (_: { ok: boolean; message: string }) => {};
    testKey.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)));
    await press('TOMTOM_API_KEY', 'Test');
    expect(result.textContent).toBe('Testing connection with provider...');
    await userEvent.fill(input('TOMTOM_API_KEY'), 'abcd');
    answer({ ok: true, message: 'valid' });
    await Promise.resolve();
    expect(result.checkVisibility()).toBe(false);
    expect(localStorage).toHaveLength(0);
  });
});

describe('saving', () => {
  const save = async (changes: Record<string, string>) => {
    for (const [keyName, value] of Object.entries(changes)) await userEvent.fill(input(keyName), value);
    await userEvent.click(find('#zlm-config-save'));
  };
  const said = () => vi.mocked(alert).mock.calls.flat().join();
  const asked = () => vi.mocked(confirm).mock.calls.flat().join();

  test('says nothing when nothing changed', async () => {
    await save({});
    expect([isOpen(), said(), asked(), heard.mock.calls]).toEqual([false, '', '', []]);
  });

  test('a telemetry key works at once', async () => {
    await save({ TOMTOM_API_KEY: ' t ', FIRMS_MAP_KEY: 'f' });
    expect(said()).toBe('✓ Configuration saved! Telemetry layers will use the updated credentials.');
    expect(heard).toHaveBeenCalledExactlyOnceWith(['FIRMS_MAP_KEY', 'TOMTOM_API_KEY']);
    expect(keyStore.getKey('TOMTOM_API_KEY')).toBe('t');
    expect(asked()).toBe('');
  });

  test('keys of the globe reach the engine, and the page offers to reload with its best map', async () => {
    history.replaceState(null, '', '#lat=1&map=osm&lon=2');
    await save({ GOOGLE_MAPS_API_KEY: 'g', CESIUM_ION_TOKEN: 'c' });
    expect([GoogleMaps.defaultApiKey, window.__GOOGLE_MAPS_API_KEY__, Ion.defaultAccessToken]).toEqual(['g', 'g', 'c']);
    expect(asked()).toContain('Reload the page now to apply the new 3D engine?');
    expect(reload).toHaveBeenCalledOnce();
    expect(location.hash).toBe('#lat=1&lon=2');

    vi.mocked(confirm).mockReturnValue(false);
    dialog.openKeyConfigModal();
    await save({ GOOGLE_MAPS_API_KEY: '' });
    expect([GoogleMaps.defaultApiKey, window.__GOOGLE_MAPS_API_KEY__]).toEqual([undefined, undefined]);
    expect(keyStore.hasKey('GOOGLE_MAPS_API_KEY')).toBe(false);
    expect(reload).toHaveBeenCalledOnce();
  });

  test('a corrected Google key leaves the keyless map too', async () => {
    keyStore.setKey('GOOGLE_MAPS_API_KEY', 'wrong');
    history.replaceState(null, '', '#lat=1&map=esri-imagery');
    await save({ GOOGLE_MAPS_API_KEY: 'right' });
    expect(location.hash).toBe('#lat=1');
  });

  test('keys that take more than saving say so', async () => {
    await save({ MAPILLARY_CLIENT_TOKEN: 'm' });
    expect(asked()).toContain('street-level key');
    dialog.openKeyConfigModal();
    await save({ OPENAI_API_KEY: 'o' });
    expect(said()).toContain('Only the server can use OPENAI_API_KEY: paste it under POWER UP, too.');
    expect(settingsOpened).toHaveBeenCalledOnce();
  });

  test('a key that the browser would not store is not "saved", and stays in its field', async () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
      throw new DOMException('Full', 'QuotaExceededError');
    });
    await save({ GOOGLE_MAPS_API_KEY: 'g2' });
    expect(said()).toBe('This browser is blocking storage, so GOOGLE_MAPS_API_KEY could not be saved.');
    expect([isOpen(), input('GOOGLE_MAPS_API_KEY').value]).toEqual([true, 'g2']);
    expect(GoogleMaps.defaultApiKey).not.toBe('g2');
    expect(heard).not.toHaveBeenCalled();
  });

  test('clearing takes every key, also the one without a card', async () => {
    keyStore.setKey('OPENSKY_CLIENT_SECRET', 's');
    keyStore.setKey('TOMTOM_API_KEY', 't');
    vi.mocked(confirm).mockReturnValueOnce(false);
    await userEvent.click(find('#zlm-config-clear-all'));
    expect(localStorage).toHaveLength(2);
    await userEvent.click(find('#zlm-config-clear-all'));
    expect(localStorage).toHaveLength(0);
    expect(isOpen()).toBe(true);
  });
});
