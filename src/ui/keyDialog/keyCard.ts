import type { KeyTestResult } from '../../app/keys/keyChecks.ts';
import type { KeyName, KeyStore } from '../../app/keys/keyStore.ts';
import { element } from '../../lib/element.ts';
import { type KeyDescription, SERVER_KEYS } from './keyCatalogue.ts';

type ResultState = 'loading' | 'ok' | 'err' | 'warn';

export interface KeyCardOptions {
  keyStore: KeyStore;
  /** Names the keys that the server holds. */
  serverKeys: Promise<readonly string[]>;
  /** Null where this page may not change the server's keys. */
  openProviderSettings: (() => void) | null;
}

/** Shows one provider key: what it is for, a field to change it, a test, and how to get one. Stores nothing. */
export function buildKeyCard(
  keyName: KeyName,
  entry: KeyDescription,
  { keyStore, serverKeys, openProviderSettings }: KeyCardOptions,
): HTMLElement {
  const isForServer = SERVER_KEYS.includes(keyName);
  let isOnServer = false;
  let hasFailed = false;
  const badge = element('span');
  const input = element('input', {
    id: `input-${keyName}`,
    class: 'field zlm-key-input',
    type: 'password',
    autocomplete: 'off',
    spellcheck: 'false',
    placeholder: `Paste your ${entry.name} here...`,
    'aria-label': entry.name,
  });
  const result = element('p', { id: `result-${keyName}`, class: 'zlm-test-result', role: 'status', hidden: true });
  const guide = buildGuide(keyName, entry);
  const showButton = button('👁', { class: 'btn-icon', title: 'Toggle visibility' }, toggleVisibility);
  const guideButton = button(
    '📖 Guide',
    { class: 'btn', 'aria-expanded': 'false', 'aria-controls': guide.id },
    toggleGuide,
  );

  input.addEventListener('input', showEdit);
  changeTo(keyStore.getKey(keyName));
  void serverKeys.then((names) => {
    isOnServer = names.includes(keyName);
    showBadge();
  });

  return element(
    'section',
    { id: `card-${keyName}`, class: 'zlm-key-card' },
    element('div', { class: 'zlm-key-title' }, element('h3', {}, entry.name), badge),
    element('p', {}, entry.description),
    element(
      'p',
      { class: 'zlm-key-terms' },
      element('span', {}, `Quota: ${entry.freeQuota}`),
      element('span', {}, `Fallback: ${entry.fallback}`),
    ),
    ...(isForServer ? [describeServerKey(openProviderSettings)] : []),
    element(
      'div',
      { class: 'zlm-key-row' },
      element(
        'div',
        { class: 'zlm-key-field' },
        input,
        button('✕', { class: 'btn-icon', title: 'Clear field' }, clear),
        showButton,
      ),
      button('📋 Paste', { class: 'btn', title: 'Paste key from clipboard' }, paste),
      button('🧪 Test', { class: 'btn' }, test),
      guideButton,
    ),
    result,
    guide,
  );

  function changeTo(text: string): void {
    input.value = text.trim();
    showEdit();
  }

  function showBadge(): void {
    const isSet = !isForServer && input.value.trim() !== '';
    badge.className = hasFailed ? 'badge-failed' : isSet || isOnServer ? 'badge-configured' : 'badge-fallback';
    if (hasFailed) badge.textContent = '✕ TEST FAILED';
    else if (isSet) badge.textContent = '● CONFIGURED';
    else badge.textContent = isOnServer ? '● CONFIGURED ON THE SERVER' : '○ KEYLESS FALLBACK';
  }

  function showEdit(): void {
    // The test was of another key.
    hasFailed = false;
    result.hidden = true;
    showBadge();
  }

  function clear(): void {
    changeTo('');
    input.focus();
  }

  function toggleVisibility(): void {
    const isMasked = input.type === 'password';
    input.type = isMasked ? 'text' : 'password';
    showButton.textContent = isMasked ? '🙈' : '👁';
  }

  async function paste(): Promise<void> {
    const text = (await readClipboard()) || prompt('Paste your API Key:', input.value);
    if (text !== null) changeTo(text);
    input.focus();
  }

  function toggleGuide(): void {
    guide.hidden = !guide.hidden;
    guideButton.classList.toggle('active', !guide.hidden);
    guideButton.ariaExpanded = String(!guide.hidden);
  }

  async function test(): Promise<void> {
    const key = input.value;
    if (!key.trim()) return showResult('warn', 'Input is empty. Enter or paste a key to test.');
    showResult('loading', 'Testing connection with provider...');
    const outcome = await keyStore.testKey(keyName, key);
    if (input.value === key) showResult(...describeOutcome(outcome));
  }

  function showResult(state: ResultState, text: string): void {
    hasFailed = state === 'err';
    showBadge();
    result.className = `zlm-test-result result-${state}`;
    result.textContent = text;
    result.hidden = false;
  }
}

function describeOutcome({ ok, untested, message }: KeyTestResult): [ResultState, string] {
  if (untested) return ['warn', message];
  return ok ? ['ok', `✓ ${message}`] : ['err', `✕ ${message}`];
}

function describeServerKey(openProviderSettings: KeyCardOptions['openProviderSettings']): HTMLElement {
  return element(
    'p',
    { class: 'zlm-key-place' },
    element('span', {}, 'Only the server can use this key: it belongs in POWER UP.'),
    openProviderSettings
      ? button('⚡ Open POWER UP', { class: 'btn' }, openProviderSettings)
      : 'Open that on the machine that runs the server.',
  );
}

function buildGuide(keyName: KeyName, { guideSteps, signupUrl }: KeyDescription): HTMLElement {
  return element(
    'div',
    { id: `guide-${keyName}`, class: 'zlm-key-guide', hidden: true },
    element('h4', {}, 'How to get your free key:'),
    element('ol', {}, ...guideSteps.map((step) => element('li', {}, step))),
    element(
      'a',
      { href: signupUrl, target: '_blank', rel: 'noopener noreferrer' },
      `Open Provider Portal ↗ (${new URL(signupUrl).hostname})`,
    ),
  );
}

function button(label: string, attributes: Record<string, string>, onClick: () => unknown): HTMLButtonElement {
  const node = element('button', { type: 'button', 'aria-label': attributes.title, ...attributes }, label);
  node.addEventListener('click', onClick);
  return node;
}

async function readClipboard(): Promise<string> {
  try {
    return ((await navigator.clipboard?.readText()) ?? '').trim();
  } catch (error) {
    console.warn('[KeyConfig] Clipboard readText failed:', error);
    return '';
  }
}
