/** Finds a thing again by its layer and id: it may have moved, or gone, since the user saw it. */

import type { LatLon } from '../../../contract/geo.ts';
import { FEET_PER_METRE } from '../../../contract/units.ts';
import type { DataManager } from '../../data/manager/dataManager.ts';
import { attempt } from '../../lib/attempt.ts';
import { getContextStore, type StoredContextRecord } from '../../overlay/selection/entityContext.ts';
import { entityKindLabel, pickSummaryProperties, summarizeEntity } from '../../places/view/entitySummary.ts';
import { numberOf, pointOf, textOf } from './args.ts';
import { AIRCRAFT_LAYERS, entityDisplayLabel, findInLayer, type LayerRecord, layerOf } from './contacts.ts';
import type { ToolArgs } from './toolCall.ts';

export interface EntityPosition extends LatLon {
  readonly found?: LayerRecord;
  readonly record?: StoredContextRecord;
}

/** The target has `layerId` and `id`; its `lat` and `lon` tell apart things that share an id. */
export function findEntityPosition(dataManager: DataManager, target: ToolArgs): EntityPosition | null {
  const layerId = textOf(target.layerId);
  const id = textOf(target.id);
  if (!id || !dataManager.isEnabled(layerId)) return null;

  const found = attempt(() => findInLayer(dataManager, layerId, id));
  const foundAt = pointOf(found?.latitude, found?.longitude);
  if (foundAt) return { ...foundAt, found };

  const record = getContextStore().entities.get(id);
  const recordAt = record?.layerId === layerId && pointOf(record.latitude, record.longitude);
  if (recordAt) return { ...recordAt, record };

  // The item may come from a query that read every record, so none is left out here.
  const rows = attempt(() => layerOf(dataManager, layerId)?.getAnalystRecords?.(2 ** 31)) ?? [];
  const matches = (rows as LayerRecord[]).filter(
    (row) => textOf(row.icao24 ?? row.mmsi ?? row.noradId ?? row.id) === id,
  );
  // Bike stations of different cities share ids, and the other city's may be the one that is loaded now.
  const match =
    matches.length === 1 && layerId !== 'bikeshare'
      ? matches[0]
      : matches.find(({ lat, lon }) => isSameDegree(lat, target.lat) && isSameDegree(lon, target.lon));
  const matchAt = pointOf(match?.lat, match?.lon);
  return matchAt ? { ...matchAt, found: match } : null;
}

export function entityTargetSummary(dataManager: DataManager, target: ToolArgs) {
  const layerId = textOf(target.layerId);
  const id = textOf(target.id);
  if (!layerId) return null;
  const position = findEntityPosition(dataManager, target);
  if (!position?.found) {
    const record = position?.record ?? getContextStore().entities.get(id);
    return record ? summarizeEntity(record, { includeProperties: true }) : null;
  }
  const { found, lat, lon } = position;
  const name = entityDisplayLabel(found, textOf(target.label) || id);
  const facts = AIRCRAFT_LAYERS.includes(layerId) ? aircraftFacts(found) : { mmsi: found.mmsi, noradId: found.noradId };
  return {
    id,
    name,
    layerId,
    layerName: entityKindLabel(layerId),
    source: null,
    latitude: lat,
    longitude: lon,
    properties: pickSummaryProperties({ name, ...facts }),
    active: true,
  };
}

function aircraftFacts(aircraft: LayerRecord) {
  const { callsign, registration, airline, typeName, typeCode, origin, destination } = aircraft;
  const altitudeM = numberOf(aircraft.altitudeM);
  return {
    callsign,
    registration,
    operator: airline,
    type: typeName || typeCode,
    route: origin && destination ? `${origin} → ${destination}` : '',
    altitude: altitudeM === undefined ? '' : `${Math.round(altitudeM * FEET_PER_METRE)} ft`,
  };
}

/** Listed items carry four decimals. */
function isSameDegree(exact: unknown, listed: unknown): boolean {
  return Math.abs(Number(exact) - Number(listed)) < 1e-4;
}
