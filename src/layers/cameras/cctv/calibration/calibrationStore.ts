import { isRecord, safeNumber } from '../../../../../contract/values.ts';
import { clamp } from '../../../../lib/clamp.ts';
import { readJson, type SafeStorage } from '../../../../lib/storage.ts';
import { type CctvCalibration, isDefaultCalibration, normalizeCalibration } from '../model/pose.ts';

const STORAGE_KEY = 'zelmora.cctv.calibration.v2';
/** The least base range now, and before it was lowered. */
const CCTV_RANGE_FLOOR_M = 120;
const CCTV_LEGACY_RANGE_FLOOR_M = 220;

export interface StoredCalibration {
  readonly values: CctvCalibration;
  readonly source: 'manual';
  readonly savedAt: number;
  /** The least base range at the time of saving; old entries have none. */
  readonly rangeFloorM?: number;
}

/** By camera id. A broken entry costs only itself. */
export function readCalibrationStoreV2(storage: SafeStorage): Map<string, StoredCalibration> {
  const entries = new Map<string, StoredCalibration>();
  const stored = readJson(storage, STORAGE_KEY);
  for (const [id, entry] of Object.entries(isRecord(stored) ? stored : {})) {
    if (!id || !isRecord(entry) || !isRecord(entry.values)) continue;
    entries.set(id, {
      values: normalizeCalibration(entry.values),
      source: 'manual',
      savedAt: safeNumber(entry.savedAt) ?? 0,
      rangeFloorM: safeNumber(entry.rangeFloorM),
    });
  }
  return entries;
}

/** False when the browser refuses. Reads the store first, so that what another tab has saved stays. */
export function storeCalibration(storage: SafeStorage, cameraId: string, values: CctvCalibration): boolean {
  const entries = readCalibrationStoreV2(storage);
  if (!isDefaultCalibration(values)) {
    entries.set(cameraId, { values, source: 'manual', savedAt: Date.now(), rangeFloorM: CCTV_RANGE_FLOOR_M });
  } else if (!entries.delete(cameraId)) {
    return true;
  }
  return storage.write(STORAGE_KEY, JSON.stringify(Object.fromEntries(entries)));
}

/** The values that give the range which the user saw when saving. */
export function migrateRangeScaleForFloor({ values, rangeFloorM }: StoredCalibration, rangeM: number): CctvCalibration {
  if (rangeFloorM === CCTV_RANGE_FLOOR_M) return values;
  const ratio = clamp(rangeM, CCTV_LEGACY_RANGE_FLOOR_M, 2200) / clamp(rangeM, CCTV_RANGE_FLOOR_M, 2200);
  return normalizeCalibration({ ...values, rangeScale: values.rangeScale * ratio });
}
