import { Cartesian2 } from '@cesium/engine';
import type { DataManager } from '../../../data/manager/dataManager.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { attempt } from '../../../lib/attempt.ts';
import { findPickOwner, resolvePickId } from '../../../overlay/picking/pickOwners.ts';
import {
  type ContextEntity,
  getContextStore,
  isContextRecordActive,
} from '../../../overlay/selection/entityContext.ts';
import { scenePointAt } from '../../../overlay/styleLens.ts';
import { pickWorldFromScreen } from '../../../places/view/screenPicks.ts';
import { clampedOf, textOf } from '../args.ts';
import { layerOf } from '../contacts.ts';
import { cameraKey } from './cameraKey.ts';
import { DEFAULT_POINTER_RADIUS_KM, type EntityReference, type PointerPick } from './pointerSnapshot.ts';
import { canvasSize } from './pointerTracker.ts';

const ENTITY_KIND_BY_LAYER: Readonly<Record<string, string>> = {
  flights: 'aircraft',
  military: 'aircraft',
  'local-adsb': 'aircraft',
  'ais-live-vessels': 'vessel',
  satellites: 'satellite',
  'local-firms': 'fire',
};
const PICK_EXCLUDED_OWNERS = ['trails'];

/** Gives the function that tells what lies at a point of the canvas. */
export function createPointerPick({ viewer, dataManager }: { viewer: GlobeViewer; dataManager: DataManager }) {
  return (x: number, y: number): PointerPick | null => {
    const { width, height } = canvasSize(viewer.scene.canvas);
    if (!width || !height) return null;
    // The ground first: after a pick its depth would have to be drawn anew.
    const ground = attempt(() => pickWorldFromScreen(viewer, x / width, y / height));
    const picked = attempt(() => viewer.scene.pick(scenePointAt(viewer.scene, new Cartesian2(x, y))));
    return {
      entity: entityReferenceFromPick(picked, { dataManager }),
      ground: ground ? { lat: ground.lat, lon: ground.lon, heightM: Math.round(ground.height) } : null,
      radiusKm: pointerRadiusKm(viewer.camera.positionCartographic.height),
      cameraKey: cameraKey(viewer),
    };
  };
}

interface Picked {
  readonly id?: unknown;
  readonly primitive?: { readonly id?: unknown };
}

function entityReferenceFromPick(
  picked: Picked | null | undefined,
  { dataManager }: { dataManager: DataManager },
): EntityReference | null {
  if (!picked) return null;
  return referenceFromContext(picked, dataManager) ?? referenceFromOwner(picked, dataManager);
}

function referenceFromContext(picked: Picked, dataManager: DataManager): EntityReference | null {
  const record = [picked.id, picked.primitive?.id, picked.primitive]
    .map((carrier) => getContextStore().entities.get((carrier as ContextEntity | undefined)?.__zlmContextId ?? ''))
    .find((candidate) => isContextRecordActive(candidate, dataManager));
  if (!record) return null;
  const { layerId, properties } = record;
  const id = (layerId === 'ais-live-vessels' && textOf(properties?.mmsi)) || record.id;
  return {
    layerId,
    id,
    label: textOf(record.label) || textOf(properties?.name) || textOf(record.layerName) || id,
    kind: ENTITY_KIND_BY_LAYER[layerId] ?? 'feature',
    lat: record.latitude ?? null,
    lon: record.longitude ?? null,
  };
}

function referenceFromOwner(picked: Picked, dataManager: DataManager): EntityReference | null {
  const pickedId = resolvePickId(picked);
  const layerId = findPickOwner(pickedId);
  if (!pickedId || !layerId || PICK_EXCLUDED_OWNERS.includes(layerId) || !dataManager.isEnabled(layerId)) return null;
  // What the camera follows is drawn by an entity of its own, with the layer's name before the id.
  const id = pickedId.startsWith(`${layerId}:`) ? pickedId.slice(layerId.length + 1) : pickedId;
  const layer = layerOf(dataManager, layerId);
  const thing = attempt(() => layer?.describeThing?.(id));
  return {
    layerId,
    id,
    label: thing?.name || layer?.name || id,
    kind: thing?.kind ?? 'feature',
    lat: thing?.latitude ?? null,
    lon: thing?.longitude ?? null,
    altitudeM: thing?.altitudeM ?? null,
  };
}

function pointerRadiusKm(cameraHeightM: number): number {
  const radiusKm = cameraHeightM > 0 ? clampedOf((cameraHeightM / 1000) * 0.75, 5, 400) : undefined;
  return Math.round(radiusKm ?? DEFAULT_POINTER_RADIUS_KM);
}
