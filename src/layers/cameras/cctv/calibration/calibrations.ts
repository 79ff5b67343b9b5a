import { isRecord } from '../../../../../contract/values.ts';
import type { SafeStorage } from '../../../../lib/storage.ts';
import type { CctvParts, CctvRecord } from '../cctvState.ts';
import {
  type CctvCamera,
  DEFAULT_CALIBRATION,
  ensureCameraPose,
  isDefaultCalibration,
  normalizeCalibration,
} from '../model/pose.ts';
import { migrateRangeScaleForFloor, readCalibrationStoreV2, storeCalibration } from './calibrationStore.ts';
import { CalibrationGizmo } from './gizmo.ts';

const RENDER_HOLD = 'cctv-adjust';

/** The user's corrections of cameras' poses: typed, dragged, saved and reset. */
export class Calibrations {
  readonly #parts: CctvParts;
  readonly #storage: SafeStorage;
  #gizmo: CalibrationGizmo | null = null;
  #dragMovedMount = false;

  constructor(parts: CctvParts, storage: SafeStorage) {
    this.#parts = parts;
    this.#storage = storage;
  }

  applyStored(cameras: readonly CctvCamera[]): void {
    const stored = readCalibrationStoreV2(this.#storage);
    for (const camera of cameras) {
      const entry = stored.get(camera.id);
      if (!entry) continue;
      camera.calibration = migrateRangeScaleForFloor(entry, camera.basePose.rangeM);
      camera.calSource = entry.source;
      ensureCameraPose(camera);
    }
  }

  /** Resets, patches and saves, in this order. False when the browser would not store the result. */
  run({ cameraId, reset, patch, save }: Record<string, unknown>): boolean {
    const { state, ground } = this.#parts;
    const record = cameraId && typeof cameraId === 'string' ? state.recordById.get(cameraId) : state.active;
    if (!record) return true;
    if (reset) {
      this.#pose(record, DEFAULT_CALIBRATION);
      // The default range ends at the first obstacle, as after a click.
      if (record === state.active) ground.runActivationObstructionProbe(record);
      this.#settle(record, true);
    }
    const isReset = !reset || this.#save(record);
    if (isRecord(patch)) this.#applyCalibrationPatch(record, patch);
    return save ? this.#save(record) : isReset;
  }

  /** The gizmo exists only while the mode is on and the layer is shown. */
  setCalibrationMode(on: boolean): void {
    const { state, services, coverage, presenter } = this.#parts;
    state.calibrationMode = on;
    if (!on || !state.enabled) {
      this.#gizmo?.destroy();
      this.#gizmo = null;
      services.render.releaseContinuousRender(RENDER_HOLD);
      return;
    }
    services.render.holdContinuousRender(RENDER_HOLD);
    this.#gizmo ??= new CalibrationGizmo({
      viewer: state.viewer!,
      parent: coverage.shapes,
      isPointerFree: services.pointer.isPointerFree,
      getActiveRecord: () => state.active,
      applyPatch: (patch, record) => {
        this.#pose(record, patch);
        this.#dragMovedMount ||= calibrationPatchMovesAnchor(patch);
        coverage.applyFrustumGeometry(record);
        presenter.notifyListenersThrottled();
      },
      endPatch: (record) => {
        if (state.holds(record)) this.#settle(record, this.#dragMovedMount);
        this.#dragMovedMount = false;
        presenter.notifyListeners();
      },
    });
  }

  refreshGizmo(): void {
    this.#gizmo?.refresh();
  }

  #applyCalibrationPatch(record: CctvRecord, patch: object): void {
    this.#pose(record, patch);
    this.#settle(record, calibrationPatchMovesAnchor(patch));
  }

  #pose(record: CctvRecord, patch: object): void {
    const { camera } = record;
    camera.calibration = normalizeCalibration({ ...camera.calibration, ...patch });
    ensureCameraPose(camera);
    if ('rangeScale' in patch) record.probeClampRangeM = null;
    record.calDirty = true;
  }

  /** Asks the network for the ground, which a drag does only at its end. */
  #settle(record: CctvRecord, hasMoved: boolean): void {
    const { ground, coverage, projections } = this.#parts;
    if (hasMoved) void ground.resolveCommittedGroundAnchor(record);
    else coverage.applyFrustumGeometry(record);
    void ground.resolveFootprintGround(record);
    projections.runtimeOf(record)?.refreshProjectionImage();
  }

  #save(record: CctvRecord): boolean {
    const { camera } = record;
    if (!storeCalibration(this.#storage, camera.id, camera.calibration)) return false;
    camera.calSource = isDefaultCalibration(camera.calibration) ? null : 'manual';
    record.calDirty = false;
    return true;
  }
}

const calibrationPatchMovesAnchor = (patch: object) => 'offsetNorthM' in patch || 'offsetEastM' in patch;
