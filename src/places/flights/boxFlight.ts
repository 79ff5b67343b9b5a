import { BoundingSphere, Cartesian3, Math as EngineMath, HeadingPitchRange, Matrix4 } from '@cesium/engine';
import { radians, wrapDeg360, wrapLongitude } from '../../../contract/geo.ts';
import type { PlaceBox } from '../../../contract/places.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { flyToFreeView } from '../../overlay/camera/freeView.ts';
import {
  beginFlight,
  CANCELLED_SEARCH,
  type CancelledSearch,
  DEFAULT_DURATION_S,
  type FlightOptions,
} from './flight.ts';

export const KM_PER_DEGREE = 111.32;
export const MAX_LATITUDE = 89.9;
/** Round a village that the map knows only as a tiny box. */
const MIN_MARGIN_KM = 5.5;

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

/** Looks straight down on a box, with a margin around it, in the part of the view that no panel covers. False for an invalid box. */
export function flyToViewBounds(
  viewer: GlobeViewer,
  box: PlaceBox | null,
  options: BoxFlightOptions = {},
): BoxFlight | CancelledSearch | false {
  const { duration = DEFAULT_DURATION_S, beforeFly, navigationMode = 'overview' } = options;
  const metrics = viewportMetrics(box);
  if (!box || !metrics) return false;
  const { centerLat, centerLng, latSpanKm, lonSpanKm } = metrics;
  const spanKm = Math.max(latSpanKm, lonSpanKm);
  const radiusM = 1000 * (spanKm / 2 + Math.max(MIN_MARGIN_KM, 0.12 * spanKm));
  if (beforeFly?.() === false) return CANCELLED_SEARCH;
  const targetPosition = Cartesian3.fromDegrees(centerLng, centerLat);
  flyToFreeView(viewer, new BoundingSphere(targetPosition, radiusM), {
    offset: new HeadingPitchRange(0, -EngineMath.PI_OVER_TWO, 0),
    duration,
    endTransform: Matrix4.IDENTITY,
    ...beginFlight(viewer, options),
  });
  return { targetPosition, boundingRadius: 0, range: null, viewBounds: box, navigationMode };
}
