import type { Cartesian3 } from '@cesium/engine';
import type { OptionChip } from '../../../data/rowControls.ts';
import type { EntityContextRecord } from '../../../overlay/selection/entityContext.ts';
import type { WorldOverlayEntry } from '../../../overlay/worldOverlayEntry.ts';
import type { SatellitePosition } from '../orbits/propagation.ts';
import type { DenseStatus } from './catalogLoader.ts';
import type { Satellite } from './satelliteCatalog.ts';
import { ISS_COLOR, ISS_NORAD_ID, satelliteClassLabel } from './satelliteClasses.ts';

export const ISS_OVERLAY_SOURCE = 'satellites-iss';
export const ISS_OVERLAY_COHORT = { cohortLimit: 1, collisionCapacity: 1, moving: true, solveIntervalMs: 125 };
const SATELLITE_TRACKED_ACCENT = '#ffd84d';

export function createIssOverlayEntry(position: () => Cartesian3 | undefined): WorldOverlayEntry {
  return {
    id: String(ISS_NORAD_ID),
    position,
    variant: 'label',
    title: 'ISS',
    accent: ISS_COLOR,
    priority: 1000,
    collisionGroup: 'ambient-label',
    paintLane: 'ambient-label',
    distanceScale: { near: 1_000_000, nearValue: 1, far: 30_000_000, farValue: 0.4 },
    gapPx: 14,
    verticalOnly: true,
    placement: 'above',
    edgeFade: 'keyhole',
    horizonCull: true,
    terrainOcclusion: false,
  };
}

export function trackedSatelliteCard(
  satellite: Satellite,
  altitudeM: number | undefined,
  docked: readonly Satellite[],
) {
  const altitude = altitudeM === undefined ? '?' : Math.round(altitudeM / 1000);
  const details = [satelliteClassLabel(satellite), `${altitude} km · NORAD ${satellite.noradId}`];
  const [first, ...others] = docked.map(({ name }) => name).sort();
  if (first) details.push(`DOCKED · ${first}${others.length > 0 ? ` · +${others.length}` : ''}`);
  return { title: satellite.name, details, accent: SATELLITE_TRACKED_ACCENT };
}

export function satelliteContextRecord(satellite: Satellite, position: SatellitePosition | null): EntityContextRecord {
  const id = String(satellite.noradId);
  return {
    id,
    layerId: 'satellites',
    layerName: 'Satellites',
    source: 'CelesTrak',
    label: satellite.name,
    latitude: position?.latitude,
    longitude: position?.longitude,
    properties: { ...satelliteFacts(satellite, position), operator: '' },
  };
}

export function satelliteFacts(satellite: Satellite, position: SatellitePosition | null) {
  return {
    name: satellite.name,
    noradId: String(satellite.noradId),
    class: satelliteClassLabel(satellite),
    altitude: position ? `${Math.round(position.altitude / 1000).toLocaleString('en-US')} km` : '',
  };
}

export function denseChip(status: DenseStatus, failure: string | null): OptionChip {
  const look = {
    idle: { label: 'DENSE', state: 'idle', title: 'Add the full Starlink broadband shell (thousands of extra points)' },
    loading: { label: 'DENSE ···', state: 'loading', title: 'Loading the Starlink shell…' },
    failed: { label: 'DENSE ✕', state: 'error', title: `Starlink ${failure ?? 'load failed'} — click to retry` },
    ready: {
      label: 'DENSE',
      state: 'active',
      title: 'Showing the full Starlink shell — click for the core catalog only',
    },
  }[status];
  const [active, busy] = [status === 'ready', status === 'loading'];
  return { id: 'catalog', ...look, active, busy, disabled: busy, params: { catalog: active ? 'core' : 'dense' } };
}
