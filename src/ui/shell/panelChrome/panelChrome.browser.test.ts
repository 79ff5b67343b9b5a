import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import dock from '../../commandDock/commandDock.html?raw';
import { PanelChrome, type PanelChromeOptions } from './panelChrome.ts';
import '../../page/page.css';

const panel = (id: string, rows: number, inner = '') => `
  <section class="panel panel-collapsible" id="${id}" data-panel-id="${id}"><div class="panel-inner">
    <header class="panel-header">
      <h2 class="panel-title">${id}</h2><input aria-label="Filter">
      <button class="panel-collapse-btn" data-collapse-target="${id}"></button>
    </header>
    <div class="panel-body">${'<div style="height: 40px">Row</div>'.repeat(rows)}${inner}</div>
  </div></section>`;

const markup = `
  <header id="title-bar"><h1>Zelmora</h1></header>
  <div class="stacks">
    <aside id="left-panel-stack">${panel('data-panel', 4)}${panel('scene-panel', 3)}</aside>
    <aside id="right-context-rail" class="opens-left">
      ${panel('pp-toggles', 5)}${panel('tides-panel', 4)}
      ${panel('global-context-panel', 3, panel('radio-panel', 2))}
    </aside>
  </div>
  ${dock}`;

const hud = { visible: false, variant: 'tactical', getVariant: () => hud.variant };
const links = { claimRestoreLane: vi.fn(), onPanelStateChange: vi.fn() };
let chrome: PanelChrome;

const element = (id: string) => document.getElementById(id)!;
const openPanels = () =>
  [...document.querySelectorAll('[data-panel-id]:not(.collapsed)')].map(({ id }) => id.replace('-panel', ''));
const box = (id: string) => element(id).getBoundingClientRect();

/** Long enough for a layout, and for the one it may ask for. */
async function settle(): Promise<void> {
  for (let frame = 0; frame < 4; frame++) await new Promise(requestAnimationFrame);
}

async function start(options: PanelChromeOptions = {}): Promise<void> {
  chrome?.destroy();
  document.body.innerHTML = markup;
  chrome = new PanelChrome({ readHud: () => hud, readShareLinks: () => links, ...options });
  chrome.initPanelChrome();
  await settle();
}

beforeEach(async () => {
  localStorage.clear();
  vi.clearAllMocks();
  Object.assign(hud, { visible: false, variant: 'tactical' });
  delete document.documentElement.dataset.uiTheme;
  await page.viewport(1440, 900);
  await start();
});

afterEach(() => chrome.destroy());

describe('opening and closing', () => {
  test('by its button, its title and Escape, but not by a field in its title', async () => {
    const title = element('data-panel').querySelector<HTMLElement>('.panel-title')!;
    const button = element('data-panel').querySelector<HTMLElement>('.panel-collapse-btn')!;
    title.click();
    expect(openPanels()).not.toContain('data');
    expect(button).toMatchObject({ ariaExpanded: 'false', ariaLabel: 'Expand data-panel' });
    element('data-panel').click();
    element('data-panel').querySelector('input')!.click();
    expect(openPanels()).toContain('data');

    element('data-panel').querySelector('input')!.focus();
    await userEvent.keyboard('{Escape}');
    expect(openPanels()).not.toContain('data');
    expect(document.activeElement).toBe(button);
    expect(links.claimRestoreLane).toHaveBeenCalledWith('panel', 'data-panel');
  });

  test('a panel inside another answers for itself, and brings the other along', () => {
    element('radio-panel').querySelector<HTMLElement>('.panel-title')!.click();
    expect(openPanels()).not.toContain('radio');
    expect(openPanels()).toContain('global-context');
    chrome.setPanelCollapsed('global-context-panel', true);
    chrome.setPanelCollapsed('radio-panel', false);
    expect(openPanels()).toContain('global-context');
  });

  test('comes back at the next visit, unless that shows a shared view', async () => {
    expect(openPanels()).not.toContain('pp-toggles');
    chrome.setPanelCollapsed('pp-toggles', false, { explicit: true });
    chrome.setPanelCollapsed('data-panel', true, { explicit: true });
    chrome.setPanelCollapsed('scene-panel', true, { persist: false });
    await start();
    expect(openPanels()).toEqual(expect.arrayContaining(['pp-toggles', 'scene']));
    expect(openPanels()).not.toContain('data');
    await start({ readInitialShare: () => ({}) });
    expect(openPanels()).toContain('data');
  });

  test('says once that positions of an older layout are gone', async () => {
    const showToast = vi.fn();
    localStorage.clear();
    localStorage.setItem('zelmora.v6.panelPos.data-panel', '{}');
    localStorage.setItem('zelmora.v8.panelPos.cctv-panel', '{}');
    await start({ showToast });
    await start({ showToast });
    expect(showToast.mock.calls).toEqual([['Panel layout updated — positions reset to new defaults']]);
    expect(localStorage.getItem('zelmora.v8.panelPos.cctv-panel')).toBeNull();
  });
});

describe('the dock', () => {
  const toggle = () => element('control-panel').querySelector<HTMLElement>('.dock-tray-toggle')!;
  const pin = () => element('control-panel').querySelector<HTMLElement>('.dock-pin-btn')!;

  test('opens a tray under a resting mouse, and a click on the way there does not close it', async () => {
    await userEvent.hover(toggle());
    await vi.waitFor(() => expect(openPanels()).toContain('control'));
    toggle().click();
    expect(openPanels()).toContain('control');
    await userEvent.hover(element('title-bar'));
    await vi.waitFor(() => expect(openPanels()).not.toContain('control'));
  });

  test('lets the keyboard go on in the tray', async () => {
    element('map-stack-chips').innerHTML =
      '<button class="map-stack-chip">Google 3D</button><button class="map-stack-chip active">OSM</button>';
    toggle().focus();
    await userEvent.keyboard('{Enter}');
    expect(document.activeElement?.textContent).toBe('OSM');
    chrome.setPanelCollapsed('control-panel', true);
    await userEvent.keyboard('{Shift>}{Tab}{/Shift}');
    expect(openPanels()).toContain('control');
    await userEvent.keyboard('{Escape}');
    expect(openPanels()).not.toContain('control');
    expect(document.activeElement).toBe(toggle());
  });

  test('keeps a pinned tray open, and a link carries that', () => {
    chrome.setPanelCollapsed('control-panel', false, { explicit: true });
    pin().click();
    expect(pin().ariaPressed).toBe('true');
    const state = chrome.buildSharePanelState()!;
    expect(state.specs[0]).toEqual({ id: 'control-panel', collapsed: false, pinned: true });
    pin().click();
    expect(openPanels()).not.toContain('control');
    chrome.restorePanelState({ specs: [{ id: 'control-panel', collapsed: true, pinned: true }] });
    expect(openPanels()).toContain('control');
  });
});

describe('the columns', () => {
  test('start level and keep clear of the page around them', async () => {
    chrome.setPanelCollapsed('pp-toggles', false, { explicit: true });
    await settle();
    await vi.waitFor(() => expect(box('right-context-rail').top).toBeCloseTo(box('left-panel-stack').top, 0));
    expect(box('left-panel-stack').top).toBeGreaterThan(box('title-bar').bottom);
    for (const id of ['scene-panel', 'global-context-panel']) expect(box(id).bottom).toBeLessThan(900);
  });

  test('give the room of a low page to the open panels, where they scroll', async () => {
    await page.viewport(1440, 640);
    element('data-panel').querySelector('.panel-body')!.innerHTML = '<p style="height: 2000px">';
    await settle();
    expect(element('left-panel-stack').dataset.layoutMode).toBe('focus');
    const body = element('data-panel').querySelector('.panel-body')!;
    body.scrollTop = 1e6;
    const { scrollTop } = body;
    chrome.schedulePanelLayout();
    await settle();
    expect(scrollTop).toBeGreaterThan(1000);
    expect(body.scrollTop).toBe(scrollTop);
    await vi.waitFor(() => expect(box('scene-panel').bottom).toBeLessThan(640));
  });

  test('open a list that was short of room to its full height', async () => {
    const body = element('scene-panel').querySelector('.panel-body')!;
    body.innerHTML =
      '<div style="min-height: 60px; max-height: 200px; overflow-y: auto"><p style="height: 2000px"></div>';
    Object.assign((body as HTMLElement).style, { display: 'flex', flexDirection: 'column' });
    element('scene-panel').style.setProperty('--left-panel-allocated-height', '120px');
    chrome.schedulePanelLayout();
    await settle();
    expect(body.firstElementChild!.clientHeight).toBe(200);
  });

  test.each(['tactical', 'operator'])('come to rest when they lack room under the %s HUD', async (variant) => {
    Object.assign(hud, { visible: true, variant });
    element('data-panel').querySelector('.panel-body')!.innerHTML = '<p style="height: 400px">';
    element('scene-panel').querySelector('.panel-body')!.innerHTML = '<p style="min-height: 4000px">';
    await settle();
    chrome.setPanelCollapsed('data-panel', true, { explicit: true });
    chrome.setPanelCollapsed('data-panel', false, { explicit: true });
    await settle();
    expect(openPanels().filter((id) => id === 'data' || id === 'scene')).toEqual(['data']);
    expect(chrome.buildSharePanelState()!.specs).toContainEqual({ id: 'scene-panel', collapsed: false });

    const changes = vi.fn();
    const observer = new MutationObserver(changes);
    observer.observe(element('left-panel-stack'), { subtree: true, attributes: true, childList: true });
    for (let round = 0; round < 5; round++) await settle();
    observer.disconnect();
    expect(changes).not.toHaveBeenCalled();

    chrome.setPanelCollapsed('data-panel', true, { explicit: true });
    await settle();
    expect(openPanels()).toContain('scene');
  });

  test('show one panel of the rail at a time under the cyber HUD', async () => {
    chrome.setPanelCollapsed('pp-toggles', false);
    Object.assign(hud, { visible: true, variant: 'cyber' });
    document.documentElement.dataset.uiTheme = 'cyber';
    chrome.scheduleAdaptivePanelLayout();
    await settle();
    const rail = () => openPanels().filter((id) => ['pp-toggles', 'tides', 'global-context'].includes(id));
    expect(rail()).toEqual(['pp-toggles']);
    chrome.setPanelCollapsed('radio-panel', false, { explicit: true });
    await settle();
    expect(rail()).toEqual(['global-context']);
    hud.variant = 'operator';
    chrome.scheduleAdaptivePanelLayout();
    await settle();
    expect(rail()).toEqual(['tides', 'global-context']);
  });
});

test('a phone shows one panel at a time, and none at first', async () => {
  await page.viewport(390, 844);
  await start();
  expect(openPanels().filter((id) => id !== 'radio')).toEqual([]);
  chrome.setPanelCollapsed('data-panel', false, { explicit: true });
  chrome.setPanelCollapsed('control-panel', false, { explicit: true });
  expect(openPanels()).not.toContain('data');
  chrome.restorePanelState({ specs: ['data-panel', 'scene-panel'].map((id) => ({ id, collapsed: false })) });
  await settle();
  expect(openPanels().filter((id) => id !== 'radio')).toEqual(['scene']);
  await page.viewport(1440, 900);
  await settle();
  expect(openPanels()).toEqual(expect.arrayContaining(['data', 'scene']));
});

test('a panel closes with its layer, where a keyboard can open it again, and that is not remembered', async () => {
  Object.assign(hud, { visible: true, variant: 'tactical' });
  for (const id of ['tides-panel', 'pp-toggles'])
    chrome.setPanelCollapsed(id, id !== 'tides-panel', { explicit: true });
  chrome.setPanelCollapsed('global-context-panel', true);
  await settle();
  element('tides-panel').querySelector('input')!.focus();
  expect([chrome.withdrawPanel('tides-panel'), chrome.withdrawPanel('tides-panel')]).toEqual([true, false]);
  expect(document.activeElement).toBe(element('tides-panel').querySelector('.panel-collapse-btn'));
  chrome.offerPanel('tides-panel');
  expect(openPanels()).toContain('tides');
  await userEvent.hover(element('tides-panel'));
  expect(chrome.withdrawPanel('tides-panel')).toBe(false);
  await userEvent.unhover(element('tides-panel'));
});

test('a panel opens for its layer unless the user once closed it, but never by itself on a phone', async () => {
  const offer = async (options?: PanelChromeOptions) => {
    await start(options);
    chrome.setPanelCollapsed('tides-panel', true, { persist: false });
    chrome.offerPanel('tides-panel');
    return openPanels().includes('tides');
  };
  expect(await offer()).toBe(true);
  // Every reload counts as a shared view.
  expect(await offer({ readInitialShare: () => ({}) })).toBe(true);
  await page.viewport(844, 390);
  expect(await offer()).toBe(false);
  await page.viewport(1440, 900);
  chrome.setPanelCollapsed('tides-panel', false, { explicit: true });
  chrome.setPanelCollapsed('tides-panel', true, { explicit: true });
  expect(await offer()).toBe(false);
});

test('the cockpit clears the view and gives it back as it was', () => {
  const cockpit = {
    active: true,
    contextCollapsed: true,
    setContextCollapsed(collapsed: boolean) {
      this.contextCollapsed = collapsed;
    },
    setSignalCollapsed: vi.fn(),
    scheduleContextLayout: vi.fn(),
  };
  chrome.destroy();
  chrome = new PanelChrome({ readCockpit: () => cockpit });
  chrome.setPanelCollapsed('global-context-panel', true);
  const before = openPanels();
  chrome.enterCockpit();
  expect(openPanels()).toEqual([]);
  expect(cockpit.contextCollapsed).toBe(false);
  chrome.setPanelCollapsed('data-panel', false, { explicit: true });
  expect(cockpit.contextCollapsed).toBe(true);
  chrome.setPanelCollapsed('data-panel', true, { explicit: true });
  expect(cockpit.contextCollapsed).toBe(false);
  chrome.exitCockpit();
  expect(openPanels()).toEqual(before);
});
