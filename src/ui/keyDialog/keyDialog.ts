import { GoogleMaps, Ion } from '@cesium/engine';
import type { SetupStatus } from '../../../contract/keySetupCore.ts';
import { version } from '../../../package.json';
import { dropKeylessMapFromHash } from '../../app/keys/keylessMap.ts';
import { KEY_NAMES, type KeyName, type KeyStore } from '../../app/keys/keyStore.ts';
import type { MapStackState } from '../../app/mapStacks/mapStackState.ts';
import { element } from '../../lib/element.ts';
import { createFocusTrap } from '../../lib/focusTrap.ts';
import { buildKeyCard } from './keyCard.ts';
import { KEY_CATALOGUE } from './keyCatalogue.ts';
import styles from './keyDialog.css?inline';
import markup from './keyDialog.html?raw';
import { describeSave } from './saveNotice.ts';

declare global {
  interface WindowEventMap {
    'zlm:keys-updated': CustomEvent<{ changedKeys: readonly KeyName[] }>;
  }
}

export interface KeyDialogOptions {
  keyStore: KeyStore;
  /** Tells what really draws the globe: a key alone draws nothing. */
  mapStacks: { getState(): MapStackState; subscribe(listener: () => void): () => void };
  reload?: () => void;
  /** Names the keys that the server holds. */
  readServerKeys?: () => Promise<readonly string[]>;
}

export interface KeyDialog {
  /** Puts the dialog into the page, hidden. */
  buildKeyConfigModal(): void;
  openKeyConfigModal(): void;
  closeKeyConfigModal(): void;
}

/** The place to paste, test, save and clear the provider keys that this browser keeps. */
export function createKeyDialog({
  keyStore,
  mapStacks,
  reload = () => location.reload(),
  readServerKeys = fetchServerKeys,
}: KeyDialogOptions): KeyDialog {
  const backdrop = document.createRange().createContextualFragment(markup).firstElementChild as HTMLElement;
  const part = <Type extends HTMLElement>(selector: string) => backdrop.querySelector<Type>(selector)!;
  const dialog = part('.zlm-config-dialog');
  const focusTrap = createFocusTrap({ root: dialog, isActive: () => !backdrop.hidden, onEscape: closeKeyConfigModal });

  part('#zlm-config-version').textContent = `v${version}`;
  part('#zlm-config-close').addEventListener('click', closeKeyConfigModal);
  part('#zlm-config-cancel').addEventListener('click', closeKeyConfigModal);
  part('#zlm-config-save').addEventListener('click', saveKeyConfig);
  part('#zlm-config-clear-all').addEventListener('click', clearUserKeys);
  closeOnClickBeside();
  mapStacks.subscribe(refreshKeyConfigStatus);

  function buildKeyConfigModal(): void {
    if (backdrop.isConnected) return;
    document.head.append(element('style', { id: 'zlm-config-styles' }, styles));
    document.body.append(backdrop);
  }

  function openKeyConfigModal(): void {
    buildKeyConfigModal();
    renderKeyCards();
    refreshKeyConfigStatus();
    focusTrap.activate();
    backdrop.hidden = false;
    dialog.focus();
  }

  function closeKeyConfigModal(): void {
    backdrop.hidden = true;
    focusTrap.deactivate({ restoreFocus: true });
  }

  function renderKeyCards(): void {
    const names = Object.keys(KEY_CATALOGUE) as (keyof typeof KEY_CATALOGUE)[];
    const options = {
      keyStore,
      serverKeys: readServerKeys(),
      openProviderSettings: providerSettingsChip() && openProviderSettings,
    };
    part('#zlm-config-body').replaceChildren(
      ...names.map((keyName) => buildKeyCard(keyName, KEY_CATALOGUE[keyName], options)),
    );
  }

  function openProviderSettings(): void {
    closeKeyConfigModal();
    providerSettingsChip()?.click();
  }

  function refreshKeyConfigStatus(): void {
    const { activeId, activeStack, hasCesiumIonToken } = mapStacks.getState();
    const status = part('#zlm-engine-status');
    const terrain = hasCesiumIonToken ? '' : ' + RE:EARTH (FREE)';
    const isGoogle = activeId === 'photoreal';
    status.className = isGoogle ? 'ok' : 'free';
    if (isGoogle) status.textContent = '● GOOGLE 3D TILES';
    else if (activeStack) status.textContent = `● ${activeStack.label.toUpperCase()}${terrain}`;
  }

  function saveKeyConfig(): void {
    const edited = Object.values(KEY_NAMES).flatMap((keyName) => {
      const value = part<HTMLInputElement>(`#input-${keyName}`)?.value.trim();
      return value === undefined || value === keyStore.getKey(keyName) ? [] : [{ keyName, value }];
    });
    const stored = edited.filter(({ keyName, value }) => keyStore.setKey(keyName, value));
    for (const { keyName, value } of stored) handToEngine(keyName, value);

    const changed = stored.map(({ keyName }) => keyName);
    const added = stored.filter(({ value }) => value).map(({ keyName }) => keyName);
    const refused = edited.map(({ keyName }) => keyName).filter((keyName) => !changed.includes(keyName));
    if (refused.length === 0) closeKeyConfigModal(); // else the fields keep what could not be stored
    if (edited.length === 0) return;
    if (changed.length > 0) {
      window.dispatchEvent(new CustomEvent('zlm:keys-updated', { detail: { changedKeys: changed } }));
    }

    const { text, asksForReload, needsProviderSettings } = describeSave({ changed, refused, added });
    if (!asksForReload) {
      alert(text);
    } else if (confirm(text)) {
      if (added.includes(KEY_NAMES.GOOGLE_MAPS)) dropKeylessMapFromHash();
      reload();
      return;
    }
    if (needsProviderSettings) providerSettingsChip()?.click();
  }

  function clearUserKeys(): void {
    if (!confirm('Clear all saved personal API keys and revert to open-source defaults?')) return;
    const refused = Object.values(KEY_NAMES).filter((keyName) => !keyStore.removeKey(keyName));
    renderKeyCards();
    refreshKeyConfigStatus();
    if (refused.length > 0) alert('This browser is blocking storage, so the keys could not be cleared.');
  }

  /** A drag that began in a field, to select its text, may end out here. */
  function closeOnClickBeside(): void {
    let beganInside = false;
    backdrop.addEventListener('pointerdown', ({ target }) => {
      beganInside = target !== backdrop;
    });
    backdrop.addEventListener('click', ({ target }) => {
      if (target === backdrop && !beganInside) closeKeyConfigModal();
    });
  }

  return { buildKeyConfigModal, openKeyConfigModal, closeKeyConfigModal };
}

/** It leaves the page where the server's keys can't be changed. */
const providerSettingsChip = () => document.getElementById('key-setup-chip');

/** None where the server won't tell, as on other machines. */
async function fetchServerKeys(): Promise<string[]> {
  try {
    const { keys }: SetupStatus = await (await fetch('/api/setup/status')).json();
    return keys.flatMap(({ set, envVars }) => (set ? envVars : []));
  } catch {
    return [];
  }
}

function handToEngine(keyName: KeyName, key: string): void {
  if (keyName === KEY_NAMES.CESIUM_ION) Ion.defaultAccessToken = key;
  if (keyName !== KEY_NAMES.GOOGLE_MAPS) return;
  GoogleMaps.defaultApiKey = key || undefined;
  window.__GOOGLE_MAPS_API_KEY__ = key || undefined;
}
