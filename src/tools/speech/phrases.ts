/** Small pieces of spoken and shown text. All English, with en-US digit grouping. */

import { FEET_PER_METRE } from '../../../contract/units.ts';
import { capitalized } from '../../lib/capitalized.ts';

const FEED_STATE_WORDS: Readonly<Record<string, string>> = {
  stale: 'stale',
  degraded: 'degraded',
  unavailable: 'feed unavailable',
};

/** One clean line of at most `max` characters. */
export function clampText(value: unknown, max = 48): string {
  const text = String(value ?? '')
    .replace(/[\p{Cc}\p{Cf}\s]+/gu, ' ')
    .trim();
  return text.length > max ? `${text.slice(0, max - 1).trimEnd()}…` : text;
}

export function asSentence(text: string): string | null {
  const trimmed = text.trim();
  if (!trimmed) return null;
  return /[.!?…]$/.test(trimmed) ? trimmed : `${trimmed}.`;
}

/** A point inside a word ends none: "gpt-4.1". */
export const firstSentence = (text: string): string => text.split(/(?<=[.!?])\s/, 1)[0]!;

export function joinAnd(items: readonly Maybe[]): string {
  const names = present(items);
  return names.length < 2 ? names.join('') : `${names.slice(0, -1).join(', ')} and ${names.at(-1)}`;
}

/** "a, b and c and 2 more". */
export function joinFirst(items: readonly string[], count: number): string {
  return joinAnd(items.slice(0, count)) + (items.length > count ? ` and ${items.length - count} more` : '');
}

export const grouped = (value: number): string => value.toLocaleString('en-US');

export function kmPhrase(km: number | null | undefined): string | null {
  if (km == null || !Number.isFinite(km)) return null;
  return `${grouped(km < 10 ? Math.round(km * 10) / 10 : Math.round(km))} km`;
}

export function feetPhrase(metres: number | null | undefined): string | null {
  if (metres == null || !Number.isFinite(metres)) return null;
  return `${grouped(Math.round((metres * FEET_PER_METRE) / 100) * 100 || 0)} feet`;
}

const relativeTime = new Intl.RelativeTimeFormat('en-US');

/** "3 hours ago", or "in 2 days". Null for what is no time. */
export function whenPhrase(time: unknown): string | null {
  const hours = (Date.parse(String(time)) - Date.now()) / 3_600_000;
  if (Number.isNaN(hours)) return null;
  if (Math.abs(hours) < 1) return relativeTime.format(Math.round(hours * 60), 'minute');
  return Math.abs(hours) < 48
    ? relativeTime.format(Math.round(hours), 'hour')
    : relativeTime.format(Math.round(hours / 24), 'day');
}

/** Only the states that change what an answer is worth are spoken. */
export const feedStateWord = (state: Maybe): string | null => (state && FEED_STATE_WORDS[state]) || null;

export const feedStateChips = (state: Maybe) => (state && state !== 'nominal' ? [{ label: state }] : []);

export const sourcesOf = (...sources: Maybe[]) => present(sources).map((label) => ({ label }));

/** Turns an id such as "military-installations" into words; leaves a name as it is. */
export function titleLabel(value: unknown, max?: number): string {
  const text = clampText(value, max);
  return /^[a-z0-9-]+$/.test(text) ? text.split('-').map(capitalized).join(' ') : text;
}

export const layerLabel = (result: { label?: Maybe; layerId?: Maybe }): string =>
  clampText(result.label || result.layerId || 'Layer');

export function routePhrase(properties: Readonly<Record<string, unknown>>): string | null {
  if (properties.route) return clampText(properties.route, 40).replace(/\s*[-→>]+\s*/g, ' to ');
  const origin = clampText(properties.routeOrigin, 12);
  const destination = clampText(properties.routeDestination, 12);
  if (origin) return destination ? `${origin} to ${destination}` : `from ${origin}`;
  return destination ? `to ${destination}` : null;
}

/** The distinct clauses of some notes. */
export function splitNotes(...texts: Maybe[]): string[] {
  const clauses = present(texts).flatMap((text) => text.split(';'));
  return [...new Set(present(clauses.map((clause) => clampText(clause, Infinity))))];
}

type Maybe = string | false | null | undefined;

export const present = (items: readonly Maybe[]): string[] => items.filter((item): item is string => Boolean(item));
