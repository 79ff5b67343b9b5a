import { type LatLon, METRES_PER_DEGREE, radians } from '../../../../contract/geo.ts';
import type { Bounds } from '../../../app/vectorTiles/tileMaths.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { boxOf } from '../../../engine/inDegrees.ts';
import { fitsInTiles, MIN_INSTALLATION_TILE_ZOOM } from './installationsSource.ts';

export type Coverage = { readonly kind: 'viewport' } | { readonly kind: 'subject'; readonly radiusM: number };

export interface LoadArea {
  /** Its east is less than its west across the antimeridian. */
  readonly box: Bounds;
  readonly coverage: Coverage;
}

/** Round the context's subject if there is one, else what the camera sees; null when that is only sky. */
export function loadArea(viewer: GlobeViewer, anchor: LatLon | null): LoadArea | null {
  return (anchor && subjectLoadBox(anchor)) || viewportBox(viewer);
}

/** As wide as map tiles can serve, which near the poles is less. */
export function subjectLoadBox({ lat, lon }: LatLon): LoadArea | null {
  if (!(Math.abs(lat) <= 85)) return null;
  for (let radiusM = 100_000; radiusM >= 10_000; radiusM *= 0.8) {
    const halfHeight = radiusM / METRES_PER_DEGREE;
    const halfWidth = halfHeight / Math.max(0.05, Math.cos(radians(lat)));
    const box = {
      south: Math.max(-85, lat - halfHeight),
      west: Math.max(-180, lon - halfWidth),
      north: Math.min(85, lat + halfHeight),
      east: Math.min(180, lon + halfWidth),
    };
    if (fitsInTiles(box, MIN_INSTALLATION_TILE_ZOOM))
      return { box, coverage: { kind: 'subject', radiusM: Math.round(radiusM) } };
  }
  return null;
}

function viewportBox({ camera }: GlobeViewer): LoadArea | null {
  const view = camera.computeViewRectangle();
  if (!view || !(view.north > view.south) || view.east === view.west) return null;
  return { box: boxOf(view), coverage: { kind: 'viewport' } };
}
