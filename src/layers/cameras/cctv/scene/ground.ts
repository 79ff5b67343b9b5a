import { Cartesian3, Cesium3DTileset, Ray } from '@cesium/engine';
import { haversineKm, radians } from '../../../../../contract/geo.ts';
import { messageOf } from '../../../../../contract/messageOf.ts';
import { pickAlongRay } from '../../../../engine/rayPicks.ts';
import type { CctvParts, CctvRecord, SurfaceRegime } from '../cctvState.ts';
import {
  activationProbeClampRange,
  FOOTPRINT_SUPPORT_KEYS,
  footprintPoseHash,
  footprintSupports,
  poseAxes,
  type Supports,
} from '../model/frustum.ts';
import type { CctvPose } from '../model/pose.ts';

const FOOTPRINT_RETRY_MS = 60_000;
const PRIORS_PER_STEP = 256;
/** Farther from the viewer, the scene is too coarse to measure. */
const MAX_PROBE_DISTANCE_M = 5000;

/** Finds the ground under each camera, and under the cap of the active one. */
export class Ground {
  readonly #parts: CctvParts;
  #lastAppliedRegime: SurfaceRegime | null = null;

  constructor(parts: CctvParts) {
    this.#parts = parts;
  }

  get regime(): SurfaceRegime {
    return this.#parts.state.viewer?.scene.globe?.show === false ? 'google-3d' : 'terrain-globe';
  }

  /** True without any 3D tiles, false while they load or are hidden. */
  get projectionTilesReady(): boolean {
    const { primitives } = this.#parts.state.viewer!.scene;
    for (let index = 0; index < primitives.length; index++) {
      const tileset = primitives.get(index);
      if (tileset instanceof Cesium3DTileset) return tileset.show && tileset.tilesLoaded;
    }
    return true;
  }

  groundAltFor(record: CctvRecord): number {
    return record.groundSamples[this.regime] ?? record.groundPriorM ?? record.camera.groundElevationM;
  }

  isGroundResolved(record: CctvRecord): boolean {
    return record.groundResolved[this.regime] === true;
  }

  /** The camera's pose, its range ending at an obstacle. */
  footprintPose({ camera, probeClampRangeM }: CctvRecord): CctvPose {
    return { ...camera, rangeM: Math.min(camera.rangeM, probeClampRangeM ?? camera.rangeM) };
  }

  footprintSupportsFor(record: CctvRecord): Supports | undefined {
    if (this.#hasShippedFootprint(record)) return record.camera.groundHeights!.supports;
    const measured = record.footprintGround;
    return measured && measured.poseHash === this.#poseHash(record) ? measured.supports : undefined;
  }

  /** Asks for the terrain's height under every camera that lacks it, from the viewer outwards. */
  async resolveGroundPriors(signal: AbortSignal, limit = Number.POSITIVE_INFINITY): Promise<void> {
    const { state, services, presenter } = this.#parts;
    const { lat, lon } = state.viewpoint;
    const open = state.records
      .filter((record) => record.groundPriorM === null)
      .map((record) => ({
        record,
        km: record === state.active ? -1 : haversineKm(lat, lon, record.camera.lat, record.camera.lon),
      }))
      .sort((a, b) => a.km - b.km)
      .slice(0, limit)
      .map(({ record }) => record);
    try {
      while (open.length > 0) {
        const records = open.splice(0, PRIORS_PER_STEP);
        const points = records.map(({ camera }) => ({ ...camera, sourceOrthometricM: camera.groundElevationM }));
        const priors = await services.surface.terrain.resolveEllipsoidalGround(points, { signal });
        signal.throwIfAborted();
        for (const [index, record] of records.entries()) this.#applyPrior(record, priors[index]!.ellipsoid);
        services.render.governorRequestRender('cctv-ground');
        presenter.notifyListenersThrottled();
      }
    } catch (error) {
      if (signal.aborted) return;
      console.warn('[Data:CCTV] ground-prior batch failed (keeping catalog fallbacks):', messageOf(error));
    }
  }

  /** Samples the ground under the mount, and puts the frustum on it. */
  updateRecordGeometry(record: CctvRecord): void {
    const { state, services, coverage } = this.#parts;
    const { groundFloor, meshFloor } = services.surface;
    const { camera } = record;
    const { regime } = this;
    groundFloor.warmGroundFloor([camera]);
    const isShipped = this.#hasShippedFootprint(record);
    if (regime === 'google-3d' && !isShipped && this.projectionTilesReady) {
      record.groundMeshSampleRequestCount++;
      const { lat: viewerLat, lon: viewerLon } = state.viewpoint;
      coverage.whileHidden(() =>
        meshFloor.sampleMeshFloorCells(state.viewer!.scene, [camera], { viewerLat, viewerLon }),
      );
    }
    const groundM = isShipped
      ? camera.groundHeights!.mountGroundM
      : groundFloor.cachedGroundFloor(camera.lat, camera.lon);
    // On 3D tiles the terrain's height only stands in, until the tiles themselves have been measured.
    record.groundResolved[regime] =
      regime === 'terrain-globe' || isShipped || groundFloor.cachedMeshFloor(camera.lat, camera.lon) !== null;
    if (groundM !== null) record.groundSamples[regime] = groundM;
    else if (regime === 'terrain-globe') delete record.groundSamples[regime];
    coverage.applyFrustumGeometry(record);
  }

  /** After a calibration has moved the mount. */
  async resolveCommittedGroundAnchor(record: CctvRecord): Promise<void> {
    const { state, services, presenter } = this.#parts;
    const { lat, lon } = record.camera;
    const revision = ++record.groundResolveCount;
    this.updateRecordGeometry(record);
    await services.surface.groundFloor.resolveGroundFloorCells([{ lat, lon }]);
    const hasMoved = record.camera.lat !== lat || record.camera.lon !== lon;
    if (!state.enabled || !state.holds(record) || revision !== record.groundResolveCount || hasMoved) return;
    this.updateRecordGeometry(record);
    presenter.notifyListeners();
  }

  /** Measures the ground under the cap, so that the picture doesn't sink into a hill. */
  async resolveFootprintGround(record: CctvRecord): Promise<void> {
    const { state, services, coverage, presenter } = this.#parts;
    const poseHash = this.#poseHash(record);
    const known = record.footprintGround;
    if ((known?.poseHash === poseHash && Date.now() < known.retryAt) || this.#hasShippedFootprint(record)) return;
    const points = footprintSupports(this.footprintPose(record));
    const heights = await services.surface.terrain.resolveEllipsoidalGround(points).catch(() => null);
    if (!heights || !state.holds(record) || poseHash !== this.#poseHash(record)) return;
    const isFinal = heights.every(({ source }) => source === 'reearth');
    record.footprintGround = {
      poseHash,
      supports: Object.fromEntries(FOOTPRINT_SUPPORT_KEYS.map((key, i) => [key, heights[i]!.ellipsoid ?? undefined])),
      retryAt: isFinal ? Number.POSITIVE_INFINITY : Date.now() + FOOTPRINT_RETRY_MS,
    };
    coverage.applyFrustumGeometry(record);
    presenter.notifyListeners();
  }

  /** Ends the frustum before whatever stands in its middle, unless the user has set its range. */
  runActivationObstructionProbe(record: CctvRecord): void {
    const { state, coverage } = this.#parts;
    const { camera } = record;
    record.probeClampRangeM = null;
    if (!state.enabled || camera.calibration.rangeScale !== 1) return;
    const mount = Cartesian3.fromDegrees(camera.lon, camera.lat, this.groundAltFor(record) + camera.mountHeightM);
    const viewer = state.viewer!;
    const isNear = Cartesian3.distance(mount, viewer.camera.positionWC) <= MAX_PROBE_DISTANCE_M;
    const isLoaded = isNear && viewer.scene.globe?.tilesLoaded !== false && this.projectionTilesReady;
    const ray = new Ray(mount, poseAxes(camera, mount).view);
    const hit = isLoaded && coverage.whileHidden(() => pickAlongRay(viewer.scene, ray));
    // Without the scene round the camera the ray meets nothing, or coarse ground far away. Level ground then stands in,
    // or the same camera's picture would be ten times as large when chosen from the list as when clicked.
    const distanceM = hit ? Cartesian3.distance(mount, hit) : camera.mountHeightM / Math.sin(radians(-camera.pitchDeg));
    record.probeClampRangeM = activationProbeClampRange(camera.rangeM, distanceM);
  }

  /** Puts every camera on the ground of the map that is shown now. */
  handleMapStackChanged(): void {
    const { state, coverage, geometryQueue, presenter } = this.#parts;
    if (this.regime === this.#lastAppliedRegime) return;
    this.#lastAppliedRegime = this.regime;
    for (const record of state.records) if (record.frustum) coverage.applyFrustumGeometry(record);
    geometryQueue.refineView();
    if (state.active) void this.resolveFootprintGround(state.active);
    presenter.notifyListeners();
  }

  #applyPrior(record: CctvRecord, heightM: number | null): void {
    if (heightM === null || !this.#parts.state.holds(record)) return;
    const { camera } = record;
    record.groundPriorM = heightM;
    if (record.frustum) {
      this.#parts.coverage.applyFrustumGeometry(record);
      return;
    }
    camera.absoluteHeightM = heightM + camera.mountHeightM;
    record.position = record.billboard.position = Cartesian3.fromDegrees(
      camera.lon,
      camera.lat,
      camera.absoluteHeightM,
    );
  }

  #poseHash(record: CctvRecord): string {
    return footprintPoseHash(this.footprintPose(record));
  }

  #hasShippedFootprint(record: CctvRecord): boolean {
    const shipped = record.camera.groundHeights;
    if (!Number.isFinite(shipped?.mountGroundM) || this.regime !== 'google-3d') return false;
    return shipped!.poseHash === this.#poseHash(record);
  }
}
