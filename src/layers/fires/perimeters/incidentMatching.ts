import type { IncidentIndexEntry, IncidentPublication, PerimeterRecord } from '../../../../contract/fires.ts';
import { outsideAddress } from '../../../app/clientEnvironment.ts';

const PUBLICATION_CREATED_WINDOW_MS = 60 * 86_400_000;
const PUBLICATION_CHANGED_WINDOW_MS = 180 * 86_400_000;

type Named = Pick<PerimeterRecord, 'name' | 'state' | 'complexName'>;

const pagePrefix = () => `${outsideAddress('incidentPages')}/node/`;

/** "2024 Park Fire", "2024-Park", "Park Fire 2024", "Park (CA-BTU-012345)" and "PARK" are the same. */
function normalizeIncidentTitle(title: string, unit = ''): string {
  const [, state, office] = /^([a-z]{2})-?([a-z0-9]{2,4})$/i.exec(unit.trim()) ?? [];
  const unitAtEnd = state && new RegExp(`[ (-]+${state}-?${office}(-\\d{1,9})?\\)?$`, 'i');
  return title
    .trim()
    .replace(/\s+/g, ' ')
    .replace(unitAtEnd || /$^/, '')
    .toLowerCase()
    .replace(/^(19|20)\d\d( ?- ?| )(?=.)/, '')
    .replace(/(?<=.)( ?- ?| )(19|20)\d\d$/, '')
    .replace(/ fire$/, '');
}

/** The link to the incident's page. Names repeat, so without a state only a single match counts. */
function matchIncidentPage(index: readonly IncidentIndexEntry[], { name, state }: Named): string | null {
  if (!name) return null;
  const title = normalizeIncidentTitle(name);
  const code = /^US-([a-z]{2})$/i.exec(state ?? '')?.[1]?.toUpperCase();
  const ids = index
    .filter(
      ({ incident_title, tau }) =>
        normalizeIncidentTitle(incident_title, tau) === title && tau.toUpperCase().startsWith(code ?? ''),
    )
    .map(({ incident_id }) => String(incident_id))
    .filter((id) => /^\d+$/.test(id))
    .sort((a, b) => Number(b) - Number(a));
  return ids.length === 1 || (code && ids.length > 1) ? pagePrefix() + ids[0] : null;
}

export function matchIncidentPageWithComplex(index: readonly IncidentIndexEntry[], incident: Named): string | null {
  return matchIncidentPage(index, incident) ?? matchIncidentPage(index, { ...incident, name: incident.complexName });
}

export function incidentIdFromLink(link: string): string | null {
  const id = link.slice(pagePrefix().length);
  return link.startsWith(pagePrefix()) && /^\d+$/.test(id) ? id : null;
}

/** False for the page of an earlier fire of the same name. */
export function isPublicationCurrent(
  { createdMs, changedMs }: IncidentPublication,
  { discoveredTime, nowMs = Date.now() }: { discoveredTime?: number; nowMs?: number },
): boolean {
  if (createdMs !== null && discoveredTime != null) return createdMs >= discoveredTime - PUBLICATION_CREATED_WINDOW_MS;
  return changedMs !== null && nowMs - changedMs <= PUBLICATION_CHANGED_WINDOW_MS;
}
