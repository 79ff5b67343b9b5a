import { AWARENESS_RADIUS_M, type AwarenessResults, type Cohort, type FullCohort } from './cohorts.ts';
import { isFlightLayer, type Subject, VESSELS } from './contextSources.ts';

/** What the panel, the cockpit and the agent read. */
export interface GlobalContextSnapshot {
  readonly subject: Subject;
  /** False when its feed has lost it. */
  readonly subjectPresent: boolean;
  readonly evaluatedAt: number | null;
  readonly radiusM: number;
  readonly cohorts: readonly Cohort[];
  readonly navigation: { readonly canPrevious: boolean; readonly canFocus: boolean; readonly canNext: boolean };
}

export function buildAwarenessContextSnapshot(
  subject: Subject,
  results: AwarenessResults | null,
  navigation: GlobalContextSnapshot['navigation'],
  subjectPresent: boolean,
): GlobalContextSnapshot {
  const cohorts = (results?.cohorts ?? []).map(({ navigationNearest: _, provenance: __, ...cohort }) => cohort);
  return {
    subject: { ...subject },
    subjectPresent,
    evaluatedAt: results?.evaluatedAt ?? null,
    radiusM: AWARENESS_RADIUS_M,
    cohorts,
    navigation,
  };
}

export type ContactsWindow = ReturnType<typeof contactsWindowFromSnapshot>;

/** The counts round the subject, as the agent tells them. */
export function contactsWindowFromSnapshot({
  subject,
  radiusM,
  cohorts,
}: Pick<GlobalContextSnapshot, 'subject' | 'radiusM' | 'cohorts'>) {
  const cohortOf = (layerId: string) => cohorts.find(({ id }) => id === layerId);
  const countOf = (layerId: string) => cohortOf(layerId)?.count ?? ('unknown' as const);
  const [flights, military] = [countOf('flights'), countOf('military')];
  const aircraft = flights === 'unknown' || military === 'unknown' ? ('unknown' as const) : flights + military;
  return {
    centeredOn: subject.label || subject.id,
    radiusKm: Math.round(radiusM / 1_000),
    aircraft,
    flights,
    military,
    // Only aircraft have a word for "at least".
    vessels: cohortOf(VESSELS)?.complete ? countOf(VESSELS) : ('unknown' as const),
    complete: aircraft !== 'unknown' && cohorts.every(({ id, complete }) => complete || !isFlightLayer(id)),
  };
}

export type AircraftQuerySnapshot = ReturnType<typeof buildAircraftQuerySnapshot>;

/** Every aircraft in the window, in a copy that stays true while they fly on. */
export function buildAircraftQuerySnapshot(results: AwarenessResults) {
  const { subject, evaluatedAt, radiusM } = results;
  const describe = ({ count, complete, navigationNearest, source, provenance, reason }: FullCohort) => ({
    count,
    complete: count !== null && complete,
    truncated: count === null || !complete,
    items: navigationNearest.map((item) => ({ ...item, position: item.position.clone() })),
    source,
    provenance,
    reason,
  });
  const aircraft = results.cohorts.filter(({ id }) => isFlightLayer(id));
  return {
    subject: { ...subject, position: subject.position.clone() },
    evaluatedAt,
    radiusM,
    cohorts: Object.fromEntries(aircraft.map((cohort) => [cohort.id, describe(cohort)])),
    contactsWindow: contactsWindowFromSnapshot(results),
  };
}

/** Whether bearings can be told from the aircraft that the user sits in. */
export function directionMarkerStatus({
  snapshot = null,
  info = null,
}: {
  snapshot?: GlobalContextSnapshot | null;
  info?: { layerId?: string; icao24?: string; id?: string } | null;
}) {
  const { subject, subjectPresent } = snapshot ?? {};
  const isTracked =
    subject !== undefined && subject.layerId === info?.layerId && subject.id === (info.icao24 ?? info.id);
  const contactLost = subjectPresent === false;
  const mode = !snapshot ? 'standby' : contactLost ? 'lost' : isTracked ? 'tracked' : 'foreign';
  return {
    visible: snapshot !== null,
    mode,
    subjectMatchesTracked: isTracked,
    aircraftRelative: isTracked,
    contactLost,
  } as const;
}
