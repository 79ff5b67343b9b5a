import { HttpError } from './httpError.ts';

/** Reads a number from the query. Throws a 400 when it is not within the limits. */
export function readNumber(query: URLSearchParams, name: string, least: number, most: number): number {
  const text = query.get(name)?.trim();
  const value = text ? Number(text) : Number.NaN;
  if (value >= least && value <= most) return value;
  throw new HttpError(400, `"${name}" must be a number from ${least} to ${most}.`);
}

export interface Point {
  readonly lat: number;
  readonly lon: number;
}

export function readPoint(query: URLSearchParams, latName = 'lat', lonName = 'lon'): Point {
  return { lat: readNumber(query, latName, -90, 90), lon: readNumber(query, lonName, -180, 180) };
}

/** The text of a search, with single blanks. */
export function readSearchText(query: URLSearchParams, name = 'q'): string {
  const text = (query.get(name) ?? '').replace(/\s+/g, ' ').trim();
  if (text && text.length <= 300) return text;
  throw new HttpError(400, `"${name}" must be a text of 1 to 300 characters.`);
}
