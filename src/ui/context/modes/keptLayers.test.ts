import { expect, test, vi } from 'vitest';
import type { DataLayer } from '../../../data/dataLayer.ts';
import { LayerStateCoordinator } from '../../../data/layerState/layerStateCoordinator.ts';
import { openManager } from '../../../data/manager/testing/testManager.ts';
import { createSatelliteDependency } from '../../../layers/space/missions/satelliteDependency.ts';
import { ContextControls } from './contextControls.ts';

/** A page with the real data manager, layer state and modes over empty layers, in a browser that keeps these texts. */
async function open(texts = new Map<string, string>()) {
  const refusals = new Set<string>();
  let owned: string[] = [];
  const switchAll = (ids: string[], on: boolean) => Promise.all(ids.map((id) => manager.setEnabled(id, on)));
  const layers: DataLayer[] = ['flights', 'military', 'satellites', 'wind'].map((id) => ({
    id,
    update() {},
    setParams() {},
  }));
  const { manager, clock } = openManager([
    ...layers,
    {
      id: 'military-awareness',
      update() {},
      enable() {
        if (refusals.has('military-awareness')) return false;
        owned = ['flights', 'military'].filter((id) => !manager.isEffectivelyEnabled(id));
        return switchAll(owned, true);
      },
      disable: () => switchAll(owned.splice(0), false),
    },
    { id: 'rocket-launches', update() {}, enable: () => satellites.capture(), disable: () => satellites.restore() },
  ]);
  const satellites = createSatelliteDependency(manager);
  const storage = {
    read: (key: string) => texts.get(key) ?? null,
    write: (key: string, text: string) => Boolean(texts.set(key, text)),
    remove: (key: string) => texts.delete(key),
  };
  const state = new LayerStateCoordinator(manager, null, { storage });
  const nothing = () => {};
  const controls = new ContextControls({
    onStateChange: nothing,
    claimVisualAuthority: nothing,
    setClearBusy: nothing,
    leaveCockpit: nothing,
    showToast: nothing,
  });
  controls.connect(manager);
  const settle = async (work: Promise<unknown>) => {
    await clock.pass(1000);
    await work;
  };
  await settle(state.start());

  const actions: Record<string, () => Promise<unknown>> = {
    contacts: () => controls.setContextMode('contacts'),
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
    },
    enabled: () => [...manager.getEnabledLayerIds()].join(', '),
    reload: () => open(texts),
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
});

test.each(['close the page', 'destroy the layers'])('to %s is no word on the missions', async (ending) => {
  const page = await open();
  await page.run(`rocket-launches, ${ending}`);
  expect((await page.reload()).enabled()).toContain('rocket-launches');
});
