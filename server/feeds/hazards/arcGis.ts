import * as v from 'valibot';

/** One feature of an ArcGIS layer that was asked for GeoJSON. */
export interface Feature {
  readonly geometry: { readonly type: string; readonly coordinates: unknown[] };
  readonly properties: Readonly<Record<string, unknown>>;
}

const Collection = v.object({ features: v.array(v.unknown()) });
const Feature = v.object({
  geometry: v.object({ type: v.string(), coordinates: v.custom<unknown[]>(Array.isArray) }),
  properties: v.record(v.string(), v.unknown()),
});

/** Throws for the errors that these servers send with status 200. Features without geometry are left out. */
export function readFeatures(answer: unknown): Feature[] {
  return v.parse(Collection, answer).features.filter((feature) => v.is(Feature, feature));
}

/** A number, also from text, or null when it is missing or beyond its limits, as 9999 for "unknown" is. */
export function numberWithin(value: unknown, min: number, max: number): number | null {
  const number = typeof value === 'string' && value.trim() ? Number(value) : value;
  return typeof number === 'number' && number >= min && number <= max ? number : null;
}
