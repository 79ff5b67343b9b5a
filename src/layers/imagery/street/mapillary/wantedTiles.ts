import type { Tile } from '../../../../app/vectorTiles/tileMaths.ts';
import type { GlobeViewer } from '../../../../engine/globeViewer.ts';
import { cameraNadir } from '../../../../engine/inDegrees.ts';
import {
  listCoverageTiles,
  overviewZoomForHeight,
  sequenceZoomForHeight,
  type ViewBox,
} from '../geometry/coverageTiles.ts';
import type { GroundCaster } from '../geometry/groundCaster.ts';
import { streetDistanceM } from '../geometry/lines.ts';
import { computeViewBounds, groundHeightUnderCamera, groundOnScreen } from '../geometry/view.ts';

const MAX_SEQUENCE_TILES = 9;
const MAX_OVERVIEW_TILES = 16;
const MIN_FAR_LIMIT_M = 2500;
/** A camera that looks ahead doesn't see the streets below it, which are next when it turns. */
const NEAR_RANGE_M = 1000;
const WHOLE_WORLD: ViewBox = [-180, -85, 180, 85];

/** All of one zoom, the most wanted first. None when the camera doesn't see the ground. */
export function wantedTiles(viewer: GlobeViewer, groundCaster: GroundCaster): Tile[] {
  const groundHeight = groundHeightUnderCamera(viewer, groundCaster);
  const heightM = viewer.camera.positionCartographic.height - groundHeight;
  const overviewZoom = overviewZoomForHeight(heightM);
  if (overviewZoom !== null) {
    const box = (overviewZoom > 1 && computeViewBounds(viewer)) || WHOLE_WORLD;
    return listCoverageTiles(box, overviewZoom, { limit: MAX_OVERVIEW_TILES });
  }
  const zoom = sequenceZoomForHeight(heightM);
  const view = { groundHeight, maxRange: Math.max(MIN_FAR_LIMIT_M, 10 * heightM) };
  const focus = { from: cameraNadir(viewer.camera), to: groundOnScreen(viewer, 0.5, 0.5, view) };
  const isOblique = !focus.to || streetDistanceM(focus.from, focus.to) > Math.max(1, heightM);
  const box = computeViewBounds(viewer, { ...view, nearRange: isOblique ? NEAR_RANGE_M : 0 });
  return box && zoom ? listCoverageTiles(box, zoom, { limit: MAX_SEQUENCE_TILES, focus }) : [];
}
