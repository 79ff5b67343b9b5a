/** A selected thing in few words, for the agent. */

import { isContextRecordActive, type StoredContextRecord } from '../../overlay/selection/entityContext.ts';

const FIRST_KEYS = [
  'name',
  'operator',
  'owner',
  'brand',
  'addr:city',
  'addr:state',
  'country',
  'capacity',
  'output',
  'osm_id',
  'source',
];
const MAX_PROPERTIES = 12;
const MAX_VALUE_LENGTH = 180;
const KIND_LABELS = new Map([
  ['local-datacenters', 'Datacenter'],
  ['local-dams', 'Dam'],
  ['telegeography-submarine-cables', 'Submarine Cable'],
  ['local-firms', 'Active Fire'],
]);

export function summarizeEntity(record: StoredContextRecord, { includeProperties = false } = {}) {
  const { id, label, layerId, layerName, source, latitude, longitude } = record;
  const properties: Readonly<Record<string, unknown>> = { ...record.properties };
  return {
    id,
    name: displayValue(label) || displayValue(properties.name) || entityKindLabel(layerId),
    layerId: layerId || null,
    layerName: layerName || entityKindLabel(layerId),
    source: source ?? null,
    latitude: latitude ?? null,
    longitude: longitude ?? null,
    ...(includeProperties && { properties: pickSummaryProperties(properties) }),
    active: isContextRecordActive(record),
  };
}

/** At most twelve properties as short texts, the most telling first. */
export function pickSummaryProperties(properties: Readonly<Record<string, unknown>>): Record<string, string> {
  const { tags, ...own } = properties;
  const all: Record<string, unknown> = { ...own, ...(typeof tags === 'object' && tags) };
  const entries = [...new Set([...FIRST_KEYS, ...Object.keys(all)])].map((key) => [key, displayValue(all[key])]);
  return Object.fromEntries(entries.filter(([, text]) => text).slice(0, MAX_PROPERTIES));
}

function displayValue(value: unknown): string {
  const text = typeof value === 'object' ? '' : String(value).trim();
  if (text === 'null' || text === 'undefined') return '';
  return text.length > MAX_VALUE_LENGTH ? `${text.slice(0, MAX_VALUE_LENGTH - 3)}...` : text;
}

export function entityKindLabel(layerId: string | null | undefined): string {
  return KIND_LABELS.get(layerId ?? '') ?? (layerId || 'Entity');
}
