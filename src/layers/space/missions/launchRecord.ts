import * as v from 'valibot';
import { LAUNCH_WINDOW_MS, type RawLaunch, RawLaunches, type RawStage } from '../../../../contract/launches.ts';

export const LAUNCH_SOURCE_NAME = 'Launch Library 2';
export const UNKNOWN_LAUNCH_SITE = 'Unknown launch site';

export type LaunchRecord = NonNullable<ReturnType<typeof normalizeLaunch>>;
type LaunchPayload = ReturnType<typeof normalizePayloadFlights>[number];
export type LaunchRecoveryStage = ReturnType<typeof normalizeLanding>;

/** The launches of the last 30 days that have a position, each id once, in the order of the answer. */
export function normalizeRocketLaunches(payload: unknown, nowMs = Date.now()): LaunchRecord[] {
  const list = Array.isArray(payload) ? payload : (payload as { results?: unknown } | null)?.results;
  const byId = new Map<string, LaunchRecord>();
  for (const raw of v.parse(v.fallback(RawLaunches, []), list)) {
    const launch = normalizeLaunch(raw, nowMs);
    if (launch && !byId.has(launch.id)) byId.set(launch.id, launch);
  }
  return [...byId.values()];
}

function normalizeLaunch(raw: RawLaunch, nowMs: number) {
  const { pad, mission } = raw;
  const timeMs = Date.parse(raw.net ?? raw.window_start ?? '');
  const [siteLon, siteLat] = pad?.location?.coordinates?.split(',').map(Number.parseFloat) ?? [];
  const [lat, lon] = [pad?.latitude ?? siteLat ?? Number.NaN, pad?.longitude ?? siteLon ?? Number.NaN];
  const inWindow = timeMs <= nowMs && timeMs >= nowMs - LAUNCH_WINDOW_MS;
  if (!inWindow || !(Math.abs(lat) <= 90 && Math.abs(lon) <= 180)) return null;
  const payloads = normalizePayloadFlights(raw);
  return {
    id: raw.id ?? raw.slug ?? raw.name ?? `launch-${timeMs}`,
    name: raw.name ?? 'Unnamed launch',
    status: raw.status?.name ?? 'Unknown',
    launchTime: new Date(timeMs).toISOString(),
    launchSite: pad?.name ?? pad?.location?.name ?? UNKNOWN_LAUNCH_SITE,
    lat,
    lon,
    provider: raw.launch_service_provider?.name ?? null,
    mission: mission?.description ?? null,
    missionName: mission?.name ?? null,
    /** The text by which the payload is looked up among the satellites. */
    satelliteQuery: mission?.name ?? raw.name ?? null,
    payloads,
    recoveryStages: normalizeRecoveryStages(raw, payloads),
    trajectory: (raw.trajectory ?? []).flatMap(({ latitude, longitude, altitude = 0, ...names }) => {
      const stage = names.stage ?? names.stage_name ?? names.phase ?? names.stageName ?? 'trajectory';
      return latitude === undefined || longitude === undefined ? [] : [{ latitude, longitude, altitude, stage }];
    }),
    timeline: (raw.timeline ?? []).map((event) => {
      const relativeTime = event.relative_time ?? event.relativeTime ?? null;
      const name = event.type?.abbrev ?? event.type?.name ?? event.name ?? 'Mission event';
      return { name, relativeTime, offsetSeconds: parseMissionDurationSeconds(relativeTime ?? '') };
    }),
    orbit: mission?.orbit ?? raw.orbit ?? null,
    source: LAUNCH_SOURCE_NAME,
  };
}

function normalizePayloadFlights({ rocket, payloads, mission }: RawLaunch) {
  return (rocket?.payloads ?? payloads ?? mission?.payloads ?? []).map((entry, index) => {
    const inner = entry.payload ?? entry;
    return {
      id: entry.id ?? inner.id ?? `payload-${index}`,
      name: inner.name ?? entry.name ?? 'Unnamed payload',
      type: inner.type?.name ?? entry.type?.name ?? null,
      manufacturer: inner.manufacturer?.name ?? null,
      operator: inner.operator?.name ?? null,
      destination: entry.destination ?? inner.destination ?? null,
      amount: entry.amount ?? 1,
      massKg: inner.mass !== undefined && inner.mass >= 0 ? inner.mass : null,
    };
  });
}

function normalizeRecoveryStages({ rocket, ...raw }: RawLaunch, payloads: readonly LaunchPayload[]) {
  return [
    ...(rocket?.launcher_stage ?? []).map((stage, index) => normalizeLanding(stage, 'LAUNCHER', index)),
    ...(rocket?.spacecraft_stage ?? []).map((stage, index) => normalizeLanding(stage, 'SPACECRAFT', index)),
    ...(rocket?.payloads ?? raw.payloads ?? []).flatMap(({ id, landing }, index) => {
      const { type, name } = payloads[index]!;
      const stage = { id, landing, type: type ?? 'Payload', serial_number: name };
      return landing ? [normalizeLanding(stage, 'PAYLOAD', index)] : [];
    }),
  ];
}

function normalizeLanding(stage: Partial<RawStage>, category: 'LAUNCHER' | 'SPACECRAFT' | 'PAYLOAD', index: number) {
  const { landing } = stage;
  const location = landing?.landing_location;
  const vehicle = stage.launcher ?? stage.spacecraft;
  const serial = vehicle?.serial_number ?? stage.serial_number ?? null;
  const attempted = landing?.attempt === true;
  const success = landing?.success ?? null;
  const recoveryType = landing?.type?.name ?? null;
  const plan = attempted ? 'RECOVERY ATTEMPT' : (recoveryType ?? vehicle?.status?.name ?? 'NO RECOVERY DATA');
  return {
    id: stage.id ?? landing?.id ?? `${category}-${index}`,
    category,
    name: [nameOf(stage.type) ?? category, serial].filter(Boolean).join(' · '),
    serial,
    reused: stage.reused === true,
    flightNumber: stage.launcher_flight_number ?? null,
    status: success === null ? plan.toUpperCase() : success ? 'RECOVERED' : 'LOST',
    attempted,
    success,
    recoveryType,
    destination: location?.name ?? landing?.destination ?? recoveryType,
    description: landing?.description ?? null,
    downrangeKm: landing?.downrange_distance ?? null,
    lat: location?.latitude ?? landing?.latitude ?? null,
    lon: location?.longitude ?? landing?.longitude ?? null,
  };
}

/** Of a thing that the feed gives either as a text or as an object with a name. */
export function nameOf(thing: string | { name?: string } | null | undefined): string | null {
  return (typeof thing === 'string' ? thing : thing?.name) || null;
}

const AMOUNT = String.raw`(\d+(?:\.\d+)?)`;
const DURATION = new RegExp(`^(-?)P(?:${AMOUNT}D)?(?:T(?:${AMOUNT}H)?(?:${AMOUNT}M)?(?:${AMOUNT}S)?)?$`);

/** An ISO 8601 duration of days at most, such as "PT8M30S" or "-PT1M". */
export function parseMissionDurationSeconds(text: string): number | null {
  const [whole, sign, ...amounts] = DURATION.exec(text.trim()) ?? [];
  if (whole === undefined) return null;
  const seconds = [86_400, 3_600, 60, 1].reduce((sum, unit, i) => sum + unit * Number(amounts[i] ?? 0), 0);
  return sign ? -seconds : seconds;
}

/** The best sign first; at last any event will do. */
const INSERTION_EVENTS = [
  /deploy|payload separation|spacecraft separation|orbit insertion|injection/i,
  /seco|second engine cutoff/i,
  /./,
];

/** From lift-off until the payload is in orbit. */
export function orbitInsertionOffsetSeconds({ timeline }: LaunchRecord): number | null {
  const flown = timeline.filter(({ offsetSeconds }) => offsetSeconds !== null && offsetSeconds >= 0);
  for (const pattern of INSERTION_EVENTS) {
    const events = flown.filter(({ name }) => pattern.test(name));
    if (events.length > 0) return Math.max(...events.map(({ offsetSeconds }) => offsetSeconds!));
  }
  return null;
}

export function launchStatusAllowsOrbit(status: string): boolean {
  return !/\bfail(ed|ure)?\b/i.test(status);
}
