import type { CameraGroundHeights } from '../../../../../contract/cameras.ts';
import { CITY_POIS } from '../../../../../contract/cityPresets.ts';
import { wrapDeg360 } from '../../../../../contract/geo.ts';
import { CCTV_SEED_CAMERAS } from '../../../../../contract/seedCameras.ts';
import { isObject, safeNumber } from '../../../../../contract/values.ts';
import { clamp } from '../../../../lib/clamp.ts';
import { type CctvCamera, type CctvPose, DEFAULT_CALIBRATION, headingFromId, normalizeFeedType } from './pose.ts';

export interface CctvHealthEntry {
  readonly status: string;
  readonly sourceKind: string;
  readonly label: string;
  readonly message: string;
  readonly updatedAt: number;
}

type Row = Readonly<Record<string, unknown>>;

const SEEDS = new Map(CCTV_SEED_CAMERAS.map((seed) => [seed.id, seed]));

export function seedCatalog(): CctvCamera[] {
  return buildCatalogFromSources(CCTV_SEED_CAMERAS.map(({ id }) => ({ id, headingConfidence: 'medium' })));
}

/** Rows without an id or a place are dropped, and so is an id's second row. A seed of the same id fills the gaps. */
export function buildCatalogFromSources(rows: readonly unknown[]): CctvCamera[] {
  const cameras = new Map<string, CctvCamera>();
  for (const row of rows.filter(isObject)) {
    const camera = toCamera(row);
    if (camera && !cameras.has(camera.id)) cameras.set(camera.id, camera);
  }
  return [...cameras.values()];
}

const CITY_NAMES = Object.entries(CITY_POIS).map(([id, { name }]) => ({ id, name: name.toLowerCase() }));

function cityIdByName(given: string): string | null {
  const wanted = given.trim().toLowerCase();
  if (!wanted) return null;
  const city =
    CITY_NAMES.find(({ name }) => name === wanted) ??
    CITY_NAMES.find(({ name }) => name.includes(wanted) || wanted.includes(name));
  return city?.id ?? null;
}

export function readHealth(rows: readonly unknown[], nowMs: number): Map<string, CctvHealthEntry> {
  const entries = rows.filter(isObject).map((row): [string, CctvHealthEntry] => [
    text(row.id),
    {
      status: text(row.status).toLowerCase() || 'unknown',
      sourceKind: (text(row.sourceKind) || text(row.feedType)).toLowerCase(),
      label: text(row.label) || text(row.provider),
      message: text(row.message),
      updatedAt: safeNumber(row.updatedAt) ?? nowMs,
    },
  ]);
  return new Map(entries.filter(([id]) => id));
}

function toCamera(row: Row): CctvCamera | null {
  const id = text(row.id);
  const seed = SEEDS.get(id);
  const lat = safeNumber(row.lat) ?? seed?.lat ?? Number.NaN;
  const lon = safeNumber(row.lon) ?? seed?.lon ?? Number.NaN;
  if (!id || !(Math.abs(lat) <= 90 && Math.abs(lon) <= 180)) return null;
  const cityId = text(row.cityId) || cityIdByName(text(row.city)) || seed?.cityId || '';
  const city = Object.hasOwn(CITY_POIS, cityId) ? CITY_POIS[cityId] : undefined;
  const basePose: CctvPose = {
    lat,
    lon,
    headingDeg: wrapDeg360(safeNumber(row.headingDeg) ?? seed?.headingDeg ?? headingFromId(id)),
    pitchDeg: clamp(safeNumber(row.pitchDeg) ?? seed?.pitchDeg ?? -17, -55, -2),
    fovDeg: clamp(safeNumber(row.fovDeg) ?? seed?.fovDeg ?? 74, 20, 125),
    rangeM: clamp(safeNumber(row.rangeM) ?? seed?.rangeM ?? 700, 120, 2200),
    mountHeightM: clamp(safeNumber(row.mountHeightM) ?? seed?.elevationM ?? 24, 6, 120),
  };
  const groundElevationM = safeNumber(row.groundElevationM) ?? city?.groundElevation ?? 0;
  return {
    id,
    name: text(row.name) || seed?.label || id,
    cityId,
    city: text(row.city) || city?.name || 'Global',
    provider: text(row.provider) || (seed ? 'OSM Camera Grid' : 'Configured CCTV Source'),
    sourceKind: (text(row.sourceKind) || text(row.kind) || (row.url ? 'configured' : 'seed')).toLowerCase(),
    feedType: normalizeFeedType(text(row.feedType) || text(row.type)),
    feedConfigured: text(row.url) !== '',
    headingConfidence: text(row.headingConfidence).toLowerCase() || (seed ? 'high' : 'low'),
    groundElevationM,
    absoluteHeightM: groundElevationM + basePose.mountHeightM,
    license: text(row.license) || text(row.licenseNote),
    credit: text(row.credit),
    code: text(row.code),
    groundHeights: isObject(row.groundHeights) ? (row.groundHeights as unknown as CameraGroundHeights) : null,
    poseSource: row.poseSource === 'curated' ? 'curated' : null,
    basePose,
    calibration: DEFAULT_CALIBRATION,
    calSource: null,
    ...basePose,
  };
}

const text = (value: unknown) => (typeof value === 'string' || typeof value === 'number' ? String(value).trim() : '');
