import { afterEach, expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { findCollisions, pageMarkup } from '../../page/testing/testPage.ts';
import { PanelChrome } from './panelChrome.ts';

const rows = '<div style="height: 40px">Row</div>';

/** Until the layout is done and its columns have arrived. */
async function settle(): Promise<void> {
  for (let frame = 0; frame < 5; frame++) await new Promise(requestAnimationFrame);
  const moves = document.getAnimations().filter((animation) => animation instanceof CSSTransition);
  await Promise.allSettled(moves.map(({ finished }) => finished));
}

let chrome: PanelChrome;
afterEach(() => chrome.destroy());

test.each([
  [390, 844],
  [768, 1024],
  [1024, 768],
  [1280, 640],
  [844, 390],
  [667, 375],
  [1440, 900],
  [3840, 2160],
])('with everything open, nothing on a page of %i by %i pixels covers anything else', async (width, height) => {
  localStorage.clear();
  await page.viewport(width, height);
  document.body.innerHTML = pageMarkup;
  const find = (id: string) => document.getElementById(id)!;
  find('loading-screen').remove();
  find('data-toggles').innerHTML = rows.repeat(40);
  find('map-stack-chips').innerHTML = '<button class="map-stack-chip">Google 3D</button>'.repeat(5);
  find('weather-panel').hidden = false;
  find('weather-panel').querySelector('.panel-body')!.innerHTML = rows.repeat(4);
  find('global-loading-status').hidden = false;
  find('global-loading-label').textContent = 'LOADING LIVE DATA';
  find('key-setup-chip').hidden = false;
  chrome = new PanelChrome();
  chrome.initPanelChrome();
  for (const id of ['weather-panel', 'pp-toggles', 'data-panel']) chrome.setPanelCollapsed(id, false);
  // On a phone that is a sheet over the others.
  const isSmallPage = width <= 720 || height <= 600;
  if (!isSmallPage) chrome.setCommandDockPanelPinState('control-panel', true);
  await settle();

  const regions = document.querySelectorAll(
    '#title-bar, #top-center-actions, #global-loading-status, #command-dock, .dock-pinned > .dock-popover-content, #key-setup-chip, .stacks [data-panel-id]:not(.collapsed)',
  );
  const shown = [...regions].filter((region) => region.checkVisibility({ visibilityProperty: true }));
  const seen = !isSmallPage ? shown : shown.filter(({ id }) => id !== 'key-setup-chip');
  expect(findCollisions(seen)).toEqual([]);
  expect(find('data-panel').getBoundingClientRect().height).toBeGreaterThan(120);
});
