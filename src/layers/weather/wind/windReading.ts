import { Cartesian2, type Cartesian3 } from '@cesium/engine';
import type { LatLon } from '../../../../contract/geo.ts';
import { governorRequestRender } from '../../../app/renderGovernor.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { listenToScene } from '../../../engine/sceneEvents.ts';
import { element } from '../../../lib/element.ts';
import { cameraHorizonOccluder } from '../../../overlay/sprites/spritePass.ts';
import { projectAsSeen } from '../../../overlay/styleLens.ts';
import {
  formatWindSpeed,
  sampleWindAt,
  sampleWindScalar,
  toWindField,
  type WindOverlay,
  type WindSnapshot,
  windDirectionName,
  windSpeed,
} from './windField.ts';
import { WIND_FIELD_PALETTES } from './windPalettes.ts';

export interface WindReading {
  readonly coordinates: string;
  readonly wind: string;
  readonly explanation: string;
  /** In m/s. */
  readonly speed?: number;
  readonly from?: string;
  readonly scalarLabel?: string;
  readonly scalarValue?: string;
}

export const FIELD_LABELS = {
  none: 'Wind motion',
  speed: 'Wind speed',
  pressure: 'Sea-level pressure',
  temperature: 'Air temperature · 2 m',
} as const;

export function windReadingAt(
  snapshot: WindSnapshot | null,
  place: LatLon | null,
  { units, overlay }: { units: string; overlay: WindOverlay },
): WindReading {
  if (!snapshot || !place) {
    return {
      coordinates: 'No surface reading',
      wind: 'Aim the map center at Earth',
      explanation: 'A location reading needs a loaded forecast and the Earth at the center of the view.',
    };
  }
  const { lat, lon } = place;
  const { u, v } = sampleWindAt(toWindField(snapshot), lon, lat);
  const [speed, from] = [windSpeed(u, v), windDirectionName(u, v)];
  const reading = {
    speed,
    from,
    coordinates: `${Math.abs(lat).toFixed(2)}°${lat < 0 ? 'S' : 'N'} · ${Math.abs(lon).toFixed(2)}°${lon < 0 ? 'W' : 'E'}`,
    wind: `${formatWindSpeed(speed, units)} ${from === 'Calm' ? '· calm' : `from ${from}`}`,
    explanation:
      'Interpolated model forecast on an approximately 1° grid. Broad weather patterns, not a street-level measurement.',
  };
  const value = overlay === 'none' ? null : sampleWindScalar(snapshot, lon, lat, overlay);
  if (overlay === 'none' || value === null) return reading;
  const scalarValue =
    overlay === 'speed' ? formatWindSpeed(value, units) : `${value.toFixed(1)} ${WIND_FIELD_PALETTES[overlay].units}`;
  return { ...reading, scalarLabel: FIELD_LABELS[overlay], scalarValue };
}

/** A ring that stays on the place of the reading. Returns a function that undoes it. */
export function showWindInspectionMarker(
  { scene, camera, container, canvas }: GlobeViewer,
  position: Cartesian3,
): () => void {
  const marker = element('div', { class: 'zlm-wind-inspection-marker', 'aria-hidden': 'true', hidden: true });
  const point = new Cartesian2();
  container.append(marker);
  const stop = listenToScene(scene.postRender, 'wind reading', () => {
    const isInSight = cameraHorizonOccluder(camera).isPointVisible(position) && projectAsSeen(scene, position, point);
    marker.hidden =
      !isInSight || point.x < 0 || point.y < 0 || point.x > canvas.clientWidth || point.y > canvas.clientHeight;
    marker.style.left = `${point.x}px`;
    marker.style.top = `${point.y}px`;
  });
  governorRequestRender('wind reading');
  return () => {
    stop();
    marker.remove();
  };
}
