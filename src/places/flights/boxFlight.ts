import { Cartesian3, Matrix4, Rectangle } from '@cesium/engine';
import { radians, wrapDeg360, wrapLongitude } from '../../../contract/geo.ts';
import type { PlaceBox } from '../../../contract/places.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import {
  beginFlight,
  CANCELLED_SEARCH,
  type CancelledSearch,
  DEFAULT_DURATION_S,
  type FlightOptions,
} from './flight.ts';

export const KM_PER_DEGREE = 111.32;
export const MAX_LATITUDE = 89.9;

export interface BoxFlightOptions extends FlightOptions {
  /** Asked just before the camera moves; false refuses the flight. */
  beforeFly?: () => unknown;
  navigationMode?: string;
}

export interface BoxFlight {
  readonly targetPosition: Cartesian3;
  readonly boundingRadius: 0;
  readonly range: null;
  readonly viewBounds: PlaceBox;
  readonly navigationMode: string;
}

/** Null unless all four corner numbers are finite. */
export function viewportMetrics(box: PlaceBox | null | undefined) {
  if (!box) return null;
  const { southwest, northeast } = box;
  const [latSpanDeg, eastward] = [northeast.lat - southwest.lat, northeast.lng - southwest.lng];
  if (!Number.isFinite(latSpanDeg + eastward)) return null;
  const lonSpanDeg = eastward >= 360 ? 360 : wrapDeg360(eastward);
  const centerLat = (southwest.lat + northeast.lat) / 2;
  const centerLng = wrapLongitude(southwest.lng + lonSpanDeg / 2);
  const latSpanKm = Math.abs(latSpanDeg) * KM_PER_DEGREE;
  const lonSpanKm = lonSpanDeg * KM_PER_DEGREE * Math.cos(radians(centerLat));
  return {
    latSpanDeg,
    lonSpanDeg,
    centerLat,
    centerLng,
    latSpanKm,
    lonSpanKm,
    spanKm: Math.hypot(latSpanKm, lonSpanKm),
  };
}

/** Looks straight down on a box, with a margin around it. False for an invalid box. */
export function flyToViewBounds(
  viewer: GlobeViewer,
  box: PlaceBox | null,
  options: BoxFlightOptions = {},
): BoxFlight | CancelledSearch | false {
  const { duration = DEFAULT_DURATION_S, beforeFly, navigationMode = 'overview' } = options;
  const metrics = viewportMetrics(box);
  if (!box || !metrics) return false;
  const { latSpanDeg, lonSpanDeg, centerLat, centerLng } = metrics;
  const latPad = Math.max(0.05, Math.abs(latSpanDeg) * 0.12);
  const lonReach = lonSpanDeg / 2 + Math.max(0.05, lonSpanDeg * 0.12);
  const destination = Rectangle.fromDegrees(
    lonReach >= 180 ? -180 : wrapLongitude(centerLng - lonReach),
    Math.max(-MAX_LATITUDE, box.southwest.lat - latPad),
    lonReach >= 180 ? 180 : wrapLongitude(centerLng + lonReach),
    Math.min(MAX_LATITUDE, box.northeast.lat + latPad),
  );
  if (beforeFly?.() === false) return CANCELLED_SEARCH;
  viewer.camera.flyTo({ destination, duration, endTransform: Matrix4.IDENTITY, ...beginFlight(viewer, options) });
  const targetPosition = Cartesian3.fromDegrees(centerLng, centerLat);
  return { targetPosition, boundingRadius: 0, range: null, viewBounds: box, navigationMode };
}
