import { Cartesian3, type Cartographic, SceneTransforms } from '@cesium/engine';
import { AIRCRAFT_LAYERS } from '../../../contract/flights.ts';
import { EARTH_RADIUS_M, type LatLon, radians, wrapLongitude } from '../../../contract/geo.ts';
import type { DataManager } from '../../data/manager/dataManager.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { latLonOf } from '../../engine/inDegrees.ts';
import {
  getContextStore,
  isContextRecordActive,
  type StoredContextRecord,
} from '../../overlay/selection/entityContext.ts';
import { summarizeEntity } from '../../places/view/entitySummary.ts';
import { sampleGroundHeight } from '../../places/view/screenPicks.ts';
import { pointOf } from './args.ts';
import { canvasSize } from './deixis/pointerTracker.ts';

const VIEW_ENTITY_CANDIDATES = 64;
/** Their records say nothing of their height, so their place on the screen is not known. */
const ALOFT_LAYERS = [...AIRCRAFT_LAYERS, 'satellites'];
/** High ground can be seen from this far beyond the horizon. */
const BEYOND_HORIZON_M = 300_000;

export interface VisibleEntityOptions {
  readonly layerId?: string;
  readonly limit: number;
  /** Only the things nearest to it are examined. */
  readonly target: Cartographic | null;
}

interface Candidate extends LatLon {
  readonly record: StoredContextRecord;
  readonly distance: number;
}

/** The known things on the screen, the one nearest to its middle first. */
export function listVisibleEntities(viewer: GlobeViewer, dataManager: DataManager, options: VisibleEntityOptions) {
  const { scene, camera } = viewer;
  const { width, height } = canvasSize(scene.canvas);
  const reachM = Math.sqrt(2 * EARTH_RADIUS_M * Math.max(0, camera.positionCartographic.height)) + BEYOND_HORIZON_M;
  return nearestCandidates(dataManager, options)
    .flatMap(({ record, lat, lon }) => {
      const position = Cartesian3.fromDegrees(lon, lat, sampleGroundHeight(viewer, lon, lat));
      // The far side of the Earth projects onto the screen too.
      if (Cartesian3.distance(position, camera.positionWC) > reachM) return [];
      const pixel = SceneTransforms.worldToWindowCoordinates(scene, position);
      if (!pixel || Math.min(pixel.x, pixel.y, width - pixel.x, height - pixel.y) < 0) return [];
      return { record, offsetPx: Math.hypot(pixel.x - width / 2, pixel.y - height / 2) };
    })
    .sort((a, b) => a.offsetPx - b.offsetPx)
    .slice(0, options.limit)
    .map(({ record }) => summarizeEntity(record, { includeProperties: true }));
}

/** The store may hold thousands of records: it is not sorted, and only a few are projected. */
function nearestCandidates(dataManager: DataManager, { layerId, target }: VisibleEntityOptions): Candidate[] {
  const centre = target && latLonOf(target);
  const nearest: Candidate[] = [];
  for (const record of getContextStore().entities.values()) {
    if ((layerId && record.layerId !== layerId) || ALOFT_LAYERS.includes(record.layerId)) continue;
    const point = pointOf(record.latitude, record.longitude);
    if (!point || !isContextRecordActive(record, dataManager)) continue;
    insertTopByDistance(nearest, { record, ...point, distance: centre ? squaredDegrees(centre, point) : 0 });
  }
  return nearest;
}

function insertTopByDistance(nearest: Candidate[], candidate: Candidate): void {
  const index = nearest.findLastIndex(({ distance }) => distance <= candidate.distance) + 1;
  nearest.splice(index, 0, candidate);
  if (nearest.length > VIEW_ENTITY_CANDIDATES) nearest.pop();
}

function squaredDegrees(a: LatLon, b: LatLon): number {
  return (a.lat - b.lat) ** 2 + (wrapLongitude(a.lon - b.lon) * Math.cos(radians((a.lat + b.lat) / 2))) ** 2;
}
