import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import type { ProviderKeyStatus, SetupStatus } from '../../../contract/keySetupCore.ts';
import { readVoiceCloudAuth, writeVoiceCloudAuth } from '../../app/keys/voiceCloudAuth.ts';
import markup from './providerSettings.html?raw';
import { createProviderSettings, type ProviderSettings } from './providerSettings.ts';
import '../page/page.css';

const row = (id: string, envVar: string, rest: Partial<ProviderKeyStatus> = {}): ProviderKeyStatus => ({
  id,
  title: id.toUpperCase(),
  unlocks: 'More',
  getUrl: 'https://keys.example/',
  envVars: [envVar],
  tier: 'free',
  set: false,
  ...rest,
});
const STATUS: SetupStatus = {
  keys: [
    row('google-maps', 'GOOGLE_MAPS_API_KEY', { tier: 'metered', clientExposed: true }),
    row('openai', 'OPENAI_API_KEY', { set: true, managed: 'file' }),
    row('firms', 'FIRMS_MAP_KEY', { set: true, managed: 'external' }),
  ],
  setCount: 9,
  total: 10,
  store: 'env-file',
};

/** What the companion server answers, by path; a list is answered one by one. */
let answers: Record<string, Response | Response[]> = {};
const fetchImpl = vi.fn<typeof fetch>(async (path, init) => {
  init?.signal?.throwIfAborted();
  const answer = answers[String(path)];
  const response = Array.isArray(answer) ? (answer.length > 1 ? answer.shift() : answer[0]) : answer;
  if (!response) throw new TypeError('Failed to fetch');
  return response.clone();
});
const posts = () =>
  fetchImpl.mock.calls.flatMap(([path, init]) => (init?.method === 'POST' ? [[path, init.body ?? null]] : []));

let settings: ProviderSettings | null = null;
const find = <Type extends HTMLElement>(selector: string) => document.querySelector<Type>(selector)!;
const said = () => find('[data-key-setup-status]').textContent;
const field = (name: string) => find<HTMLInputElement>(`[data-key-name="${name}"]`);

async function start(status: Response = Response.json(STATUS)) {
  answers = { '/api/setup/status': status };
  settings = await createProviderSettings({ fetchImpl });
}

beforeEach(() => {
  document.body.innerHTML = `<div id="top-center-actions"></div>${markup}`;
  localStorage.clear();
  fetchImpl.mockClear();
  vi.spyOn(window, 'confirm').mockReturnValue(true);
});
afterEach(() => {
  settings?.destroy();
  vi.restoreAllMocks();
  vi.useRealTimers();
  history.replaceState(null, '', '#');
  delete document.documentElement.dataset.uiTheme;
});

describe('the panel', () => {
  test('leaves the page where the server offers no set-up', async () => {
    await start(new Response('<html>'));
    expect(settings).toBeNull();
    expect(document.querySelector('#key-setup, #key-setup-chip')).toBeNull();
  });

  test('opens by its chip, keeps the focus, and closes by Escape', async () => {
    await start();
    expect(await createProviderSettings({ fetchImpl })).toBeNull();
    const chip = find('#key-setup-chip');
    expect(chip.textContent!.trim()).toContain('POWER UP · 1 KEY WAITING');
    await userEvent.click(chip);
    await vi.waitFor(() => expect(document.activeElement).toBe(field('GOOGLE_MAPS_API_KEY')));
    await userEvent.keyboard('{Escape}');
    expect(document.activeElement).toBe(chip);
    await vi.waitFor(() => expect(find('#key-setup').checkVisibility()).toBe(false));
    settings!.render({ ...STATUS, setCount: 10 });
    expect(chip.checkVisibility()).toBe(false);
  });

  test('leaves Escape to a dialog that lies over it', async () => {
    await start();
    settings!.open();
    await vi.waitFor(() => expect(find('#key-setup').className).toContain('visible'));
    document.body.insertAdjacentHTML('beforeend', '<div id="over" style="position:fixed;inset:0;z-index:999"></div>');
    await userEvent.keyboard('{Escape}');
    expect(find('#key-setup').className).toContain('visible');
  });

  test('offers fields only for keys that belong to this app', async () => {
    await start();
    expect(field('FIRMS_MAP_KEY')).toBeNull();
    expect(find('[data-key-id="firms"] .btn')).toBeNull();
    expect(field('OPENAI_API_KEY').placeholder).toBe('OPENAI_API_KEY saved — paste to replace');
    expect(find('[data-key-id="openai"] .danger').textContent).toBe('REMOVE');
  });

  test('puts its chip where the theme wants it', async () => {
    await start();
    const home = () => find('#key-setup-chip').parentElement!.id;
    document.documentElement.dataset.uiTheme = 'cyber';
    await vi.waitFor(() => expect(home()).toBe('top-center-actions'));
    delete document.documentElement.dataset.uiTheme;
    await vi.waitFor(() => expect(find('#key-setup-chip').nextElementSibling!.id).toBe('key-setup'));
  });
});

describe('saving', () => {
  const saved = (status = STATUS) => Response.json({ ok: true, error: null, status });

  test('sends what was pasted, empties the fields, and makes way for the better map', async () => {
    await start();
    settings!.open();
    await userEvent.click(find('[data-key-setup-apply]'));
    expect(said()).toBe('Paste at least one key first.');
    expect(posts()).toEqual([]);

    history.replaceState(null, '', '#lat=1&map=osm');
    answers['/api/setup/keys'] = saved();
    await userEvent.fill(field('GOOGLE_MAPS_API_KEY'), ' key ');
    await userEvent.click(find('[data-key-setup-apply]'));
    await vi.waitFor(() => expect(said()).toBe('Saved to your local .env. Restarting — this page reloads itself.'));
    expect(posts()).toEqual([['/api/setup/keys', '{"GOOGLE_MAPS_API_KEY":"key"}']]);
    expect(field('GOOGLE_MAPS_API_KEY').value).toBe('');
    expect(location.hash).toBe('#lat=1');
    history.replaceState(null, '', '#lat=2&map=osm'); // the link follows the view
    await vi.waitFor(() => expect(location.hash).toBe('#lat=2'));

    settings!.close();
    expect(said()).toMatch(/^The Google Maps key buys/);
  });

  test('removes a key after asking', async () => {
    await start();
    settings!.open();
    answers['/api/setup/keys'] = saved({ ...STATUS, store: 'pinokio-environment' });
    vi.mocked(confirm).mockReturnValueOnce(false);
    await userEvent.click(find('[data-key-id="openai"] .danger'));
    expect(posts()).toEqual([]);
    await userEvent.click(find('[data-key-id="openai"] .danger'));
    expect(posts()).toEqual([['/api/setup/keys', '{"OPENAI_API_KEY":null}']]);
    await vi.waitFor(() => expect(said()).toMatch(/^Removed from your app configuration\. /));
  });

  test('makes way for the better map when a Google Maps key replaces one, not when it goes', async () => {
    const keys = [row('google-maps', 'GOOGLE_MAPS_API_KEY', { set: true, managed: 'file' })];
    const status = { ...STATUS, keys };
    await start(Response.json(status));
    settings!.open();
    history.replaceState(null, '', '#map=osm');
    answers['/api/setup/keys'] = saved(status);
    await userEvent.click(find('[data-key-id="google-maps"] .danger'));
    await vi.waitFor(() => expect(said()).toMatch(/^Removed from/));
    expect(location.hash).toBe('#map=osm');
    await userEvent.fill(field('GOOGLE_MAPS_API_KEY'), 'key');
    await userEvent.click(find('[data-key-setup-apply]'));
    await vi.waitFor(() => expect(location.hash).toBe(''));
  });

  test.each([
    [
      Response.json({ error: 'The .env file could not be changed.' }, { status: 500 }),
      'The .env file could not be changed.',
    ],
    [new Response('', { status: 502 }), 'Save failed (502).'],
    [undefined, 'Save failed: Failed to fetch'],
  ])('tells why it failed, and keeps what was pasted', async (answer, text) => {
    await start();
    settings!.open();
    if (answer) answers['/api/setup/keys'] = answer;
    await userEvent.fill(field('GOOGLE_MAPS_API_KEY'), 'key');
    await userEvent.click(find('[data-key-setup-apply]'));
    await vi.waitFor(() => expect(said()).toBe(text));
    expect(field('GOOGLE_MAPS_API_KEY').value).toBe('key');
  });
});

describe('the cloud voice sign-in', () => {
  const toggle = () => find<HTMLButtonElement>('.key-setup-voice button');
  const status = (fields: object) => Response.json({ available: false, loginFailed: false, ...fields });
  const STATUS_PATH = '/api/realtime/oauth-status';

  /** Lets seconds pass at once. Answers are read in real time, so each second waits for them. */
  function fakeSeconds() {
    const realTimeout = setTimeout;
    vi.useFakeTimers();
    return async (count: number) => {
      for (let second = 0; second < count; second++) {
        await new Promise((resolve) => realTimeout(resolve, 2));
        await vi.advanceTimersByTimeAsync(1000);
      }
    };
  }

  test('uses a sign-in that exists, and goes back to the key without asking anyone', async () => {
    await start();
    answers[STATUS_PATH] = status({ available: true });
    toggle().click();
    await vi.waitFor(() => expect(readVoiceCloudAuth()).toBe('oauth'));
    expect(toggle().textContent).toBe('USE API KEY');
    fetchImpl.mockClear();
    toggle().click();
    expect(readVoiceCloudAuth()).toBe('api-key');
    expect(fetchImpl).not.toHaveBeenCalled();
  });

  test.each([
    ['completes', status({ available: true }), 'ChatGPT sign-in complete.', 'oauth'],
    ['fails', status({ loginFailed: true, error: 'Denied' }), 'OAuth check failed: Denied', 'api-key'],
    ['never ends', status({}), 'ChatGPT sign-in timed out.', 'api-key'],
  ])('waits for one that %s', async (_, last, text, mode) => {
    writeVoiceCloudAuth('api-key');
    await start();
    answers[STATUS_PATH] = [status({ code: 'CODEX_OAUTH_REAUTH_REQUIRED' }), status({}), last];
    answers['/api/realtime/oauth-login'] = status({});
    const seconds = fakeSeconds();
    toggle().click();
    toggle().click();
    await seconds(150); // two minutes, and what the first answers took
    expect(said()).toContain(text);
    expect(readVoiceCloudAuth()).toBe(mode);
    expect(posts()).toHaveLength(1);
    expect(toggle().ariaDisabled).toBe('false');
  });
});
