/** Finds a thing again by its layer and id: it may have moved, or gone, since the user saw it. */

import type { LatLon } from '../../../contract/geo.ts';
import type { ThingDescription } from '../../data/layerHooks.ts';
import type { DataManager } from '../../data/manager/dataManager.ts';
import { attempt } from '../../lib/attempt.ts';
import { getContextStore, type StoredContextRecord } from '../../overlay/selection/entityContext.ts';
import { entityKindLabel, pickSummaryProperties, summarizeEntity } from '../../places/view/entitySummary.ts';
import { pointOf, textOf } from './args.ts';
import { entityDisplayLabel, type LayerRecord, layerOf } from './contacts.ts';
import type { ToolArgs } from './toolCall.ts';

/** One of the three tells what it is. */
interface FoundEntity extends LatLon {
  readonly thing?: ThingDescription;
  readonly record?: StoredContextRecord;
  /** As the analyst lists it. */
  readonly row?: LayerRecord;
}

/** The target has `layerId` and `id`; its `lat` and `lon` tell apart things that share an id. */
export function findEntity(dataManager: DataManager, target: ToolArgs): FoundEntity | null {
  const layerId = textOf(target.layerId);
  const id = textOf(target.id);
  if (!id || !dataManager.isEnabled(layerId)) return null;

  const thing = attempt(() => layerOf(dataManager, layerId)?.describeThing?.(id));
  if (thing) return { lat: thing.latitude, lon: thing.longitude, thing };

  const record = getContextStore().entities.get(id);
  const recordAt = record?.layerId === layerId && pointOf(record.latitude, record.longitude);
  if (recordAt) return { ...recordAt, record };

  // The item may come from a query that read every record, so none is left out here.
  const rows = attempt(() => layerOf(dataManager, layerId)?.getAnalystRecords?.(2 ** 31)) ?? [];
  const isThere = ({ lat, lon }: LayerRecord) => isSameDegree(lat, target.lat) && isSameDegree(lon, target.lon);
  // Each refresh numbers the fires anew.
  const isMeant = (row: LayerRecord) =>
    layerId === 'local-firms' ? isThere(row) : textOf(row.icao24 ?? row.mmsi ?? row.noradId ?? row.id) === id;
  const matches = (rows as LayerRecord[]).filter(isMeant);
  // Bike stations of different cities share ids, and the other city's may be the one that is loaded now.
  const row = matches.length === 1 && layerId !== 'bikeshare' ? matches[0] : matches.find(isThere);
  const rowAt = pointOf(row?.lat, row?.lon);
  return rowAt ? { ...rowAt, row } : null;
}

export function entityTargetSummary(dataManager: DataManager, target: ToolArgs) {
  const layerId = textOf(target.layerId);
  const id = textOf(target.id);
  if (!layerId) return null;
  const { thing, row, record = getContextStore().entities.get(id), lat, lon } = findEntity(dataManager, target) ?? {};
  if (!thing && !row) return record ? summarizeEntity(record, { includeProperties: true }) : null;
  const { lat: _, lon: __, id: ___, ...rowFacts } = row ?? {};
  const name = thing?.name ?? entityDisplayLabel(row, textOf(target.label) || id);
  return {
    id,
    name,
    layerId,
    layerName: entityKindLabel(layerId),
    source: null,
    latitude: lat,
    longitude: lon,
    properties: pickSummaryProperties({ name, ...(thing ? { kind: thing.kind, ...thing.facts } : rowFacts) }),
    active: true,
  };
}

/** Listed items carry four decimals. */
function isSameDegree(exact: unknown, listed: unknown): boolean {
  return Math.abs(Number(exact) - Number(listed)) < 1e-4;
}
