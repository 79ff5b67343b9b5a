import { Cartesian3 } from '@cesium/engine';
import { afterEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { GlobalContextSnapshot } from '../../../layers/globalContext/snapshots.ts';
import { byId } from '../../../lib/dom.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import { findCollisions } from '../../page/testing/testPage.ts';
import markup from '../cockpit.html?raw';
import type { TrackedAircraftInfo } from '../trackedAircraft.ts';
import { type CockpitContext, CockpitPanels } from './cockpitPanels.ts';
import { bindUtilityPopovers } from './utilityPopovers.ts';

const AIRCRAFT = { layerId: 'flights', icao24: 'aaa111', latitude: 0, longitude: 0, track: 0 } as TrackedAircraftInfo;
const MARKUP = '<img src=x>';
let lifetime: Lifetime;
afterEach(() => lifetime.destroy());

function open() {
  document.body.innerHTML = markup;
  byId('cockpit-hud').hidden = false;
  lifetime = new Lifetime();
  let snapshot: GlobalContextSnapshot | null = null;
  const answers: ((brief: object) => void)[] = [];
  const getBrief = () => new Promise((resolve) => answers.push(resolve));
  const context = { getContextSnapshot: () => snapshot } as CockpitContext;
  const panels = new CockpitPanels({ lifetime, context, regional: { getBrief } });
  panels.open(AIRCRAFT);
  /** The flights stand due east, the first one nearest. */
  function showFlights(...ids: string[]): void {
    const nearest = ids.map((id, index) => ({
      id,
      distanceM: 1_000 * (index + 1),
      position: Cartesian3.fromDegrees(1, 0),
    }));
    const cohorts = [
      { id: 'flights', label: 'Flights', source: 'OpenSky', count: ids.length, nearest },
      { id: 'ais-live-vessels', label: 'AIS vessels', source: 'AISStream', count: null, nearest: [] },
    ];
    const subject = { layerId: 'flights', id: 'aaa111' };
    snapshot = {
      subject,
      cohorts,
      evaluatedAt: 0,
      radiusM: 250_000,
      navigation: {},
    } as unknown as GlobalContextSnapshot;
    panels.update(AIRCRAFT, 45);
  }
  return { panels, answers, showFlights };
}

const titles = () =>
  [...document.querySelectorAll('.cockpit-signal-target-label, #cockpit-signal-list strong')].map(
    (each) => each.textContent,
  );

test('the signals follow the nearest flights; a focused line keeps its focus, or hands it to the tab', () => {
  const { showFlights } = open();
  showFlights(MARKUP, 'b', 'c', 'd');
  expect(titles()).toEqual(['aaa111', MARKUP, 'b', 'c', '1 INPUT UNKNOWN']);
  expect(byId('cockpit-context-bearing').textContent).toBe('R 045°');
  const button = document.querySelector<HTMLElement>('[data-signal-id="c"]')!;
  button.focus();
  for (const order of [
    ['c', 'b', 'e'],
    ['e', 'b', 'c'],
  ]) {
    showFlights(...order);
    expect([titles().slice(1, 4), document.activeElement]).toEqual([order, button]);
  }
  showFlights('b');
  expect(document.activeElement?.textContent).toBe('SIG');
});

test('the brief is asked again after 25 km or for another aircraft; a late answer is dropped, and news is only text', async () => {
  const { panels, answers } = open();
  panels.update(AIRCRAFT, 0);
  const other = { ...AIRCRAFT, icao24: 'bbb222' };
  panels.update(other, 0);
  answers[1]!({ place: { label: 'Here' }, articles: [{ title: MARKUP, url: 'javascript:alert(1)' }] });
  answers[0]!({ place: { label: 'There' } });
  await vi.waitFor(() => expect(byId('cockpit-local-place').textContent).toBe('HERE'));
  expect(document.querySelector('#cockpit-news-list strong')?.textContent).toBe(MARKUP);
  expect(document.querySelector('#cockpit-news-list [href]')).toBeNull();
  panels.update({ ...other, latitude: 0.22 }, 0);
  expect(answers).toHaveLength(2);
  panels.update({ ...other, latitude: 0.23 }, 0);
  expect(answers).toHaveLength(3);
});

test.each([
  [390, 844],
  [844, 390],
  [667, 375],
])('a phone of %i × %i opens one panel at a time, none at first, clear of readings and buttons', async (...size) => {
  await page.viewport(...size);
  const { showFlights } = open();
  byId('view-switcher').hidden = false;
  showFlights('b');
  const regions = [...document.querySelectorAll('.panel, .cockpit-utility-launcher, #view-switcher, .rim .value')];
  const inSight = () => regions.filter((each) => each.checkVisibility({ visibilityProperty: true }));
  const expectAllInSight = () =>
    expect.poll(() => [inSight().length, findCollisions(inSight())]).toEqual([regions.length, []]);
  for (const id of ['cockpit-context', 'cockpit-signal-stream']) {
    await expectAllInSight();
    await userEvent.click(byId(id));
    expect(inSight().filter((each) => each.matches('.panel, .cockpit-utility-launcher'))).toEqual([byId(id)]);
    expect(findCollisions(inSight())).toEqual([]);
    await userEvent.click(byId(id).querySelector('[aria-expanded]')!);
  }
  await expectAllInSight();
});

test('on a phone held sideways a long popover scrolls above the buttons', async () => {
  await page.viewport(844, 390);
  bindUtilityPopovers(open().panels, lifetime, () => {});
  byId('view-switcher').hidden = false;
  const popover = byId('cockpit-display-panel');
  popover.insertAdjacentHTML('beforeend', '<div style="height: 436px"></div>');
  await userEvent.click(byId('cockpit-display-toggle-btn'));
  await expect.poll(() => findCollisions([popover, byId('view-switcher')])).toEqual([]);
  await expect.poll(() => popover.clientHeight).toBeGreaterThan(120); // once the layout has settled
  expect(popover.scrollHeight).toBeGreaterThan(436);
});
