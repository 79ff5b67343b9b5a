import { expect, test, vi } from 'vitest';
import type { DataLayer } from '../../../data/dataLayer.ts';
import {
  decodeLayerStateParams,
  encodeLayerStateParams,
  type LayerState,
} from '../../../data/layerState/layerStateCodec.ts';
import { LayerStateCoordinator } from '../../../data/layerState/layerStateCoordinator.ts';
import { openManager } from '../../../data/manager/testing/testManager.ts';
import { createSatelliteDependency } from '../../../layers/space/missions/satelliteDependency.ts';
import type { SafeStorage } from '../../../lib/storage.ts';
import { ContextControls } from './contextControls.ts';
import { ModeMemory } from './modeMemory.ts';

function keep(texts = new Map<string, string>()): SafeStorage {
  return {
    read: (key) => texts.get(key) ?? null,
    write: (key, text) => Boolean(texts.set(key, text)),
    remove: (key) => texts.delete(key),
  };
}

/** A page with the real data manager, layer state and modes over empty layers, in a browser that keeps these texts. */
async function open({ browser = keep(), tab = keep(), hash = '' } = {}) {
  let followed: string | null = null;
  let findsSubject = false;
  const refusals = new Set<string>();
  let owned: string[] = [];
  const switchAll = (ids: string[], on: boolean) => Promise.all(ids.map((id) => manager.setEnabled(id, on)));
  const layers: DataLayer[] = ['military', 'satellites', 'wind'].map((id) => ({ id, update() {}, setParams() {} }));
  const { manager, clock } = openManager([
    {
      id: 'flights',
      update() {},
      disable() {
        followed = null;
      },
      setParams() {},
      getParams: () => ({ selectedFlightsTrackingId: followed }),
      resolveTrackingRestoreTarget(id) {
        followed = id;
        return { status: 'found' };
      },
    },
    ...layers,
    {
      id: 'military-awareness',
      update() {},
      enable() {
        if (refusals.has('military-awareness')) return false;
        owned = ['flights', 'military'].filter((id) => !manager.isEffectivelyEnabled(id));
        if (findsSubject) followed = 'abc123';
        return switchAll(owned, true);
      },
      setParams: (params) => {
        findsSubject = params.findsSubject !== false && params.passive === false;
      },
      disable: () => switchAll(owned.splice(0), false),
    },
    { id: 'rocket-launches', update() {}, enable: () => satellites.capture(), disable: () => satellites.restore() },
  ]);
  const satellites = createSatelliteDependency(manager);
  const nothing = () => {};
  const controls = new ContextControls({
    onStateChange: nothing,
    claimVisualAuthority: nothing,
    setClearBusy: nothing,
    leaveCockpit: nothing,
    showToast: nothing,
  });
  controls.connect(manager);
  const shownMode = new ModeMemory({ controls, storage: tab, readHash: () => hash });
  shownMode.resume();
  let readState = (): LayerState | null => null;
  const links = {
    setLayerStateProvider: (read: typeof readState | null) => {
      readState = read ?? readState;
    },
    onLayerStateChange: nothing,
  };
  const state = new LayerStateCoordinator(manager, links, { storage: browser, shownMode });
  const settle = async (work: Promise<unknown>) => {
    await clock.pass(1000);
    await work;
  };
  const shareLayerState = decodeLayerStateParams(new URLSearchParams(hash.slice(1)));
  await settle(state.start({ shareLayerState, allowLocalState: !shareLayerState }));
  await settle(state.restoreShareTrackingSelection());
  const writeAddress = () => {
    hash = `#${encodeLayerStateParams(new URLSearchParams({ v: '2' }), readState()!)}`;
    shownMode.onAddressWritten();
  };

  const actions: Record<string, () => Promise<unknown>> = {
    contacts: () => controls.setContextMode('contacts'),
    missions: () => controls.setContextMode('space-missions'),
    leave: () => controls.setContextMode('off'),
    clear: () => controls.clearSelectedLayers(),
    refuse: async () => refusals.add('military-awareness'),
    'close the page': async () => {
      controls.stop();
      await controls.restoreForDisposal();
    },
    'destroy the layers': () => manager.destroyAll(),
  };
  return {
    /** "wind" and "-wind" are clicks on the row of that layer. */
    async run(steps: string) {
      for (const step of steps.split(', ')) {
        const click = () => manager.setEnabled(step.replace(/^-/, ''), !step.startsWith('-'), { origin: 'user' });
        await settle((actions[step] ?? click)());
      }
      writeAddress();
    },
    enabled: () => [...manager.getEnabledLayerIds()].join(', '),
    mode: () => controls.getContextModeState().mode,
    followed: () => followed,
    reload: () => open({ browser, tab, hash }),
    /** The next visit at the bare address. */
    visit: () => open({ browser }),
    /** The copied link, in somebody else's browser. */
    share: () => open({ hash }),
  };
}

test.each([
  ['flights, contacts, -flights', ''],
  ['wind, contacts, wind, -wind, leave', ''],
  ['wind, contacts, clear', ''],
  ['rocket-launches, leave', ''],
  ['satellites, contacts, rocket-launches, leave', 'satellites'],
  ['satellites, rocket-launches, clear', ''],
  ['satellites, rocket-launches, military-awareness, leave', 'satellites'],
  ['wind, refuse, contacts', 'wind'],
])('after "%s" the same layers are on as after a reload', async (steps, expected) => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  const page = await open();
  await page.run(steps);
  expect(page.enabled()).toBe(expected);
  expect((await page.reload()).enabled()).toBe(expected);
  expect((await page.visit()).enabled()).toBe(expected);
});

test.each([
  ['wind, contacts', 'flights', 'flights, military, military-awareness', 'abc123', 'wind'],
  ['wind, missions', 'space-missions', 'satellites, rocket-launches', null, 'wind'],
  ['satellites, wind, missions', 'space-missions', 'satellites, rocket-launches', null, 'satellites, wind'],
])('a reload after "%s" stays in the mode, and leaving it brings the own layers back', async (steps, ...expected) => {
  const [mode, shown, followed, own] = expected;
  const first = await open();
  await first.run(steps);
  expect([first.mode(), first.enabled(), first.followed()]).toEqual([mode, shown, followed]);
  const other = await first.share();
  expect([other.mode(), other.enabled(), other.followed()]).toEqual([null, shown, followed]);
  // Who has only the link enters the mode by its button, and leaves it whole.
  await other.run(`${steps.split(', ').at(-1)}, leave`);
  expect(other.enabled()).not.toMatch(/military-awareness|rocket-launches/);

  const page = await (await first.reload()).reload();
  expect([page.mode(), page.enabled(), page.followed()]).toEqual([mode, shown, followed]);
  expect((await page.visit()).enabled()).toBe(own);
  await page.run('leave');
  expect([page.enabled(), (await page.reload()).enabled()]).toEqual([own, own]);
});

test.each(['close the page', 'destroy the layers'])('to %s is no word on the missions', async (ending) => {
  const page = await open();
  await page.run(`rocket-launches, ${ending}`);
  expect((await page.reload()).enabled()).toContain('rocket-launches');
});
