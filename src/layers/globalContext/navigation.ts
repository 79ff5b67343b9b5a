import { AIRCRAFT_LAYERS } from '../../../contract/flights.ts';
import type { ChangeOrigin } from '../../data/dataLayer.ts';
import { AWARENESS_RADIUS_M } from './cohorts.ts';
import { type Contact, identityOf, isFlightLayer, type Subject, subjectKey } from './contextSources.ts';
import type { GlobalContextState } from './contextState.ts';
import type { Focus } from './focus.ts';

const AWARENESS_MAX_SEARCH_RADIUS_M = 16_000_000;
const SEARCH_LIMITS = { flights: 25_000, military: 5_000 };

export interface NavigationOptions {
  targetLayer?: string | null;
  /** Any part of a class, a type code or a type's name. */
  aircraftClass?: string | null;
  aircraftOnly?: boolean;
  origin?: ChangeOrigin;
}

interface Candidate {
  readonly layerId: string;
  readonly id: string;
  readonly distanceM: number;
  readonly visited: boolean;
}

function aircraftClassMatchesFilter(item: Partial<Contact>, filter: string | null | undefined): boolean {
  const wanted = filter?.trim().toLowerCase();
  const { aircraftClass, klass, type, typeCode, typeName } = item;
  return (
    !wanted || [aircraftClass, klass, type, typeCode, typeName].some((text) => text?.toLowerCase().includes(wanted))
  );
}

/** Steps back through the subjects so far, and on to the nearest that wasn't one yet. */
export function createNavigation(state: GlobalContextState, { requestFocus }: Pick<Focus, 'requestFocus'>) {
  const cohortOf = (layerId?: string) => state.results?.cohorts.find(({ id }) => id === layerId);
  /** Then nobody knows what is near, and nothing new is offered. */
  const isSubjectFeedUnknown = () => cohortOf(state.subject?.layerId)?.count === null;

  function fits(
    layerId: string,
    item: Partial<Contact>,
    { targetLayer, aircraftClass, aircraftOnly }: NavigationOptions,
  ): boolean {
    if ((aircraftOnly && !isFlightLayer(layerId)) || (targetLayer && targetLayer !== layerId)) return false;
    return aircraftClassMatchesFilter(item, aircraftClass);
  }

  function historyFits(entry: Subject, options: NavigationOptions): boolean {
    const item = cohortOf(entry.layerId)?.navigationNearest.find((near) => identityOf(near) === entry.id);
    return fits(entry.layerId, item ?? entry, options);
  }

  /** One that can't be had any more is stepped over. */
  function walkHistory(step: 1 | -1, options: NavigationOptions): boolean {
    for (let index = state.historyIndex + step; state.history[index]; index += step) {
      const entry = state.history[index]!;
      if (!historyFits(entry, options)) continue;
      const before = state.historyIndex;
      state.historyIndex = index; // those who hear of the new subject ask what lies before and after it
      if (requestFocus(entry.layerId, entry.id, { origin: options.origin, isRetracing: true })) return true;
      state.historyIndex = before;
    }
    return false;
  }

  function candidatesOf(layerId: string, items: readonly Contact[], options: NavigationOptions): Candidate[] {
    const own = subjectKey(state.subject);
    return items.flatMap((item) => {
      const id = identityOf(item);
      const key = subjectKey({ layerId, id });
      if (!id || key === own || !fits(layerId, item, options)) return [];
      return [{ layerId, id, distanceM: item.distanceM ?? item.distance ?? 0, visited: state.visited.has(key) }];
    });
  }

  /** New ones first, then those of the subject's own kind, then the nearest. */
  function selectNavigationTargets(options: NavigationOptions): Candidate[] {
    const isOther = ({ layerId }: Candidate) => Number(layerId !== state.subject?.layerId);
    return (state.results?.cohorts ?? [])
      .flatMap(({ id, navigationNearest }) => candidatesOf(id, navigationNearest, options))
      .sort((a, b) => Number(a.visited) - Number(b.visited) || isOther(a) - isOther(b) || a.distanceM - b.distanceM);
  }

  function flightsWithin(radiusM: number, options: NavigationOptions, limit?: number): Candidate[] {
    const { subject } = state;
    if (!subject || !isFlightLayer(subject.layerId)) return [];
    return AIRCRAFT_LAYERS.flatMap((layerId) => {
      const near = state.layers[layerId]?.getNearby?.(subject.position, radiusM, limit ?? SEARCH_LIMITS[layerId], {
        includeHidden: true,
      });
      return candidatesOf(layerId, near ?? [], options);
    });
  }

  function searchOutwards(options: NavigationOptions): Candidate | undefined {
    for (let radiusM = AWARENESS_RADIUS_M; radiusM <= AWARENESS_MAX_SEARCH_RADIUS_M; radiusM *= 2) {
      const fresh = flightsWithin(radiusM, options).filter(({ visited }) => !visited);
      if (fresh.length > 0) return fresh.reduce((a, b) => (b.distanceM < a.distanceM ? b : a));
    }
  }

  function resetNavigationVisitedCycle(): void {
    state.visited.clear();
    state.visited.add(subjectKey(state.subject));
  }

  function findExpandedFlightTarget(options: NavigationOptions): Candidate | undefined {
    if (!isFlightLayer(state.subject?.layerId) || (options.targetLayer && !isFlightLayer(options.targetLayer))) return;
    const found = searchOutwards(options);
    if (found) return found;
    resetNavigationVisitedCycle();
    return searchOutwards(options);
  }

  function nextTarget(options: NavigationOptions): Candidate | undefined {
    const candidates = selectNavigationTargets(options);
    const isExhausted = candidates.every(({ visited }) => visited);
    const hasAircraft = candidates.some(({ layerId }) => isFlightLayer(layerId));
    const beyond = isExhausted || !hasAircraft ? findExpandedFlightTarget(options) : undefined;
    if (beyond || !isExhausted) return beyond ?? candidates[0];
    resetNavigationVisitedCycle();
    return candidates[0];
  }

  return {
    navigatePrevious: (options: NavigationOptions = {}) => walkHistory(-1, options),
    navigateNext(options: NavigationOptions = {}): boolean {
      if (walkHistory(1, options)) return true;
      const target = state.subject && !isSubjectFeedUnknown() ? nextTarget(options) : undefined;
      return target !== undefined && requestFocus(target.layerId, target.id, { origin: options.origin });
    },
    /** Asked at every redraw: the whole sky is searched only when the window is empty. */
    canNavigateNext(): boolean {
      if (state.historyIndex < state.history.length - 1) return true;
      if (!state.results || isSubjectFeedUnknown()) return false;
      return (
        state.results.cohorts.some(({ count }) => count) ||
        flightsWithin(AWARENESS_MAX_SEARCH_RADIUS_M, {}, 2).length > 0
      );
    },
  };
}
