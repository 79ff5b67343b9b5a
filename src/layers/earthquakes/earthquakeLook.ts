import { Cartesian3, Color, Entity } from '@cesium/engine';
import { destinationOf } from '../../../contract/geo.ts';
import type { WorldOverlayEntry } from '../../overlay/worldOverlayEntry.ts';
import type { EarthquakeEvent } from './earthquakeSource.ts';

const STRONG_MAGNITUDE = 5;
const RIM_STEP_DEG = 5;

function earthquakeDepthColor(depthKm: number | null): Color {
  if ((depthKm ?? 0) < 70) return Color.RED;
  return depthKm! < 300 ? Color.ORANGE : Color.YELLOW;
}

/** A disc on the ground, twice as wide with each step of magnitude. */
export function earthquakeEntity({ stableId, usgsId, lon, lat, depthKm, mag, place, time }: EarthquakeEvent): Entity {
  const radiusM = 2 ** mag * 1_000;
  const color = earthquakeDepthColor(depthKm);
  const isStrong = mag >= STRONG_MAGNITUDE;
  return new Entity({
    id: `earthquake:${stableId}`,
    position: Cartesian3.fromDegrees(lon, lat),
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

export function earthquakeLabelEntry({ stableId, lon, lat, depthKm, mag }: EarthquakeEvent): WorldOverlayEntry {
  return {
    id: stableId,
    position: Cartesian3.fromDegrees(lon, lat),
    variant: 'label',
    title: `M${mag.toFixed(1)}`,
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
