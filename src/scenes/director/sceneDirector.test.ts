import { Cartesian3, Intersect } from '@cesium/engine';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { DataLayer, LayerParams } from '../../data/dataLayer.ts';
import { openManager } from '../../data/manager/testing/testManager.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { pause } from '../../lib/abort.ts';
import type { AnnotationRecord } from '../annotations/annotation.ts';
import { frameOffScreenMarks } from '../annotations/markFraming.ts';
import { fullProject } from '../testing/testProject.ts';
import { createTestShell, memoryStorage } from '../testing/testShell.ts';
import { SCENE_CHECKPOINT_KEY, SCENE_PROJECT_KEY } from './projectStore.ts';
import { SceneDirector } from './sceneDirector.ts';

const FLOOD = 'bhote-koshi-2026';
const place = (lon: number) => ({ lat: 0, lon, alt: 1_000, altitudeReference: 'ellipsoid' });
const shot = (id: string, more = {}) => ({ id, title: id, durationSec: 2, holdSec: 1, camera: place(10), ...more });
const FILM = {
  version: 6,
  scenes: [
    {
      id: 'one',
      title: 'One',
      releaseLayerIds: ['ships'],
      shots: [
        shot('a', {
          layers: {
            ships: {
              enabled: true,
              params: { size: 2, selectedSatTrackingId: 5, passive: false, calibration: { reset: true } },
            },
          },
          visual: { style: 'noir' },
        }),
        shot('b', { layers: { ships: true } }),
      ],
    },
    {
      id: 'two',
      title: 'Two',
      shots: [shot('c', { camera: place(-170), move: { from: place(170), easing: 'linear' } })],
    },
  ],
};
const stored = (project: unknown) => memoryStorage({ [SCENE_PROJECT_KEY]: JSON.stringify(project) });
const filmOf = (layers: object) => stored({ version: 6, scenes: [{ id: 'one', shots: [shot('a', { layers })] }] });
const fileOf = (project: unknown) => new File([JSON.stringify(project)], 'film.json');
const pass = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000);

function openDirector(storage = stored(FILM), hooks: Partial<DataLayer> = {}) {
  const params: LayerParams[] = [];
  const layer = (id: string) =>
    ({
      id,
      init() {},
      enable() {},
      update() {},
      disable() {},
      setParams: (next: LayerParams) => params.push(next),
      ...hooks,
    }) as DataLayer;
  const { manager } = openManager([layer('ships'), layer(FLOOD), layer('rocket-launches')]);
  let cancelFlight = () => {};
  const camera = {
    setView: vi.fn(),
    cancelFlight: () => cancelFlight(),
    flyTo({ duration, complete, cancel }: { duration: number; complete(): void; cancel(): void }) {
      const timer = setTimeout(complete, duration * 1000);
      cancelFlight = () => [clearTimeout(timer), cancel()];
    },
  };
  const canvas = new EventTarget();
  const { page, shell } = createTestShell();
  const director = new SceneDirector({ camera, canvas } as unknown as GlobeViewer, shell, manager, { storage });
  const statuses: string[] = [];
  director.subscribe(({ state }) => state.status !== statuses.at(-1) && statuses.push(state.status));
  const saved = () => JSON.parse(storage.entries[SCENE_PROJECT_KEY]!);
  return { director, manager, page, shell, camera, canvas, params, statuses, storage, saved };
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('requestAnimationFrame', (step: () => void) => setTimeout(step, 20));
  vi.stubGlobal('cancelAnimationFrame', clearTimeout);
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

describe('saving', () => {
  test('a first start expands the flood scene, and a captured shot is there after the next', () => {
    const { director, storage, statuses } = openDirector(memoryStorage());
    director.captureShot();
    expect(statuses).toEqual(['Ready', 'Captured: Nepal Flood Incident / Shot 26']);
    expect(
      openDirector(storage)
        .director.listScenes()
        .map(({ shots }) => shots),
    ).toEqual([26, 5, 5, 4, 5, 5]);
  });

  test('an unreadable project and its backup stay untouched until a file is imported', async () => {
    const entries = { [SCENE_PROJECT_KEY]: '{"scenes": [', [SCENE_CHECKPOINT_KEY]: 'the only backup' };
    const { director, storage, statuses, saved } = openDirector(memoryStorage({ ...entries }));
    director.captureShot();
    expect(await director.importProjectFile(fileOf({ scenes: 3 }))).toBe(false);
    expect(storage.entries).toEqual(entries);
    expect(statuses.map((text) => text.slice(0, 15))).toEqual([
      'Saved project c',
      'Scene not saved',
      'Import failed: ',
    ]);
    await director.importProjectFile(fileOf(FILM));
    expect([saved().scenes.length, statuses.at(-1)]).toEqual([2, 'Imported film.json']);
  });

  test('a failed save stays the status', async () => {
    const { director, statuses, page } = openDirector({ ...stored(FILM), write: () => false });
    director.captureShot();
    director.updateSelectedShot();
    await director.importProjectFile(fileOf(FILM));
    expect(statuses).toEqual(['Ready', 'Scene not saved — browser storage unavailable']);
    expect(page.toasts).toHaveLength(3);
  });

  test('an import is not applied over a project that changed since the review began', async () => {
    const { director } = openDirector();
    expect(await director.importProjectFile(fileOf(fullProject()), { expectedProject: '{}' })).toBe(false);
    expect(director.findSceneByQuery('tw')?.id).toBe('two');
  });

  test('a captured shot has a layer that is still loading', async () => {
    const { director, manager, saved } = openDirector(stored(FILM), { update: () => new Promise(() => {}) });
    void manager.setEnabled('ships', true);
    await pass(1);
    director.captureShot();
    expect(saved().scenes[0].shots.at(-1).layers.ships.enabled).toBe(true);
  });

  test('an import switches off what the loaded scene owns', async () => {
    const { director, manager } = openDirector();
    await director.seekScene('one', 0);
    await director.importProjectFile(fileOf(FILM));
    expect(manager.isEnabled('ships')).toBe(false);
  });

  test('deleting a shot that an action leads to is still saved', () => {
    const { director, saved } = openDirector(stored(fullProject()));
    director.deleteShot('tour', 'b');
    expect(saved().scenes[0].shots).toHaveLength(1);
  });

  test('updating a shot keeps the states of layers that this page lacks, which an action may need', () => {
    const foreign = JSON.parse(JSON.stringify(fullProject()).replaceAll('"ships"', '"elsewhere"'));
    const { director, saved, statuses } = openDirector(stored(foreign));
    director.updateSelectedShot();
    expect(statuses.at(-1)).toBe('Updated: Tour / First');
    expect(saved().scenes[0].shots[0].layers).toMatchObject({
      elsewhere: { enabled: true },
      ships: { enabled: false },
    });
  });

  test('what another tab saved is not overwritten', () => {
    vi.stubGlobal('window', new EventTarget());
    const first = openDirector();
    const second = openDirector(first.storage);
    first.director.captureShot();
    window.dispatchEvent(Object.assign(new Event('storage'), { key: SCENE_PROJECT_KEY }));
    second.director.captureShot();
    expect(first.saved().scenes[0].shots).toHaveLength(4);
  });
});

describe('runs', () => {
  test('plays from the chosen scene round to the one before, and gives the page back', async () => {
    const { director, statuses, page, manager, params } = openDirector();
    const run = director.startScene('two');
    await pass(4);
    expect([page.recording, page.style, manager.isEnabled('ships'), params]).toEqual([
      true,
      'noir',
      true,
      [{ size: 2 }],
    ]);
    expect(await director.loadShot('two', 'c')).toMatchObject({ reason: 'already-running' });
    await pass(6);
    await run;
    expect(statuses).toEqual([
      'Ready',
      'Running 1/3: Two / c',
      'Running 2/3: One / a',
      'Running 3/3: One / b',
      'Scene run complete',
    ]);
    expect([page.recording, manager.isEnabled('ships'), vi.getTimerCount()]).toEqual([false, false, 0]);
  });

  test.each([0, 1, 2.5, 7])('a stop after %f s leaves nothing behind', async (seconds) => {
    const { director, statuses, page, manager } = openDirector();
    const run = director.startScene('one');
    if (seconds > 0) await pass(seconds);
    director.stopScene('Stopped (Esc)');
    await run;
    expect([statuses.at(-1), page.recording, manager.isEnabled('ships'), vi.getTimerCount()]).toEqual([
      'Stopped (Esc)',
      false,
      false,
      0,
    ]);
  });

  test.each(['applyVisualState', 'setContextMode'] as const)(
    'a stop gives the page back while %s hangs',
    async (step) => {
      const { director, page, shell } = openDirector();
      page.contextMode = 'space-missions';
      shell[step] = () => new Promise(() => {});
      void director.startScene('one');
      await pass(1);
      director.stopScene();
      expect(page.recording).toBe(false);
      await pass(0);
      expect([director.running, vi.getTimerCount()]).toEqual([false, 0]);
    },
  );

  test.each([
    ['one', true],
    ['two', false],
  ])('after a press on the globe, scene %s still runs: %s', async (id, running) => {
    const { director, canvas } = openDirector();
    void director.startScene(id, { single: true });
    await pass(1);
    canvas.dispatchEvent(new Event('pointerdown'));
    await pass(0);
    expect(director.running).toBe(running);
  });

  test('marks off screen take the camera only when no film plays', async () => {
    const frustum = { computeCullingVolume: () => ({ computeVisibility: () => Intersect.OUTSIDE }) };
    const camera = { frustum, positionWC: new Cartesian3(1e7, 0, 0), flyToBoundingSphere: vi.fn() };
    const mark = { anchor: { lon: 0, lat: 0, height: 0 } } as AnnotationRecord;
    const frame = () => frameOffScreenMarks({ camera } as unknown as GlobeViewer, [mark]);
    const { director } = openDirector();
    const run = director.startScene('one');
    await pass(1);
    expect(frame()).toBe(false);
    director.stopScene();
    await run;
    expect(frame()).toBe(true);
  });

  test('the cockpit refuses a run, and switching off a layer of the scene ends one', async () => {
    const { director, page, manager, statuses } = openDirector();
    page.inCockpit = true;
    expect(await director.startScene()).toMatchObject({ reason: 'camera-unavailable' });
    page.inCockpit = false;
    const run = director.startScene();
    await pass(1);
    await Promise.all([manager.setEnabled('ships', false, { origin: 'user' }), run]);
    expect(statuses.at(-1)).toBe('Scene layer turned off');
  });

  test('two feeds that hang keep a film waiting for 5 s together, and go on loading', async () => {
    const update = () => new Promise<void>((resolve) => setTimeout(resolve, 30_000));
    const { director, manager, statuses } = openDirector(filmOf({ ships: true, [FLOOD]: true }), { update });
    void director.startScene('one');
    await pass(5 + 2 + 1 + 0.5);
    expect([director.running, statuses.at(-1)]).toEqual([false, 'Scene run complete']);
    await pass(30);
    expect([manager.isEnabled('ships'), manager.isEnabled(FLOOD)]).toEqual([true, true]);
  });

  test('media hold a shot for 20 s at most', async () => {
    const { director, statuses } = openDirector(undefined, {
      getSceneShotMediaHold: () => ({ pending: true, maxWaitMs: 99_000 }),
    });
    void director.continueScene('one', 'a');
    await pass(21);
    expect(director.running).toBe(true);
    await pass(2);
    expect(statuses.slice(-2)).toEqual([
      'Scene media timed out',
      'Error: Scene media did not finish within its bounded playback window',
    ]);
  });
});

describe('loads and seeks', () => {
  test('a newer load cancels one in flight, and releases its scene', async () => {
    const { director, manager } = openDirector();
    const first = director.loadShot('one', 'a');
    await pass(1);
    const second = director.loadShot('two', 'c');
    await pass(4);
    expect([await first, await second]).toEqual([undefined, { started: true, shotId: 'c' }]);
    expect([manager.isEnabled('ships'), director.getPlaybackTimingState().activeTimers]).toEqual([false, 0]);
  });

  test('a seek stops the run, and lands on the short way across the antimeridian', async () => {
    const { director, camera, statuses } = openDirector();
    void director.startScene('one');
    await pass(1);
    expect(await director.seekScene('two', 1 / 6)).toBe(true);
    expect(statuses.slice(-2)).toEqual(['Seeking scene clock', 'Seeked: Two / c']);
    expect(
      Cartesian3.distance(camera.setView.mock.lastCall![0].destination, Cartesian3.fromDegrees(175, 0, 1_000)),
    ).toBeLessThan(1);
  });

  test('after an authored move has arrived, the user may look around', async () => {
    const { director, canvas } = openDirector();
    void director.loadShot('two', 'c');
    await pass(2.5);
    canvas.dispatchEvent(new Event('wheel'));
    expect(director.getPlaybackTimingState().activeTimers).toBe(1);
  });

  test('a shot that was captured during a seek plays again', async () => {
    const sceneControls = { minimumHoldSec: 1, timelineSeek: { holdProgress: 0 } };
    const beat = { enabled: true, params: { presentation: 'scene-beat', sceneControls } };
    const { director, params } = openDirector(filmOf({ [FLOOD]: beat }));
    void director.loadShot('one', 'a');
    await pass(1);
    expect(params[0]!.sceneControls).toEqual({ minimumHoldSec: 1 });
  });

  test('a seek into a shot that is only selected applies its look', async () => {
    const { director, page } = openDirector();
    await director.seekScene('one', 0.5);
    expect(director.getPlaybackStatus().selectedShotId).toBe('b');
    director.selectShot('a');
    await director.seekScene('one', 0.1);
    expect(page.style).toBe('noir');
  });

  test.each([
    ['space-missions', { ships: true }, 'off'],
    ['flights', { ships: false, military: true }, 'flights'],
    ['flights', { military: false }, 'off'],
  ])('in the context mode %s, a shot with %j leaves it %s', async (before, layers, after) => {
    const { director, page } = openDirector(filmOf(layers));
    page.contextMode = before;
    await director.seekScene('one', 0);
    expect(page.contextMode).toBe(after);
  });

  test('a layer that refuses after a slow exit from Space Missions is still named', async () => {
    const { director, page, shell, statuses } = openDirector(filmOf({ ships: true }), {
      enable: () => pause(800).then(() => Promise.reject(new Error('down'))),
    });
    page.contextMode = 'space-missions';
    shell.setContextMode = () => pause(4_500).then(() => ({ ok: true }));
    void director.loadShot('one', 'a');
    await pass(10);
    expect(statuses).toContain('Layers refused: ships');
  });

  test('the missions, which put back the satellites as they found them, go before any other layer', async () => {
    const layers = {
      ships: { enabled: true, params: { n: 2 } },
      'rocket-launches': { enabled: false, params: { n: 1 } },
    };
    const { director, params } = openDirector(filmOf(layers));
    await director.seekScene('one', 0);
    expect(params).toEqual([{ n: 1 }, { n: 2 }]);
  });

  test('a beat is told of the camera: before it leaves, under way, and on arrival', async () => {
    const { director, params, saved } = openDirector(memoryStorage());
    const [scene] = saved().scenes;
    void director.loadShot(scene.id, scene.shots[16].id);
    await pass(3);
    expect(params).toMatchObject([
      {
        beatId: 'mailung-bazzar',
        sceneContext: { holdSec: 7.65, shotCount: 25 },
        sceneControls: { cameraSettled: false },
      },
      { sceneControls: { cameraTravel: { active: true, durationSec: 2.2 } } },
      { sceneControls: { cameraSettled: true, cameraTravel: { completed: true } } },
    ]);
  });
});
