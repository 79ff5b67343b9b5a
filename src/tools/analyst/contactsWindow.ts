/** "How many aircraft are nearby" is what the Contacts panel shows. The agent then counts the panel's own aircraft. */
import { haversineKm } from '../../../contract/geo.ts';
import { buildFeedStateSnapshot, summarizeFeedStates } from '../../data/feedProvenance.ts';
import type { DataManager } from '../../data/manager/dataManager.ts';
import { isFlightLayer } from '../../layers/globalContext/contextSources.ts';
import {
  type AircraftQuerySnapshot,
  type ContactsWindow,
  contactsWindowFromSnapshot,
} from '../../layers/globalContext/snapshots.ts';
import { clamp } from '../../lib/clamp.ts';
import type {
  AnalystAnswer,
  AnalystCoverage,
  AnalystQuery,
  AnalystRow,
  AnalystScope,
  LayerCoverage,
} from './analystTypes.ts';
import { displayNotes, feedFacts, hasAnswered } from './coverage.ts';
import { type AnalystMemory, MAX_LISTED } from './queryEngine.ts';
import { ANALYST_RECORD_CAP, type AnalystLayers, globalContextOf, liveRecords, placeOf } from './recordSource.ts';
import { scanAnalystRecords } from './scanRecords.ts';
import { validateAnalystQuery } from './validateQuery.ts';

const WINDOW_LISTED = 12;
const SAME_CENTER_KM = 1;

type Cohort = AircraftQuerySnapshot['cohorts'][string];

export interface ContactsWindowAnswer extends AnalystMemory {
  /** What the tool's result says of the window itself. */
  readonly facts: { readonly window: object; readonly contactsWindow: ContactsWindow };
}

/** The panel's counts; null while it has no subject. */
export function contactsWindowSnapshot(dataManager: Pick<DataManager, 'layers'>): ContactsWindow | null {
  const snapshot = globalContextOf(dataManager)?.getContextSnapshot();
  return snapshot ? contactsWindowFromSnapshot(snapshot) : null;
}

/** Null unless the question is the panel's: aircraft alone, in the panel's own circle. */
export async function contactsWindowAnswer(
  dataManager: AnalystLayers,
  query: AnalystQuery,
  engineAnswer: AnalystAnswer,
  isCurrent: () => boolean,
): Promise<ContactsWindowAnswer | null> {
  const { layers = [], scope } = query;
  const { followUp, layersQueried: read } = engineAnswer.coverage;
  // The window holds only aircraft: a question that also names ships would lose them.
  if (followUp || scope?.kind !== 'radius' || layers.length === 0 || !layers.every(isFlightLayer)) return null;
  const snapshot = globalContextOf(dataManager)?.getAircraftQuerySnapshot();
  if (!snapshot || !isWindowScope(scope, snapshot)) return null;
  const { cohorts, contactsWindow, evaluatedAt } = snapshot;
  // The panel keeps nothing of a stale feed, where the engine still counts the old records and says that they are old.
  if (read.some((layer) => hasAnswered(layer) && cohorts[layer.layerKey]?.count == null)) return null;

  const distances = new Map<AnalystRow, number>();
  const distanceOf = (row: AnalystRow) => distances.get(row);
  const rows = read.map(({ layerKey }) => ({
    key: layerKey,
    rows: cohortRows(dataManager, layerKey, cohorts[layerKey]!, distances),
  }));
  const limit = Number.isFinite(Number(query.limit))
    ? clamp(Math.round(Number(query.limit)), 1, MAX_LISTED)
    : WINDOW_LISTED;
  const scan = await scanAnalystRecords(rows, {
    ...validateAnalystQuery(query, layers).spec!,
    limit,
    distanceOf,
    isCurrent,
  });
  if (!scan) return null;

  const feeds = read.map(({ layerKey }) => buildFeedStateSnapshot(cohorts[layerKey]!.provenance));
  const layersQueried = read.map((layer, i): LayerCoverage => {
    const { count, complete } = cohorts[layer.layerKey]!;
    return {
      ...layer,
      returned: count ?? 0,
      total: complete ? count : null,
      truncated: !complete,
      ...feedFacts(feeds[i]!),
    };
  });
  const isWhole = layersQueried.every(({ truncated }) => !truncated);
  const complete = isWhole && scan.unknown.length === 0 && layersQueried.every(({ gap }) => !gap);
  const { centeredOn, radiusKm, flights, military, aircraft } = contactsWindow;
  const scopeLabel = `within ${radiusKm} km of ${centeredOn}`;
  const lowerBound = isWhole
    ? ''
    : '; the count is a lower bound because at least one layer reached its retained limit';
  const { centeredOn: _, ...kept } = engineAnswer;
  const coverage: AnalystCoverage = {
    layersQueried,
    records: { returned: scan.count, total: isWhole ? scan.count : null, truncated: !isWhole },
    scope: `window:${radiusKm}km@${centeredOn}`,
    note: `Contacts panel snapshot at ${new Date(evaluatedAt).toISOString()} — the same retained cohort supplies the card, speech, and follow-up memory${lowerBound}.`,
    feedProvenance: summarizeFeedStates(feeds),
    followUp: false,
  };
  const answer: AnalystAnswer = {
    ...kept,
    count: scan.count,
    complete,
    items: scan.items,
    summary: scan.summary,
    scopeLabel,
    display: { scope: `${scopeLabel} (Contacts window)`, ...displayNotes(coverage, scan, false) },
    coverage,
  };
  const window = {
    engine: 'contacts-window',
    centeredOn,
    radiusKm,
    flights,
    military,
    aircraft,
    complete,
    evaluatedAt,
  };
  return { answer, matched: scan.matched, distanceOf, facts: { window, contactsWindow } };
}

function isWindowScope({ center, km }: AnalystScope, { subject, radiusM }: AircraftQuerySnapshot): boolean {
  const place = placeOf(subject.position);
  if (!place || (km != null && Math.abs(km * 1000 - radiusM) > 1)) return false;
  return !center || haversineKm(center.lat, center.lon, place.lat, place.lon) <= SAME_CENTER_KM;
}

/** The layer's own record of each aircraft, or what the panel kept of one that has gone since. */
function cohortRows(
  dataManager: AnalystLayers,
  layerId: string,
  { items }: Cohort,
  distances: Map<AnalystRow, number>,
): AnalystRow[] {
  const live = new Map(liveRecords(dataManager, layerId, ANALYST_RECORD_CAP).map((record) => [record.icao24, record]));
  return items.map((item) => {
    const { id, icao24, callsign, altitudeM, velocityMps, aircraftClass } = item as typeof item & AnalystRow;
    const row = live.get(icao24) ?? {
      id,
      icao24,
      callsign,
      altitudeM,
      speedMps: velocityMps,
      aircraftClass,
      ...placeOf(item.position),
    };
    distances.set(row, item.distanceM / 1000);
    return row;
  });
}
