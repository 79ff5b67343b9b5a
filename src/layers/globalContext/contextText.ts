import type { Cohort } from './cohorts.ts';
import type { Contact } from './contextSources.ts';

export const NO_TEXT = '—';

export function contactLabel({ callsign, name, label, id, icao24, mmsi }: Partial<Contact>): string {
  return [callsign, name, label, id, icao24, mmsi].map((text) => String(text ?? '').trim()).find(Boolean) ?? NO_TEXT;
}

export function formatAwarenessDistance(metres: number): string {
  if (!(metres >= 0 && Number.isFinite(metres))) return NO_TEXT;
  return metres < 1_000 ? `${Math.round(metres)} m` : `${(metres / 1_000).toFixed(metres < 10_000 ? 1 : 0)} km`;
}

export function formatCohortCount({ count, complete }: Pick<Cohort, 'count' | 'complete'>): string {
  return count === null ? '?' : `${complete ? '' : 'At least '}${count.toLocaleString('en-US')}`;
}
