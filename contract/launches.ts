import * as v from 'valibot';
import { lenient } from './schemas.ts';

/**
 * A launch as Launch Library 2 describes it, cut to what the page reads: a whole one is tens of KB. Nearly every field
 * may be null there. Here a field that is null or of another type is absent.
 */

export const LAUNCH_WINDOW_MS = 30 * 86_400_000;

const listOf = <Schema extends v.GenericSchema>(schema: Schema) =>
  v.pipe(
    v.array(lenient(schema)),
    v.transform((items) => items.filter((item) => item !== undefined)),
  );

const Numeric = v.pipe(
  v.union([v.number(), v.pipe(v.string(), v.trim(), v.decimal())]),
  v.transform(Number),
  v.finite(),
);
const number = lenient(Numeric);
const degrees = (limit: number) => lenient(v.pipe(Numeric, v.minValue(-limit), v.maxValue(limit)));
const place = { latitude: degrees(90), longitude: degrees(180) };
const text = lenient(v.pipe(v.string(), v.nonEmpty()));
const id = lenient(v.pipe(v.union([v.number(), v.pipe(v.string(), v.nonEmpty())]), v.transform(String)));
const flag = lenient(v.boolean());
const named = lenient(v.object({ name: text }));
const namedOrText = lenient(v.union([v.string(), v.object({ name: text })]));

const landing = lenient(
  v.object({
    id,
    attempt: flag,
    success: flag,
    type: named,
    description: text,
    destination: text,
    downrange_distance: number,
    landing_location: lenient(v.object({ name: text, ...place })),
    ...place,
  }),
);
const vehicle = lenient(v.object({ serial_number: text, status: named }));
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
const payloads = lenient(
  listOf(v.object({ ...payload, amount: number, landing, payload: lenient(v.object(payload)) })),
);

const TrajectoryPoint = v.object({
  ...place,
  altitude: number,
  stage: text,
  stage_name: text,
  phase: text,
  stageName: text,
});
const TimelineEvent = v.object({
  type: lenient(v.object({ abbrev: text, name: text })),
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
  mission: lenient(v.object({ name: text, description: text, orbit: namedOrText, payloads })),
  pad: lenient(v.object({ name: text, ...place, location: lenient(v.object({ name: text, coordinates: text })) })),
  rocket: lenient(
    v.object({
      configuration: lenient(v.object({ name: text, full_name: text })),
      launcher_stage: lenient(listOf(RawStage)),
      spacecraft_stage: lenient(listOf(RawStage)),
      payloads,
    }),
  ),
  payloads,
  orbit: namedOrText,
  trajectory: lenient(listOf(TrajectoryPoint)),
  timeline: lenient(listOf(TimelineEvent)),
});

export const RawLaunches = listOf(RawLaunch);

export type RawLaunch = v.InferOutput<typeof RawLaunch>;
export type RawStage = v.InferOutput<typeof RawStage>;
