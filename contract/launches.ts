import * as v from 'valibot';

/**
 * A launch as Launch Library 2 describes it, cut to what the page reads: a whole one is tens of KB. Nearly every field
 * may be null there. Here a field that is null or of another type is absent.
 */

export const LAUNCH_WINDOW_MS = 30 * 86_400_000;

const maybe = <Schema extends v.GenericSchema>(schema: Schema) => v.fallback(v.optional(schema), undefined);
const listOf = <Schema extends v.GenericSchema>(schema: Schema) =>
  v.pipe(
    v.array(maybe(schema)),
    v.transform((items) => items.filter((item) => item !== undefined)),
  );

const Numeric = v.pipe(
  v.union([v.number(), v.pipe(v.string(), v.trim(), v.decimal())]),
  v.transform(Number),
  v.finite(),
);
const number = maybe(Numeric);
const degrees = (limit: number) => maybe(v.pipe(Numeric, v.minValue(-limit), v.maxValue(limit)));
const place = { latitude: degrees(90), longitude: degrees(180) };
const text = maybe(v.pipe(v.string(), v.nonEmpty()));
const id = maybe(v.pipe(v.union([v.number(), v.pipe(v.string(), v.nonEmpty())]), v.transform(String)));
const flag = maybe(v.boolean());
const named = maybe(v.object({ name: text }));
const namedOrText = maybe(v.union([v.string(), v.object({ name: text })]));

const landing = maybe(
  v.object({
    id,
    attempt: flag,
    success: flag,
    type: named,
    description: text,
    destination: text,
    downrange_distance: number,
    landing_location: maybe(v.object({ name: text, ...place })),
    ...place,
  }),
);
const vehicle = maybe(v.object({ serial_number: text, status: named }));
const RawStage = v.object({
  id,
  type: namedOrText,
  serial_number: text,
  reused: flag,
  launcher_flight_number: number,
  landing,
  launcher: vehicle,
  spacecraft: vehicle,
});

const payload = { id, name: text, type: named, manufacturer: named, operator: named, destination: text, mass: number };
const payloads = maybe(listOf(v.object({ ...payload, amount: number, landing, payload: maybe(v.object(payload)) })));

const TrajectoryPoint = v.object({
  ...place,
  altitude: number,
  stage: text,
  stage_name: text,
  phase: text,
  stageName: text,
});
const TimelineEvent = v.object({
  type: maybe(v.object({ abbrev: text, name: text })),
  name: text,
  relative_time: text,
  relativeTime: text,
});

const RawLaunch = v.object({
  id,
  slug: text,
  name: text,
  net: text,
  window_start: text,
  status: named,
  launch_service_provider: named,
  mission: maybe(v.object({ name: text, description: text, orbit: namedOrText, payloads })),
  pad: maybe(v.object({ name: text, ...place, location: maybe(v.object({ name: text, coordinates: text })) })),
  rocket: maybe(
    v.object({
      configuration: maybe(v.object({ name: text, full_name: text })),
      launcher_stage: maybe(listOf(RawStage)),
      spacecraft_stage: maybe(listOf(RawStage)),
      payloads,
    }),
  ),
  payloads,
  orbit: namedOrText,
  trajectory: maybe(listOf(TrajectoryPoint)),
  timeline: maybe(listOf(TimelineEvent)),
});

export const RawLaunches = listOf(RawLaunch);

export type RawLaunch = v.InferOutput<typeof RawLaunch>;
export type RawStage = v.InferOutput<typeof RawStage>;
