import { type Cartesian3, Cartographic } from '@cesium/engine';
import { haversineKm, type LatLon } from '../../../contract/geo.ts';
import { type Circle, holdsCircle } from '../../data/loadedArea.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { latLonOf } from '../../engine/inDegrees.ts';
import { pickViewMiddle } from '../../engine/viewMiddle.ts';

/** The circle in which ships are asked for. Null stands for the whole world. */
export type AisQueryArea = Circle | null;

const AIS_QUERY_MIN_RADIUS_KM = 10;
const AIS_QUERY_GLOBAL_ABOVE_KM = 450;
/** Of the previous radius. */
const AREA_CHANGE_FRACTION = 0.25;
/** CONTACTS counts the ships within 250 km. The rest lets the subject move on for a quarter of the radius. */
const SUBJECT_RADIUS_KM = 350;

function aisQueryRadiusKm(altitudeM: number): number | null {
  const km = altitudeM / 1000;
  return km <= AIS_QUERY_GLOBAL_ABOVE_KM ? Math.max(km, AIS_QUERY_MIN_RADIUS_KM) : null;
}

/** Round the middle of the picture and back to the camera, or only under the camera when the middle shows the sky. */
export function readAisQueryArea(viewer: GlobeViewer): AisQueryArea {
  const { positionCartographic } = viewer.camera;
  const radiusKm = aisQueryRadiusKm(positionCartographic.height);
  const below = placeOf(positionCartographic);
  if (radiusKm === null || !below) return null;
  const middle = pickViewMiddle(viewer);
  const place = (middle && placeOf(Cartographic.fromCartesian(middle))) || below;
  return { ...place, radiusKm: radiusKm + haversineKm(place.lat, place.lon, below.lat, below.lon) };
}

export function subjectAreaOf(position: Cartesian3 | null): Circle | null {
  const place = position && placeOf(Cartographic.fromCartesian(position));
  return place && { ...place, radiusKm: SUBJECT_RADIUS_KM };
}

/** One area where one holds the other, else both, that of the subject first. */
export function joinAreas(view: AisQueryArea, subject: Circle | null): AisQueryArea[] {
  if (!subject || (view && holdsCircle({ parts: [view] }, subject))) return [view];
  return view && holdsCircle({ parts: [subject] }, view) ? [subject] : [subject, view];
}

export function isInAreas(areas: readonly AisQueryArea[], { lat, lon }: LatLon): boolean {
  return areas.some((area) => !area || haversineKm(area.lat, area.lon, lat, lon) <= area.radiusKm);
}

export function aisQueryAreaChanged(previous: AisQueryArea, next: AisQueryArea): boolean {
  if (!previous || !next) return previous !== next;
  const movedKm = haversineKm(previous.lat, previous.lon, next.lat, next.lon);
  return Math.max(movedKm, Math.abs(next.radiusKm - previous.radiusKm)) >= AREA_CHANGE_FRACTION * previous.radiusKm;
}

function placeOf(place: Cartographic): LatLon | null {
  return Number.isFinite(place.latitude + place.longitude) ? latLonOf(place) : null;
}
