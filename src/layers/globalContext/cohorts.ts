import { Cartographic } from '@cesium/engine';
import { AIRCRAFT_AGGREGATOR } from '../../../contract/flights.ts';
import type { LayerStats } from '../../data/dataLayer.ts';
import { holdsCircle, type LoadedArea } from '../../data/loadedArea.ts';
import { latLonOf } from '../../engine/inDegrees.ts';
import {
  AWARENESS_SOURCE_LAYERS,
  type AwarenessSourceState,
  type Contact,
  INSTALLATIONS,
  identityOf,
  isFlightLayer,
  type SourceLayerId,
  type SourceLayers,
  type SourceStates,
  type Subject,
} from './contextSources.ts';

export const AWARENESS_RADIUS_M = 250_000;
const AWARENESS_QUERY_LIMIT = 20_000;
const AWARENESS_NAVIGATION_LIMIT = 10_000;
const AWARENESS_DISPLAY_LIMIT = 10;

const COHORTS: Readonly<Record<SourceLayerId, readonly [label: string, source: string]>> = {
  flights: ['Flights', 'OpenSky'],
  military: ['Military flights', AIRCRAFT_AGGREGATOR],
  'ais-live-vessels': ['AIS vessels', 'AISStream'],
  'military-installations': ['Mapped installations', 'OpenStreetMap'],
};

export type NearContact = Contact & { readonly distanceM: number };

/** What one source knows round the subject, and how far that can be trusted. */
export interface Cohort {
  readonly id: SourceLayerId;
  readonly label: string;
  readonly source: string;
  readonly coverage: string | null;
  readonly relationship: 'NEARBY' | 'UNKNOWN';
  /** Null when the feed can't answer. That is not the same as none. */
  readonly count: number | null;
  readonly complete: boolean;
  readonly truncated: boolean;
  readonly reason: string;
  /** The few that are listed. */
  readonly nearest: readonly NearContact[];
}

export interface FullCohort extends Cohort {
  readonly navigationNearest: readonly NearContact[];
  readonly provenance: { id: string; name: string; enabled: boolean; source: string; stats: LayerStats };
}

export interface AwarenessResults {
  readonly subject: Subject;
  readonly evaluatedAt: number;
  readonly radiusM: number;
  readonly cohorts: readonly FullCohort[];
}

export function evaluateSubject(subject: Subject, layers: SourceLayers, states: SourceStates): AwarenessResults {
  const cohorts = AWARENESS_SOURCE_LAYERS.map((id) => cohortOf(id, subject, layers, states[id]));
  return { subject, evaluatedAt: Date.now(), radiusM: AWARENESS_RADIUS_M, cohorts };
}

function cohortOf(id: SourceLayerId, subject: Subject, layers: SourceLayers, state: AwarenessSourceState): FullCohort {
  const { available, enabled, stale, stats, loaded } = state;
  const [label, defaultSource] = COHORTS[id];
  const source = stats.source || defaultSource;
  const coverage = id === INSTALLATIONS ? (stats.coverage ?? 'CURRENT VIEWPORT ONLY') : null;
  const about = {
    id,
    label,
    source,
    coverage,
    provenance: { id, name: label, enabled, source, stats: { ...stats, source } },
  };
  function unknown(reason: string): FullCohort {
    const nothing = { nearest: [], navigationNearest: [], complete: true, truncated: false };
    return { ...about, ...nothing, relationship: 'UNKNOWN', count: null, reason };
  }
  if (!available || stale) {
    return unknown((id === INSTALLATIONS && stats.statusMessage) || (available ? 'feed stale' : 'feed unavailable'));
  }

  const coveredM = typeof stats.coverageRadiusM === 'number' ? stats.coverageRadiusM : null;
  // Two more than are kept: one may be the subject, and the other shows that there are too many.
  const found = layers[id]?.getNearby?.(subject.position, coveredM ?? AWARENESS_RADIUS_M, AWARENESS_QUERY_LIMIT + 2, {
    includeHidden: true,
  });
  const others = (found ?? [])
    .filter((item) => id !== subject.layerId || identityOf(item) !== subject.id)
    .map((item) => ({ ...item, distanceM: item.distanceM ?? item.distance ?? Number.NaN }))
    .filter(({ distanceM }) => distanceM >= 0);
  const count = Math.min(others.length, AWARENESS_QUERY_LIMIT);
  // The sites say in words how far they were searched.
  const isSurveyed = id === INSTALLATIONS || isLoadedRound(subject, loaded);
  if (!isSurveyed && count === 0) return unknown('not loaded here yet');
  const complete = isSurveyed && others.length === count;
  return {
    ...about,
    relationship: count > 0 ? 'NEARBY' : 'UNKNOWN',
    count,
    complete,
    truncated: !complete,
    reason: reasonFor(id, count > 0, coveredM),
    nearest: others.slice(0, AWARENESS_DISPLAY_LIMIT),
    navigationNearest: others.slice(0, isFlightLayer(id) ? AWARENESS_QUERY_LIMIT : AWARENESS_NAVIGATION_LIMIT),
  };
}

function isLoadedRound({ position }: Subject, loaded: LoadedArea): boolean {
  const place = latLonOf(Cartographic.fromCartesian(position));
  return holdsCircle(loaded, { ...place, radiusKm: AWARENESS_RADIUS_M / 1_000 });
}

function reasonFor(id: SourceLayerId, hasAny: boolean, coveredM: number | null): string {
  if (id !== INSTALLATIONS)
    return hasAny ? 'observed or mapped nearby context' : 'no observed or mapped objects in current feeds';
  if (coveredM === null)
    return hasAny ? 'mapped matches from the loaded viewport' : 'viewport feed is not a complete 250 km survey';
  const km = Math.round(coveredM / 1_000);
  return hasAny
    ? `mapped matches within ${km} km of the subject`
    : `none mapped within ${km} km; not a complete 250 km survey`;
}
