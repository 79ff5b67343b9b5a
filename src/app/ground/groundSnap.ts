import { Cartesian3, Cartographic, Math as CesiumMath, Ellipsoid, type Globe, type Scene } from '@cesium/engine';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import type { GroundFloor } from './groundFloor.ts';
import { type NotGround, shownTileset } from './meshFloor.ts';

/** A sample serves an object that has moved no farther. */
const REUSE_M = 50;
/** An old sample stands in, while there is no new one, up to here … */
const HOLD_M = 250;
/** … unless the floor is known to have risen above it by more than this. */
const HOLD_BELOW_FLOOR_M = 5;
const LOWEST_GROUND_M = -150;
/** While finer ground loads, the globe may sink or rise by more for a few frames: objects stay where they are … */
const STEADY_M = 3;
/** … unless it lasts. */
const UNSTEADY_MS = 1_000;
/** Each sample draws a small picture of its own, so a snap takes only a few at a time. */
const SAMPLES_PER_WINDOW = 4;
const WINDOW_MS = 250;
const FIRST_RETRY_MS = 2_000;
const LAST_RETRY_MS = 30_000;

interface Sample {
  /** Null while nothing usable is known. */
  heightM: number | null;
  /** Where it was taken, on the ellipsoid. */
  readonly place: Cartesian3;
  /** The object has moved on, and the height only stands in for a new one. */
  held: boolean;
  retryAt: number;
  misses: number;
}

export interface GroundSnapOptions {
  groundFloor: Pick<GroundFloor, 'cachedMeshFloor' | 'meshFloorPreferred' | 'reportValidatedMeshFloorCell'>;
  now?: () => number;
}

export type GroundSnap = ReturnType<typeof createGroundSnap>;

const scratchSurface = new Cartesian3();
const scratchPlace = new Cartographic();

/** Holds objects exactly on the surface that is shown, 3D tiles included. */
export function createGroundSnap({ groundFloor, now = Date.now }: GroundSnapOptions) {
  const samples = new Map<string, Sample>();
  let windowStart = Number.NEGATIVE_INFINITY;
  let windowSamples = 0;

  function isWindowFull(time: number): boolean {
    if (time - windowStart > WINDOW_MS) {
      windowStart = time;
      windowSamples = 0;
    }
    return windowSamples >= SAMPLES_PER_WINDOW;
  }

  function heldHeight(sample: Sample, surface: Cartesian3): number | null {
    if (sample.heightM === null) return null;
    const { latitude, longitude } = Cartographic.fromCartesian(surface, Ellipsoid.WGS84, scratchPlace);
    const floor = groundFloor.cachedMeshFloor(CesiumMath.toDegrees(latitude), CesiumMath.toDegrees(longitude));
    const holds =
      Cartesian3.distance(surface, sample.place) <= HOLD_M &&
      (floor === null || floor <= sample.heightM + HOLD_BELOW_FLOOR_M);
    if (!holds) sample.heightM = null;
    return sample.heightM;
  }

  /** The globe tells its height without drawing anything. */
  function globeHeight(globe: Globe, sample: Sample, surface: Cartesian3): number | null {
    const heightM = globe.getHeight(Cartographic.fromCartesian(surface, Ellipsoid.WGS84, scratchPlace));
    if (heightM === undefined || heightM < LOWEST_GROUND_M) return sample.heightM;
    const time = now();
    const isSteady = sample.heightM === null || Math.abs(heightM - sample.heightM) < STEADY_M;
    if (!isSteady && time < sample.retryAt) return sample.heightM;
    Cartesian3.clone(surface, sample.place);
    Object.assign(sample, { heightM, held: true, retryAt: time + UNSTEADY_MS, misses: 0 });
    return heightM;
  }

  function sampleSurface(scene: Scene, surface: Cartesian3, excluded?: () => NotGround | undefined): number | null {
    if (shownTileset(scene)?.tilesLoaded === false) return null;
    windowSamples += 1;
    try {
      const place = Cartographic.fromCartesian(surface, Ellipsoid.WGS84, scratchPlace);
      const heightM = scene.sampleHeight(place, excluded?.() as object[]);
      return heightM !== undefined && heightM >= LOWEST_GROUND_M ? heightM : null;
    } catch {
      return null;
    }
  }

  return Object.freeze({
    /**
     * Metres above the ellipsoid under the object that the key names; null while unknown.
     * `excluded` names what doesn't count as ground, such as the object's own model.
     */
    heightFor(
      { scene }: Pick<GlobeViewer, 'scene'>,
      key: string,
      position: Cartesian3,
      excluded?: () => NotGround | undefined,
    ): number | null {
      const surface = Ellipsoid.WGS84.scaleToGeodeticSurface(position, scratchSurface);
      if (!surface || !Number.isFinite(surface.x + surface.y + surface.z)) return null;
      let sample = samples.get(key);
      if (!sample) {
        sample = { heightM: null, place: new Cartesian3(), held: true, retryAt: 0, misses: 0 };
        samples.set(key, sample);
      }
      if (scene.globe?.show && !shownTileset(scene)) return globeHeight(scene.globe, sample, surface);
      if (!sample.held) {
        if (Cartesian3.distance(surface, sample.place) <= REUSE_M) return sample.heightM;
        sample.held = true;
      }
      const time = now();
      if (time < sample.retryAt || isWindowFull(time)) return heldHeight(sample, surface);

      const heightM = sampleSurface(scene, surface, excluded);
      if (heightM === null) {
        sample.retryAt = time + Math.min(LAST_RETRY_MS, FIRST_RETRY_MS * 2 ** sample.misses);
        sample.misses += 1;
        return heldHeight(sample, surface);
      }
      if (groundFloor.meshFloorPreferred()) {
        const { latitude, longitude } = Cartographic.fromCartesian(surface, Ellipsoid.WGS84, scratchPlace);
        groundFloor.reportValidatedMeshFloorCell(
          CesiumMath.toDegrees(latitude),
          CesiumMath.toDegrees(longitude),
          heightM,
        );
      }
      Cartesian3.clone(surface, sample.place);
      Object.assign(sample, { heightM, held: false, retryAt: 0, misses: 0 });
      return heightM;
    },
    forget(key: string): void {
      samples.delete(key);
    },
    clear(): void {
      samples.clear();
    },
  });
}
