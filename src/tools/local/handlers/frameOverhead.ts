import { BoundingSphere, Cartesian3, Cartographic, HeadingPitchRange } from '@cesium/engine';
import { radians } from '../../../../contract/geo.ts';
import type { DataLayer } from '../../../data/dataLayer.ts';
import { holdsCircle } from '../../../data/loadedArea.ts';
import { latLonOf } from '../../../engine/inDegrees.ts';
import { pickScreenCenter } from '../../../places/view/screenPicks.ts';
import { dataPanelDisplayName } from '../../../ui/dataPanel/layerGroups.ts';
import { resolveLayerId } from '../aliases.ts';
import { clampedOf, wordOf } from '../args.ts';
import { feedOutage, layerOf } from '../contacts.ts';
import { refusal, type ToolHandler } from '../toolContext.ts';
import { orderMove } from './navigation.ts';

const DEFAULT_RADIUS_KM: Readonly<Record<string, number>> = { satellites: 3_000, 'ais-live-vessels': 120 };
const OTHER_RADIUS_KM = 150;
const MAX_FRAMED = 80;
const MAX_REPORTED = 5;
const MIN_SPHERE_M = 8_000;
const SPHERE_MARGIN = 1.25;
const RANGE_PER_RADIUS = 2.4;

interface Contact extends Partial<Record<'id' | 'icao24' | 'mmsi' | 'label' | 'callsign' | 'name', string | number>> {
  readonly position: Cartesian3;
}

export const handleFrameOverhead: ToolHandler = (args, context) => {
  const { viewer, dataManager, controls } = context;
  const target = wordOf(args.target) || 'flights';
  const layerId = resolveLayerId(target)!;
  const layer = layerOf(dataManager, layerId);
  if (!layer) return refusal(`Unknown target layer: ${args.target}`);
  if (!dataManager.isEnabled(layerId)) {
    return refusal(`The ${dataPanelDisplayName(layer)} layer is not enabled`, { layerId });
  }

  const reachKm = clampedOf(args.radiusKm, 10, 20_000) ?? DEFAULT_RADIUS_KM[layerId] ?? OTHER_RADIUS_KM;
  const radiusKm = Math.round(reachKm);
  const centre = pickScreenCenter(viewer) ?? viewer.camera.positionWC;
  const contacts = nearestContacts(layer, centre, reachKm * 1000);
  if (contacts.length === 0) {
    const outage = feedOutage(dataManager, layerId);
    if (outage) return refusal(outage, { layerId });
    const area = layer.getLoadedArea?.();
    const place = latLonOf(Cartographic.fromCartesian(centre));
    if (area && !holdsCircle(area, { ...place, radiusKm })) {
      const error = `None loaded within ${radiusKm} km, but there may be some. ${area.hint ?? ''}`.trim();
      return refusal(error, { layerId, radiusKm, complete: false });
    }
    return refusal(`No ${target} within ${radiusKm} km of the current view`, { layerId, radiusKm, count: 0 });
  }

  const sphere = BoundingSphere.fromPoints(contacts.map(({ position }) => position));
  sphere.radius = Math.max(sphere.radius * SPHERE_MARGIN, MIN_SPHERE_M);
  const pitch = radians(layerId === 'satellites' ? -35 : -62);
  return orderMove('frame', () => {
    const offset = new HeadingPitchRange(viewer.camera.heading, pitch, sphere.radius * RANGE_PER_RADIUS);
    viewer.camera.flyToBoundingSphere(sphere, { offset, duration: 2 });
    const detectionEnabled =
      controls.getDetectionState().detectionMode !== 'OFF' || controls.setDetection({ mode: 'dense' }).ok;
    const nearest = contacts.slice(0, MAX_REPORTED).map(describeContact);
    return { ok: true, layerId, radiusKm, count: contacts.length, detectionEnabled, nearest };
  });
};

function nearestContacts(layer: DataLayer, centre: Cartesian3, radiusM: number): readonly Contact[] {
  if (layer.getNearby) return layer.getNearby(centre, radiusM, MAX_FRAMED);
  return (layer.getAllPositions?.(800) ?? [])
    .map((contact) => ({ ...contact, distanceM: Cartesian3.distance(centre, contact.position) }))
    .filter(({ distanceM }) => distanceM <= radiusM)
    .sort((a, b) => a.distanceM - b.distanceM)
    .slice(0, MAX_FRAMED);
}

function describeContact({ id, icao24, mmsi, label, callsign, name }: Contact) {
  return {
    id: id ?? icao24 ?? mmsi ?? null,
    ...(icao24 && { icao24: String(icao24) }),
    ...(mmsi && { mmsi: String(mmsi) }),
    label: label || callsign || name || null,
  };
}
