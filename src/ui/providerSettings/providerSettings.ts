import type { ProviderKeyStatus, SetupStatus } from '../../../contract/keySetupCore.ts';
import { messageOf } from '../../../contract/messageOf.ts';
import { keepKeylessMapOutOfHash } from '../../app/keys/keylessMap.ts';
import { defaultFetch } from '../../app/sources/liveSource.ts';
import { afterTransition } from '../../lib/afterTransition.ts';
import { createFocusTrap } from '../../lib/focusTrap.ts';
import { isTopmost } from '../../lib/isTopmost.ts';
import { isCyberTheme } from '../../overlay/sonar/sonarActivity.ts';
import { createCloudVoiceAuth } from './cloudVoiceAuth.ts';
import { buildProviderKeyRow } from './providerKeyRow.ts';

export interface ProviderSettingsOptions {
  fetchImpl?: typeof fetch;
  /** Its end takes the panel out of the page. */
  signal?: AbortSignal;
}

export interface ProviderSettings {
  open(): void;
  close(): void;
  render(status: SetupStatus): void;
  destroy(): void;
}

interface SaveAnswer {
  readonly ok?: boolean;
  readonly error?: string | null;
  readonly status: SetupStatus;
}

const HIDE_AFTER_MS = 400;

/**
 * Lets the user give the companion server its provider keys. Where the server doesn't offer that, the panel leaves the
 * page and the result is null.
 */
export async function createProviderSettings({
  fetchImpl = defaultFetch,
  signal: outerSignal,
}: ProviderSettingsOptions = {}): Promise<ProviderSettings | null> {
  const chip = document.getElementById('key-setup-chip');
  const panel = document.getElementById('key-setup');
  if (!chip || !panel || panel.dataset.initialized === 'true') return null;
  panel.dataset.initialized = 'true';

  const lifetime = new AbortController();
  const { signal } = lifetime;
  const request = (path: string, init?: RequestInit) => fetchImpl(path, { cache: 'no-store', ...init, signal });
  const settings = bindPanel(chip, panel, request, lifetime);
  outerSignal?.addEventListener('abort', settings.destroy, { signal });
  if (outerSignal?.aborted) settings.destroy();

  const status = await request('/api/setup/status')
    .then((response): Promise<SetupStatus> | null => (response.ok ? response.json() : null))
    .catch(() => null);
  if (!status?.keys) settings.destroy();
  if (!status || signal.aborted) return null;
  settings.render(status);
  if (new URLSearchParams(location.search).get('setup') === '1') settings.open();
  return settings;
}

function bindPanel(
  chip: HTMLElement,
  panel: HTMLElement,
  request: (path: string, init?: RequestInit) => Promise<Response>,
  lifetime: AbortController,
): ProviderSettings {
  const { signal } = lifetime;
  const part = (name: string) => panel.querySelector<HTMLElement>(`[data-key-setup-${name}]`)!;
  const [rows, saveButton, statusLine] = [part('rows'), part('apply'), part('status')];
  const firstText = statusLine.textContent;
  const cloudVoiceAuth = createCloudVoiceAuth({ request, say, signal });
  const focusTrap = createFocusTrap({ root: panel, isActive: () => isOpen && isTopmost(panel), onEscape: close });
  let isOpen = false;
  let isSaving = false;
  let stopHiding = () => {};

  chip.addEventListener('click', open, { signal });
  part('close').addEventListener('click', close, { signal });
  saveButton.addEventListener('click', saveFields, { signal });
  const themeWatch = new MutationObserver(() => placeProviderSettingsChip(chip, panel));
  themeWatch.observe(document.documentElement, { attributeFilter: ['data-ui-theme'] });
  placeProviderSettingsChip(chip, panel);

  function open(): void {
    if (isOpen || signal.aborted) return;
    isOpen = true;
    stopHiding();
    focusTrap.activate();
    panel.hidden = false;
    requestAnimationFrame(() => {
      if (!isOpen) return;
      panel.classList.add('visible');
      rows.querySelector('input')?.focus({ preventScroll: true });
    });
  }

  function close(): void {
    if (!isOpen) return;
    isOpen = false;
    panel.classList.remove('visible');
    stopHiding = afterTransition(panel, HIDE_AFTER_MS, () => {
      panel.hidden = true;
    });
    statusLine.textContent = firstText;
    focusTrap.deactivate({ restoreFocus: true });
  }

  function say(text: string): void {
    if (!signal.aborted) statusLine.textContent = text;
  }

  function render(status: SetupStatus): void {
    if (signal.aborted) return;
    const { keys, setCount = 0, total = 0 } = status;
    const label = projectKeysLabel(total - setCount);
    (chip.querySelector('[data-key-setup-chip-label]') ?? chip).textContent = label;
    chip.title = chip.ariaLabel = `Project keys: ${label}`;
    chip.hidden = setCount >= total;
    rows.replaceChildren(...keys.map((row) => buildProviderKeyRow(row, { remove })));
    rows.querySelector('[data-key-id="openai"]')?.append(cloudVoiceAuth);
  }

  function saveFields(): void {
    if (isSaving) return;
    const changes = collectKeyFieldValues(rows);
    if (Object.keys(changes).length > 0) save(changes, 'Saved to');
    else say('Paste at least one key first.');
  }

  function remove({ envVars }: ProviderKeyStatus): void {
    if (isSaving || !confirm('Remove this key from your saved configuration?')) return;
    save(Object.fromEntries(envVars.map((name) => [name, null])), 'Removed from');
  }

  async function save(changes: Readonly<Record<string, string | null>>, verb: string): Promise<void> {
    isSaving = true;
    saveButton.ariaDisabled = 'true';
    say('Saving…');
    try {
      const response = await request('/api/setup/keys', {
        method: 'POST',
        headers: { 'content-type': 'application/json' },
        body: JSON.stringify(changes),
      });
      const answer: SaveAnswer | null = await response.json().catch(() => null);
      if (!response.ok || !answer?.ok) return say(answer?.error || `Save failed (${response.status}).`);
      // Also for a key that replaces one: while the old one was wrong, the user could choose only keyless maps.
      if (changes.GOOGLE_MAPS_API_KEY) keepKeylessMapOutOfHash(signal);
      showSaved(answer.status, verb);
    } catch (error) {
      say(`Save failed: ${messageOf(error)}`);
    } finally {
      isSaving = false;
      saveButton.ariaDisabled = 'false';
    }
  }

  function showSaved(status: SetupStatus, verb: string): void {
    render(status);
    const place = status.store === 'pinokio-environment' ? 'your app configuration' : 'your local .env';
    say(`${verb} ${place}. Restarting — this page reloads itself.`);
  }

  function destroy(): void {
    lifetime.abort();
    themeWatch.disconnect();
    focusTrap.destroy();
    chip.remove();
    panel.remove();
  }

  return { open, close, render, destroy };
}

function projectKeysLabel(waiting: number): string {
  if (waiting <= 0) return 'POWERED UP';
  return `POWER UP · ${waiting} ${waiting === 1 ? 'KEY' : 'KEYS'} WAITING`;
}

/** What was typed or pasted, by key name. */
function collectKeyFieldValues(rows: HTMLElement): Record<string, string> {
  const fields = [...rows.querySelectorAll<HTMLInputElement>('[data-key-name]')];
  return Object.fromEntries(
    fields.map((field) => [field.dataset.keyName!, field.value.trim()]).filter(([, value]) => value),
  );
}

/** In the cyber theme the chip belongs to the bar at the top, otherwise it stands before its panel. */
function placeProviderSettingsChip(chip: HTMLElement, panel: HTMLElement): void {
  const bar = document.getElementById('top-center-actions');
  if (isCyberTheme() && bar) bar.append(chip);
  else panel.before(chip);
}
