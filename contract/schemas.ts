import * as v from 'valibot';

/** Both ends are allowed. */
export function numberBetween(min: number, max: number) {
  return v.pipe(v.number(), v.minValue(min), v.maxValue(max));
}

/** A field that may be missing or wrong: it then reads as undefined, and its row stays valid. */
export function lenient<Schema extends v.GenericSchema>(schema: Schema) {
  return v.fallback(v.optional(schema), undefined);
}
