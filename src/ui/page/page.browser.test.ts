import { beforeEach, describe, expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { findCollisions, pageMarkup } from './testing/testPage.ts';

const element = (id: string) => document.getElementById(id)!;
const row = '<div class="data-toggle-row"><div class="data-name">Live Flights</div></div>';
const chips = ['Google 3D', 'Bing Aerial ION', 'Bing Labels ION', 'Esri Satellite', 'OSM'].map(
  (label) => `<button class="map-stack-chip">${label}</button>`,
);

/** The page as it stands once everything has filled its region. */
beforeEach(() => {
  document.body.innerHTML = pageMarkup;
  element('data-toggles').innerHTML = row.repeat(30);
  element('map-stack-chips').innerHTML = chips.join('');
  element('global-loading-status').hidden = false;
  element('global-loading-label').textContent = 'LOADING LIVE DATA';
  element('key-setup-chip').hidden = false;
  element('loading-screen').classList.add('hidden');
});

describe.each([
  [390, 844],
  [768, 1024],
  [1024, 768],
  [1440, 900],
  [3840, 2160],
])('at %i by %i pixels', (width, height) => {
  beforeEach(() => page.viewport(width, height));

  test('no region leaves the page or covers another', async () => {
    const regions = [
      'title-bar',
      'top-center-actions',
      'global-loading-status',
      'data-panel',
      'command-dock',
      'key-setup-chip',
    ];
    if (width <= 720) element('data-panel').classList.add('collapsed');
    for (const id of regions) expect(element(id).checkVisibility(), `${id} is shown`).toBe(true);
    // The window takes its new size a moment later.
    await expect.poll(() => findCollisions(regions.map(element))).toEqual([]);
  });

  test('an open panel leaves the upper half of a phone to the globe', () => {
    const panel = element('data-panel').getBoundingClientRect();
    const list = element('data-toggles');
    expect(panel.bottom).toBeLessThanOrEqual(height);
    expect(list.scrollHeight > list.clientHeight || list.clientHeight > 1000).toBe(true);
    if (width <= 720) expect(panel.top).toBeGreaterThan(height * 0.4);
  });
});

test('every icon is drawn, none is spelt out', async () => {
  await document.fonts.load('20px "Material Symbols Outlined"');
  const icons = [...document.querySelectorAll<HTMLElement>('.icon')];
  expect(icons.length).toBeGreaterThan(5);
  expect(icons.filter((icon) => icon.scrollWidth > icon.clientWidth).map((icon) => icon.textContent)).toEqual([]);
  icons[0]!.textContent = 'no_such_icon';
  expect(icons[0]!.scrollWidth).toBeGreaterThan(icons[0]!.clientWidth);
});

test('ids are unique, references lead somewhere and every control has a name', () => {
  const ids = [...document.querySelectorAll('[id]')].map(({ id }) => id);
  expect(ids.filter((id, at) => ids.indexOf(id) !== at)).toEqual([]);
  for (const attribute of ['aria-labelledby', 'aria-describedby', 'aria-controls', 'data-collapse-target']) {
    for (const holder of document.querySelectorAll(`[${attribute}]`))
      expect(ids).toEqual(expect.arrayContaining(holder.getAttribute(attribute)!.split(' ')));
  }
  for (const button of document.querySelectorAll('button')) {
    expect(button.ariaLabel || button.textContent!.trim(), button.outerHTML).not.toBe('');
  }
});
