import { Cartesian3, Color, DistanceDisplayCondition, Entity } from '@cesium/engine';
import { destinationOf } from '../../../contract/geo.ts';
import { formatAge } from '../../data/feedProvenance.ts';
import type { WorldOverlayEntry } from '../../overlay/worldOverlayEntry.ts';
import type { EarthquakeEvent } from './earthquakeSource.ts';

const STRONG_MAGNITUDE = 5;
const RIM_STEP_DEG = 5;
/** A disc that would look smaller than this is drawn as a point of this size. */
const MIN_DISC_PX = 10;
/** The camera's focal length on a canvas 900 px high: width in pixels = width in metres / distance × this. */
const FOCAL_LENGTH_PX = 780;
/** Above any mountain, which would hide it. */
const POINT_HEIGHT_M = 9_000;

function earthquakeDepthColor(depthKm: number | null): Color {
  if ((depthKm ?? 0) < 70) return Color.RED;
  return depthKm! < 300 ? Color.ORANGE : Color.YELLOW;
}

/** A disc on the ground, twice as wide with each step of magnitude, but never too small to be seen. */
export function earthquakeEntity({ stableId, usgsId, lon, lat, depthKm, mag, place, time }: EarthquakeEvent): Entity {
  const radiusM = 2 ** mag * 1_000;
  const color = earthquakeDepthColor(depthKm);
  const isStrong = mag >= STRONG_MAGNITUDE;
  return new Entity({
    id: `earthquake:${stableId}`,
    position: Cartesian3.fromDegrees(lon, lat, POINT_HEIGHT_M),
    point: {
      pixelSize: MIN_DISC_PX,
      color: color.withAlpha(isStrong ? 0.4 : 0.3),
      outlineColor: color.withAlpha(isStrong ? 1 : 0.8),
      outlineWidth: 1.5,
      distanceDisplayCondition: new DistanceDisplayCondition(
        (2 * radiusM * FOCAL_LENGTH_PX) / MIN_DISC_PX,
        Number.POSITIVE_INFINITY,
      ),
    },
    ellipse: {
      semiMajorAxis: radiusM,
      semiMinorAxis: radiusM,
      material: color.withAlpha(isStrong ? 0.4 : 0.3),
    },
    // The engine gives a shape on the ground no outline of its own.
    polyline: {
      positions: rimOf(lat, lon, radiusM),
      clampToGround: true,
      width: isStrong ? 3 : 2,
      material: color.withAlpha(isStrong ? 1 : 0.8),
    },
    properties: { usgsId, mag, place, time, depth: depthKm },
  });
}

export function earthquakeLabelEntry(
  { stableId, lon, lat, depthKm, mag, time }: EarthquakeEvent,
  nowMs = Date.now(),
): WorldOverlayEntry {
  const depth = depthKm !== null && `${Math.max(0, Math.round(depthKm))} km deep`;
  const age = time !== null && formatAge(Math.max(0, Math.floor((nowMs - time) / 1000)));
  return {
    id: stableId,
    position: Cartesian3.fromDegrees(lon, lat),
    variant: 'label',
    title: `M ${mag.toFixed(1)}`,
    details: [[depth, age].filter(Boolean).join(' · ')].filter(Boolean),
    accent: earthquakeDepthColor(depthKm).toCssColorString(),
    priority: Math.round(mag * 1_000),
    gapPx: 15,
    verticalOnly: true,
    placement: 'above',
  };
}

function rimOf(lat: number, lon: number, radiusM: number): Cartesian3[] {
  return Array.from({ length: 360 / RIM_STEP_DEG + 1 }, (_, step) => {
    const point = destinationOf(lat, lon, step * RIM_STEP_DEG, radiusM);
    return Cartesian3.fromDegrees(point.lon, point.lat);
  });
}
