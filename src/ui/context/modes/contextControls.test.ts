import { expect, test, vi } from 'vitest';
import type { ChangeOrigin, DataLayer, LayerParams } from '../../../data/dataLayer.ts';
import { randomNumbers } from '../../../data/manager/testing/randomSession.ts';
import { openManager } from '../../../data/manager/testing/testManager.ts';
import { ContextControls } from './contextControls.ts';

const CONTACTS = ['flights', 'military', 'military-awareness'];
const MISSIONS = ['rocket-launches', 'satellites'];
const USER = { origin: 'user' } as const;

/** The real manager over slow layers, whose anchors switch their sources as the real ones do. */
async function open(enabledIds: string[], delayMs = () => 100) {
  const refusals = new Set<string>();
  const satellites: LayerParams = {};
  const layerOf = (id: string, sourceIds: string[] = []): DataLayer => {
    let owned: string[] = [];
    const step = async (hook: string) => {
      await clock.wait(delayMs());
      if (refusals.has(`${id} ${hook}`)) throw new Error('refused');
    };
    return {
      id,
      name: id.toUpperCase(),
      update() {},
      async enable() {
        const off = sourceIds.filter((source) => !manager.isEffectivelyEnabled(source));
        owned = [...owned, ...off];
        await Promise.all([step('enable'), ...off.map((source) => manager.setEnabled(source, true))]);
      },
      async disable() {
        await Promise.all([step('disable'), ...owned.splice(0).map((source) => manager.setEnabled(source, false))]);
      },
    };
  };
  const { manager, clock } = openManager([
    ...['flights', 'military', 'traffic', 'wind', 'radio'].map((id) => layerOf(id)),
    {
      ...layerOf('satellites'),
      getParams: () => satellites,
      setParams: (params) => Boolean(Object.assign(satellites, params)),
    },
    layerOf('military-awareness', ['flights', 'military']),
    layerOf('rocket-launches', ['satellites']),
  ]);
  const toasts: string[] = [];
  const leaveCockpit = vi.fn();
  const controls = new ContextControls({
    onStateChange() {},
    claimVisualAuthority() {},
    setClearBusy() {},
    leaveCockpit,
    showToast: (text) => toasts.push(text),
  });
  controls.connect(manager);
  async function settle<Result>(work: Promise<Result>): Promise<Result> {
    await clock.pass(100_000);
    return work;
  }
  await settle(Promise.all(enabledIds.map((id) => manager.setEnabled(id, true, USER))));
  return {
    manager,
    clock,
    controls,
    refusals,
    satellites,
    toasts,
    leaveCockpit,
    settle,
    setMode: (mode: string) => settle(controls.setContextMode(mode)),
    setByUser: (id: string, enabled: boolean) => settle(manager.setEnabled(id, enabled, USER)),
    enabled: () => [...manager.getEnabledLayerIds()].sort(),
    mode: () => controls.getContextModeState().mode,
  };
}

test('a mode shows only its layers; afterwards the earlier ones return, and the user’s changes stay', async () => {
  const { setMode, setByUser, enabled } = await open(['traffic', 'radio']);
  expect(await setMode('contacts')).toMatchObject({ ok: true, mode: 'flights', changing: false, canMission: false });
  expect(enabled()).toEqual([...CONTACTS, 'radio']);
  await setByUser('wind', true);
  await setByUser('radio', false);
  expect(await setMode('off')).toMatchObject({ ok: true, mode: null, snapshotCaptured: false });
  expect(enabled()).toEqual(['traffic', 'wind']);
  expect(await setMode('weather')).toMatchObject({ ok: false, error: 'Unknown context mode: weather' });
});

test('a satellite that was given up for another view during a mode doesn’t take the camera afterwards', async () => {
  const { manager, setMode, satellites } = await open(['satellites']);
  const follow = (id: number | null, origin: ChangeOrigin) =>
    manager.setLayerParams('satellites', { selectedSatTrackingId: id }, { origin });
  for (const [mode, origin, expected] of [
    ['contacts', 'programmatic', 25544], // the mode's own doing
    ['contacts', 'tool', null], // a search
    ['contacts', 'user', null], // a click on an aircraft
    ['space-missions', 'tool', 25544], // the flight to a mission
  ] as const) {
    follow(25544, 'user');
    await setMode(mode);
    follow(null, origin);
    await setMode('off');
    expect([mode, origin, satellites.selectedSatTrackingId]).toEqual([mode, origin, expected]);
  }

  await setMode('contacts');
  manager.setLayerParams('satellites', { catalog: 'dense' }, { origin: 'user' });
  await setMode('off');
  expect(satellites.catalog).toBe('dense');
});

test('switching off a layer of the mode ends the mode and the cockpit', async () => {
  const { setMode, setByUser, enabled, mode, leaveCockpit } = await open(['traffic']);
  await setMode('contacts');
  leaveCockpit.mockClear();
  await setByUser('military', false);
  expect([mode(), enabled()]).toEqual([null, ['traffic']]);
  expect(leaveCockpit).toHaveBeenCalled();
});

test('the saved layers return although the user switches the mode’s layers off one after the other', async () => {
  const { manager, controls, settle, setMode, enabled, toasts } = await open(['traffic']);
  await setMode('contacts');
  await settle(
    manager.setEnabled('flights', false, USER).then(() => manager.setEnabled('military-awareness', false, USER)),
  );
  expect([enabled(), toasts]).toEqual([['traffic'], []]);
  expect(controls.getContextModeState().snapshotCaptured).toBe(false);
});

test.each([
  ['wind', true, ['traffic', 'wind']],
  ['traffic', false, []],
])('a click on the row of %s while the saved layers return counts, and is no failure', async (id, on, layers) => {
  const { manager, controls, clock, settle, setByUser, enabled, toasts } = await open(['traffic']);
  await setByUser('rocket-launches', true);
  const leaving = manager.setEnabled('rocket-launches', false, USER);
  await clock.pass(150);
  await settle(Promise.all([leaving, manager.setEnabled(id, on, USER)]));
  expect([enabled(), toasts]).toEqual([layers, []]);
  expect(controls.getContextModeState().snapshotCaptured).toBe(false);
});

test('the missions layer enters its mode by itself, also from contacts, and refuses other layers', async () => {
  const { setMode, setByUser, enabled, mode, toasts } = await open(['wind']);
  await setMode('contacts');
  await setByUser('rocket-launches', true);
  expect([mode(), enabled()]).toEqual(['space-missions', MISSIONS]);
  expect(await setByUser('traffic', true)).toBe(false);
  expect(toasts).toEqual(['Space Missions isolates replay data. Exit the mode to enable TRAFFIC.']);
  await setByUser('rocket-launches', false);
  expect([mode(), enabled()]).toEqual([null, ['wind']]);
});

test('a layer that refuses leaves the mode off and the saved layers on', async () => {
  const { setMode, refusals, enabled } = await open(['traffic', 'wind']);
  await setMode('contacts');
  refusals.add('rocket-launches enable');
  expect(await setMode('space-missions')).toMatchObject({
    error: 'Switch to space-missions did not complete — Context is now off',
    priorMode: 'flights',
    failedLayerIds: ['rocket-launches'],
  });
  expect(enabled()).toEqual(['traffic', 'wind']);
  refusals.add('wind disable');
  expect(await setMode('contacts')).toMatchObject({ ok: false, mode: null, failedLayerIds: ['wind'] });
  expect(enabled()).toEqual(['traffic', 'wind']);
});

test('a withdrawn request gives the layers back', async () => {
  const { controls, clock, settle, enabled } = await open(['traffic']);
  const turn = new AbortController();
  const request = controls.setContextMode('space-missions', { signal: turn.signal });
  await clock.pass(150);
  turn.abort();
  expect(await settle(request)).toMatchObject({ ok: false, cancelled: true, mode: null });
  expect(enabled()).toEqual(['traffic']);
});

test('missions asked for during a clear wait for it, and nothing that was cleared returns', async () => {
  const { controls, manager, settle, setMode, enabled, mode, toasts } = await open(['traffic', 'wind']);
  await settle(Promise.all([controls.clearSelectedLayers(), manager.setEnabled('rocket-launches', true, USER)]));
  expect([mode(), enabled()]).toEqual(['space-missions', MISSIONS]);
  expect(toasts[0]).toBe('Cleared 2 data layers');
  await setMode('off');
  expect(enabled()).toEqual([]);
});

test('a hundred random requests end where the last one wanted', async () => {
  for (let seed = 1; seed <= 40; seed += 1) {
    const random = randomNumbers(seed);
    const { controls, clock, settle, setMode, enabled } = await open(
      ['flights', 'traffic'],
      () => random() ** 3 * 2_000,
    );
    const layersOf = { contacts: CONTACTS, 'space-missions': MISSIONS, off: ['flights', 'traffic'] };
    let last!: { mode: keyof typeof layersOf; result: Promise<unknown> };
    for (let count = 0; count < 100; count += 1) {
      const mode = (['contacts', 'space-missions', 'off'] as const)[Math.floor(random() * 3)]!;
      last = { mode, result: controls.setContextMode(mode) };
      if (random() < 0.7) await clock.pass(random() * 1_500);
    }
    expect(await settle(last.result), `seed ${seed}`).toMatchObject({ ok: true, active: last.mode !== 'off' });
    expect(enabled(), `seed ${seed}`).toEqual(layersOf[last.mode]);
    await setMode('off');
    expect(enabled(), `seed ${seed}`).toEqual(layersOf.off);
  }
});

test('modes, clears and the user’s switches in any order never wait for each other, even when layers refuse', async () => {
  for (let seed = 1; seed <= 40; seed += 1) {
    const random = randomNumbers(seed);
    const pick = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)]!;
    const { controls, manager, clock, refusals } = await open(['traffic'], () => random() ** 3 * 2_000);
    let waiting = 0;
    for (let count = 0; count < 60; count += 1) {
      const id = pick([...CONTACTS, ...MISSIONS, 'rocket-launches', 'wind']);
      refusals.clear();
      if (random() < 0.2) refusals.add(`${pick([id, 'wind', 'traffic'])} ${pick(['enable', 'disable'])}`);
      const request: () => Promise<unknown> = pick([
        () => controls.clearSelectedLayers(),
        () => controls.setContextMode(pick(['contacts', 'space-missions', 'off'])),
        () => manager.setEnabled(id, true, USER),
        () => manager.toggle(id, USER),
      ]);
      waiting += 1;
      void request().then(() => waiting--);
      await clock.pass(random() * 1_000);
    }
    await clock.pass(100_000);
    expect({ waiting, ...controls.getContextModeState() }, `seed ${seed}`).toMatchObject({
      waiting: 0,
      changing: false,
      entering: null,
    });
  }
});

test.each([
  ['', [], null, ['wind']],
  ['the user switched a layer', ['radio'], 'flights', [...CONTACTS, 'radio']],
])('contacts that only the cockpit needed end with it, unless %s', async (_, clicked, mode, layers) => {
  const page = await open(['wind']);
  await page.settle(page.controls.setContextMode('contacts', { forCockpit: true }));
  for (const id of clicked) await page.setByUser(id, true);
  await page.settle(page.controls.onCockpitLeft());
  expect([page.mode(), page.enabled()]).toEqual([mode, layers]);
});
