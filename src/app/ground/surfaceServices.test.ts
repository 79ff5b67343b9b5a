import { Cartesian3, type Cartographic, Math as CesiumMath } from '@cesium/engine';
import { describe, expect, test, vi } from 'vitest';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { createGroundSnap } from './groundSnap.ts';
import { createSurfaceServices } from './surfaceServices.ts';

/** A scene as far as heights are concerned: ground at 100 m, unless the test says otherwise. */
function makeScene() {
  const tileset = { show: true, tilesLoaded: true };
  const primitives = [{ show: true }, { show: false, tilesLoaded: false }, tileset];
  const sampleHeight = vi.fn((_place: Cartographic, _exclude?: object[]): number | undefined => 100);
  const scene = {
    sampleHeightSupported: true,
    sampleHeight,
    camera: { positionCartographic: { height: 1_000 } },
    primitives: { length: primitives.length, get: (index: number) => primitives[index] },
  };
  return { viewer: { scene } as unknown as GlobeViewer, camera: scene.camera, sampleHeight, tileset };
}

async function setUp({ known = [] as { lat: number; lon: number }[] } = {}) {
  const eventTarget = new EventTarget();
  const lifetime = new AbortController();
  const surface = createSurfaceServices({
    terrainSource: { getHeights: async (points) => points.map(() => ({ ellipsoid: 90, elevation: 90, geoid: 0 })) },
    signal: lifetime.signal,
    eventTarget,
  });
  await surface.groundFloor.resolveGroundFloorCells(known);
  const showStack = (activeId: string) =>
    eventTarget.dispatchEvent(new CustomEvent('zlm:map-stack-changed', { detail: { activeId } }));
  return { lifetime, showStack, surface, ...makeScene() };
}

describe('the floor of the 3D tiles', () => {
  const row = Array.from({ length: 60 }, (_, index) => ({ lat: 1, lon: index / 1000 }));

  test('is sampled a few cells per call, where it agrees with the terrain', async () => {
    const { sampleHeight, surface, viewer } = await setUp({ known: row });
    sampleHeight
      .mockReturnValueOnce(500)
      .mockReturnValueOnce(undefined)
      .mockImplementationOnce(() => {
        throw new Error('not now');
      });
    const excludeObjects = [{}];
    const points = row.flatMap((point) => [point, point]);

    surface.meshFloor.sampleMeshFloorCells(viewer.scene, points, { excludeObjects });
    expect(sampleHeight).toHaveBeenCalledTimes(41); // the one that threw doesn't count
    expect(sampleHeight.mock.lastCall?.[1]).toBe(excludeObjects);
    expect([0, 1, 2, 3, 40, 41].map((index) => surface.groundFloor.cachedGroundFloor(1, row[index]!.lon))).toEqual([
      90, 90, 90, 100, 100, 90,
    ]);

    surface.meshFloor.sampleMeshFloorCells(viewer.scene, points);
    expect(sampleHeight).toHaveBeenCalledTimes(41 + 3 + 19);
  });

  test('is left alone while it would not be true', async () => {
    const { camera, sampleHeight, showStack, surface, tileset, viewer } = await setUp({ known: row });
    const sample = (options = {}) => surface.meshFloor.sampleMeshFloorCells(viewer.scene, row, options);

    tileset.tilesLoaded = false;
    sample();
    tileset.tilesLoaded = true;
    camera.positionCartographic.height = 26_000;
    sample();
    camera.positionCartographic.height = 1_000;
    sample({ viewerLat: 1.2, viewerLon: 0 });
    showStack('osm');
    sample();
    expect(sampleHeight).not.toHaveBeenCalled();

    showStack('photoreal');
    sample({ viewerLat: 1.1, viewerLon: 0 });
    expect(sampleHeight).toHaveBeenCalled();
  });

  test('follows the map stack until its lifetime ends', async () => {
    const { lifetime, showStack, surface, viewer } = await setUp({ known: row });
    surface.meshFloor.sampleMeshFloorCells(viewer.scene, row);
    const { cachedGroundFloor, meshFloorPreferred } = surface.controlServices;
    expect(cachedGroundFloor(1, 0)).toBe(100);
    showStack('esri-imagery');
    expect(cachedGroundFloor(1, 0)).toBe(90);

    lifetime.abort();
    showStack('photoreal');
    expect(meshFloorPreferred()).toBe(false);
    expect(cachedGroundFloor(1, 0)).toBeNull();
  });
});

describe('a ground snap', () => {
  /** So many metres east of a place on the equator, and well above it. */
  const at = (eastM: number) => Cartesian3.fromDegrees(eastM / 111_320, 0, 2_000);

  async function setUpSnap() {
    const { surface, ...scene } = await setUp({ known: [{ lat: 0, lon: 0 }] });
    const clock = { now: 0 };
    const snap = createGroundSnap({ groundFloor: surface.groundFloor, now: () => clock.now });
    return { clock, snap, surface, ...scene };
  }

  test('samples the place below an object once while the object stays near', async () => {
    const { sampleHeight, snap, surface, viewer } = await setUpSnap();
    const model = {};
    expect(snap.heightFor(viewer, 'a', at(0), () => [model])).toBe(100);
    expect(snap.heightFor(viewer, 'a', at(45))).toBe(100);
    expect(sampleHeight).toHaveBeenCalledOnce();
    expect(sampleHeight.mock.lastCall?.[1]).toEqual([model]);
    expect(surface.groundFloor.cachedMeshFloor(0, 0)).toBe(100); // others gain from it

    sampleHeight.mockImplementation(({ longitude }) => 100 + CesiumMath.toDegrees(longitude) * 111_320);
    expect(snap.heightFor(viewer, 'a', at(60))).toBeCloseTo(160, 0);
    expect(snap.heightFor(viewer, 'a', new Cartesian3())).toBeNull();
    expect(snap.heightFor(viewer, 'a', new Cartesian3(Number.NaN, 0, 0))).toBeNull();
  });

  test('takes four samples at a time and holds old heights meanwhile', async () => {
    const { clock, sampleHeight, snap, viewer } = await setUpSnap();
    snap.heightFor(viewer, 'old', at(0));
    clock.now = 300;
    for (const key of ['a', 'b', 'c', 'd']) expect(snap.heightFor(viewer, key, at(0))).toBe(100);
    expect(snap.heightFor(viewer, 'e', at(0))).toBeNull();
    expect(snap.heightFor(viewer, 'old', at(200))).toBe(100);
    expect(snap.heightFor(viewer, 'old', at(260))).toBeNull(); // too far from where it was true
    expect(sampleHeight).toHaveBeenCalledTimes(5);
    clock.now = 551;
    expect(snap.heightFor(viewer, 'e', at(0))).toBe(100);
  });

  test('asks less and less often where nothing is found', async () => {
    const { clock, sampleHeight, snap, tileset, viewer } = await setUpSnap();
    snap.heightFor(viewer, 'a', at(0));
    tileset.tilesLoaded = false;
    expect(snap.heightFor(viewer, 'a', at(100))).toBe(100); // a miss, without a sample
    tileset.tilesLoaded = true;
    sampleHeight.mockReturnValue(-500);

    const asked: number[] = [];
    for (clock.now = 0; clock.now <= 100_000; clock.now += 1_000) {
      const before = sampleHeight.mock.calls.length;
      expect(snap.heightFor(viewer, 'a', at(100))).toBe(100);
      if (sampleHeight.mock.calls.length > before) asked.push(clock.now / 1_000);
    }
    expect(asked).toEqual([2, 6, 14, 30, 60, 90]);

    snap.forget('a');
    expect(snap.heightFor(viewer, 'a', at(100))).toBeNull();
  });

  test('drops an old height when the floor has risen above it', async () => {
    const { sampleHeight, snap, surface, viewer } = await setUpSnap();
    snap.heightFor(viewer, 'a', at(0));
    surface.groundFloor.reportMeshFloorCell(0, 0.001, 106);
    sampleHeight.mockReturnValue(undefined);
    expect(snap.heightFor(viewer, 'a', at(111))).toBeNull();
  });
});
