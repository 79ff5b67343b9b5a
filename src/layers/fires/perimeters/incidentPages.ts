import type { IncidentIndexEntry, PerimeterRecord } from '../../../../contract/fires.ts';
import { incidentIdFromLink, isPublicationCurrent, matchIncidentPageWithComplex } from './incidentMatching.ts';
import type { IncidentIndexSource, IncidentPublicationSource } from './perimeterSources.ts';

const INCIDENT_INDEX_REFRESH_MS = 6 * 3_600_000;

export interface IncidentPagesOptions {
  inciwebSource: IncidentIndexSource;
  inciwebPublications: IncidentPublicationSource;
  /** A link may be known now that wasn't before. */
  onChange(): void;
  now(): number;
}

/** Finds the InciWeb page of a fire. After a failure there is no link until a later try succeeds. */
export function createIncidentPages({ inciwebSource, inciwebPublications, onChange, now }: IncidentPagesOptions) {
  const publications = new Map<string, Awaited<ReturnType<IncidentPublicationSource['getPublication']>>>();
  const asking = new Set<string>();
  let index: readonly IncidentIndexEntry[] = [];
  let indexedAt = Number.NEGATIVE_INFINITY;
  let isUnavailable = false;

  async function askOnce(key: string, signal: AbortSignal, ask: () => Promise<unknown>): Promise<void> {
    if (asking.has(key)) return;
    asking.add(key);
    const hasAnswer = await ask().then(
      () => true,
      () => false,
    );
    asking.delete(key);
    if (hasAnswer && !signal.aborted) onChange();
  }

  return {
    refreshIncidentIndex(signal: AbortSignal): void {
      if (now() - indexedAt < INCIDENT_INDEX_REFRESH_MS) return;
      void askOnce('index', signal, async () => {
        const answer = await inciwebSource.getIndex({ signal }).catch(() => null);
        if (answer) [index, indexedAt] = [answer, now()];
        isUnavailable = !answer && index.length === 0 && !signal.aborted;
      });
    },
    /** The lack of a link says nothing then. */
    isUnavailable: () => isUnavailable,
    /** Null until the page is known to be about this fire. Each page's dates are asked for once. */
    linkOf(incident: Omit<PerimeterRecord, 'polygons'>, signal: AbortSignal): string | null {
      const link = matchIncidentPageWithComplex(index, incident);
      const id = link && incidentIdFromLink(link);
      if (!id) return null;
      const publication = publications.get(id);
      if (publication) return isPublicationCurrent(publication, { ...incident, nowMs: now() }) ? link : null;
      void askOnce(id, signal, async () =>
        publications.set(id, await inciwebPublications.getPublication(id, { signal })),
      );
      return null;
    },
  };
}
