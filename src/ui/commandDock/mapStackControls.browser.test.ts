import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { MapStackChoice, MapStackState } from '../../app/mapStacks/mapStackState.ts';
import markup from './commandDock.html?raw';
import { createMapStackControls, type MapStackControls } from './mapStackControls.ts';

const stack = (id: string, label: string, shortLabel = '', requiresIon = false): MapStackChoice => ({
  id,
  label,
  shortLabel,
  kind: 'imagery',
  requiresIon,
  available: !requiresIon,
  unavailableReason: requiresIon ? 'Needs CESIUM_ION_TOKEN' : null,
});
const stacks = [stack('osm', 'OSM'), stack('photoreal', 'Google 3D', '3D'), stack('bing-aerial', 'Bing', '', true)];

/** Switches when the test says so. */
class Controller {
  activeId = 'photoreal';
  lastError: string | null = null;
  readonly waiting: (() => void)[] = [];

  getActiveId = () => this.activeId;
  getStacks = () => stacks;
  getState = (status: MapStackState['status'] = 'ready'): MapStackState => {
    const activeStack = stacks.find(({ id }) => id === this.activeId)!;
    return { activeId: this.activeId, activeStack, stacks, status, lastError: this.lastError, switchOrigin: 'manual' };
  };
  setStack = (id: string) =>
    new Promise<MapStackState>((resolve) => {
      this.waiting.push(() => {
        if (!this.lastError) this.activeId = id;
        resolve(this.getState());
      });
    });
}

const onError = vi.fn();
const onTrouble = vi.fn();
const claimSelection = vi.fn();
let controller: Controller;
let controls: MapStackControls;

const status = () => document.getElementById('map-stack-status')!;
const chips = () => [...document.querySelectorAll<HTMLElement>('.map-stack-chip')];

beforeEach(() => {
  vi.clearAllMocks();
  document.body.innerHTML = markup;
  controller = new Controller();
  controls = createMapStackControls({ controller, onError, onTrouble, claimSelection });
});

afterEach(() => controls.destroy());

test('offers the known maps in their order, and says why one is not to be had', () => {
  expect(chips().map(({ textContent }) => textContent)).toEqual(['Google 3D', 'Bing', 'OSM']);
  expect(chips().map((chip) => chip.querySelector('.map-stack-chip-req') !== null)).toEqual([false, true, false]);
  chips()[1]!.click();
  expect(controller.waiting).toHaveLength(0);
  expect(document.getElementById('map-stack-note')!.textContent).toContain('Needs CESIUM_ION_TOKEN');
  expect(chips()[1]).toMatchObject({ ariaDisabled: 'true', ariaLabel: 'Bing unavailable: Needs CESIUM_ION_TOKEN' });
});

test('shows what is chosen last, however the switches end', async () => {
  chips()[2]!.click();
  expect(status().textContent).toBe('...');
  chips()[0]!.click();
  controller.waiting[0]!();
  await Promise.resolve();
  expect(status().textContent).toBe('...');
  controller.waiting[1]!();
  await vi.waitFor(() => expect(status().textContent).toBe('3D'));
  expect(chips().map(({ ariaPressed }) => ariaPressed)).toEqual(['true', 'false', 'false']);
  expect(claimSelection).toHaveBeenCalledTimes(2);
});

test('tells that a map did not come, and shows the one that stayed', async () => {
  const selection = controls.select('osm', { syncShare: false });
  controller.lastError = 'Tiles refused';
  controller.waiting[0]!();
  await selection;
  expect(onError).toHaveBeenCalledWith('Tiles refused');
  expect(status().textContent).toBe('3D');
  expect(status().classList).toContain('warn');
  expect(claimSelection).not.toHaveBeenCalled();
});

test('says once why another map is shown, and keeps the reason at hand', () => {
  controller.lastError = 'Pictures refused; using OSM';
  for (const phase of ['switching', 'ready', 'ready'] as const) {
    window.dispatchEvent(new CustomEvent('zlm:map-stack-changed', { detail: controller.getState(phase) }));
  }
  expect(onTrouble.mock.calls).toEqual([['Pictures refused; using OSM']]);
  expect(document.getElementById('map-stack-note')!.textContent).toBe('Pictures refused; using OSM');
});
