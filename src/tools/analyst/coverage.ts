/** What an answer says about the records behind it. */
import { ANALYST_FIELD_INDEX, agentLayerById } from '../../../contract/tools/agentLayers.ts';
import type { FeedStateSnapshot } from '../../data/feedProvenance.ts';
import {
  type AnalystCoverage,
  type AnalystRecordSource,
  type AnalystRefusal,
  type LayerCoverage,
  type LayerStatus,
  refuse,
} from './analystTypes.ts';

const VIEWPORT_LOAD_NOTE = 'the flights layer loads by viewport';

export function readLayer(source: AnalystRecordSource, layerKey: string) {
  const rows = source.getRecords(layerKey);
  const snapshot = source.getLayerSnapshot(layerKey);
  const { total, truncated = false } = source.getRecordCoverage(layerKey, rows);
  const status = analystLayerStatus(snapshot, rows.length, source.isWarming(layerKey));
  const note = status === 'empty' && source.getEmptyNote(layerKey);
  const { window } = ANALYST_FIELD_INDEX[layerKey]!;
  const coverage: LayerCoverage = {
    layerKey,
    status,
    ...(note && { note }),
    returned: rows.length,
    total,
    truncated: truncated || (total ?? 0) > rows.length,
    ...(window && { window }),
    ...feedFacts(snapshot),
  };
  return { key: layerKey, rows, snapshot, coverage };
}

export function feedFacts({ feedState, source, lastUpdate, enabled, error }: FeedStateSnapshot) {
  return { feedState, source, lastUpdate, enabled, error };
}

/** An empty layer has answered: none. One that is off, loading or broken has not. */
export function hasAnswered({ status }: LayerCoverage): boolean {
  return status === 'ok' || status === 'empty';
}

/** For layers of which none has answered. */
export function refuseUnanswered(layersQueried: readonly LayerCoverage[]): AnalystRefusal {
  const layers = layersQueried.map(({ layerKey }) => layerKey);
  const subject = `${layers.join(', ')} ${layers.length === 1 ? 'is' : 'are'}`;
  const layerStatus = layersQueried.map(({ layerKey, status }) => ({ layerKey, status }));
  const details = { layers, layerStatus, coverage: { layersQueried, scope: 'none' } };
  if (layerStatus.every(({ status }) => status === 'off'))
    return refuse('LAYER_OFF', `${subject} off. Offer to turn it on.`, details);
  return layerStatus.some(({ status }) => status === 'loading')
    ? refuse('NOT_READY', `${subject} still loading or off — no records yet.`, details)
    : refuse('FEED_UNAVAILABLE', `${subject} unavailable or off right now.`, details);
}

export function recordTotals(layers: readonly LayerCoverage[]): AnalystCoverage['records'] {
  const sum = (of: 'returned' | 'total') => layers.reduce((all, layer) => all + (layer[of] ?? 0), 0);
  return {
    returned: sum('returned'),
    total: layers.some(({ total }) => total === null) ? null : sum('total'),
    truncated: layers.some(({ truncated }) => truncated),
  };
}

export function displayNotes({ layersQueried, records }: AnalystCoverage, usesDistance: boolean) {
  const [returned, total] = [records.returned, records.total].map((count) => count?.toLocaleString('en-US'));
  const caveat = [
    records.truncated &&
      (total ? `counted ${returned} of ${total} loaded records` : `counted the first ${returned} loaded records`),
    ...layersQueried.map((layer) =>
      layer.note ? `${layer.layerKey}: ${layer.note}` : !hasAnswered(layer) && `${layer.layerKey} ${layer.status}`,
    ),
    ...layersQueried.map(({ layerKey }) => {
      const { caveat } = ANALYST_FIELD_INDEX[layerKey]!;
      return usesDistance && caveat && `${layerKey}: ${caveat}`;
    }),
  ]
    .filter(Boolean)
    .join('; ');
  const window = [...new Set(layersQueried.flatMap((layer) => layer.window ?? []))].join('; ');
  return { ...(window && { window }), ...(caveat && { caveat }) };
}

/** Whether the count was taken in a circle: the view, a radius, or the Contacts window. */
export function isAroundPoint({ scope }: AnalystCoverage): boolean {
  return /^(view|radius|window):/.test(scope);
}

/** A circle may reach beyond what such a layer has loaded. */
export function withViewportLoadNote(coverage: AnalystCoverage): AnalystCoverage {
  const { layersQueried, note } = coverage;
  const loadsByViewport = layersQueried.some(({ layerKey }) => agentLayerById(layerKey)?.query?.viewportLoaded);
  if (!isAroundPoint(coverage) || !loadsByViewport || note?.includes(VIEWPORT_LOAD_NOTE)) return coverage;
  return { ...coverage, note: note ? `${note}; ${VIEWPORT_LOAD_NOTE}` : VIEWPORT_LOAD_NOTE };
}

function analystLayerStatus(
  { enabled, feedState, error }: FeedStateSnapshot,
  recordsRead: number,
  warming: boolean,
): LayerStatus {
  if (!enabled) return 'off';
  if (recordsRead > 0) return 'ok';
  // However lately it was switched on: waiting won't help a feed that is down or has no key.
  if (feedState === 'unavailable') return 'error';
  if (warming || feedState === 'loading') return 'loading';
  return error ? 'error' : 'empty';
}
