import { gzipSync } from 'node:zlib';
import { type Aircraft, fleetOf } from '../earth/air/fleet.ts';
import { type Report, reportsAt, trailOf } from '../earth/air/receivers.ts';
import type { Moment } from '../earth/air/sky.ts';
import { courseTo, distanceM } from '../earth/sphere.ts';
import { geoidM } from '../earth/terrain.ts';
import { altimeterErrorM } from '../earth/weather.ts';
import type { World, WorldService } from '../service.ts';
import { rounded } from './openSky.ts';

const FOOT_M = 0.3048;
const KNOT_MPS = 0.514444;
const NAUTICAL_MILE_M = 1852;
const NEW_LEG_FLAG = 2;

/** The community network adsb.lol: aircraft round a place, military ones, and where they have been. */
export const adsbLol: WorldService = {
  name: 'adsb-lol',
  settings: { ZLM_ADSB_LOL_URL: '', ZLM_ADSB_LOL_TRACES_URL: '/data/traces' },

  handle(request, path, world) {
    // It turns programs away that don't say who they are.
    const caller = request.headers.get('user-agent') ?? '';
    if (/^(node|undici|python|curl|go-http|axios)?(\/|-|$)/i.test(caller)) return new Response(null, { status: 403 });

    const [, part, address] =
      /^\/data\/traces\/[0-9a-f]{2}\/trace_(full|recent)_(~?[0-9a-f]{6})\.json$/.exec(path) ?? [];
    if (address) return trace(address, part === 'full', world);
    if (path === '/v2/mil') return picture(world, ({ aircraft }) => aircraft.isMilitary);
    const hex = /^\/v2\/hex\/([0-9a-f]{6})$/.exec(path)?.[1];
    if (hex) return picture(world, ({ aircraft }) => aircraft.address === hex);
    const circle = /^\/v2\/point\/(-?[\d.]+)\/(-?[\d.]+)\/(\d+)$/.exec(path)?.slice(1).map(Number);
    if (!circle) return new Response(null, { status: 404 });
    const [lat, lon, radius] = circle as [number, number, number];
    if (Math.abs(lat) > 90 || Math.abs(lon) > 180 || radius > 250) return Response.json({ error: 'invalid params' });
    const centre = { lat, lon };
    return picture(world, ({ position }) => distanceTo(position, centre) <= radius, centre);
  },
};

const distanceTo = (position: Moment | null, centre: { lat: number; lon: number }) =>
  position ? distanceM(centre, position) / NAUTICAL_MILE_M : Infinity;

function picture(
  { clock, seed }: World,
  isWanted: (report: Report) => boolean,
  centre?: { lat: number; lon: number },
): Response {
  const now = clock.now();
  const ac = reportsAt(seed, now / 1000)
    .filter(isWanted)
    .map((report) => {
      const from = centre && report.position;
      return {
        ...describe(report, now / 1000, seed),
        ...(from && { dst: rounded(distanceTo(from, centre), 3), dir: rounded(courseTo(centre, from), 1) }),
      };
    });
  return Response.json({ ac, msg: 'No error', now, total: ac.length, ctime: now, ptime: 2 });
}

const EMERGENCIES: Readonly<Record<string, string>> = { 7600: 'nordo', 7700: 'general' };

/** What is unknown is left out; an old position is set apart. */
export function describe(
  { aircraft, callsign, contactS, squawk, position, positionS }: Report,
  nowS: number,
  seed: number,
) {
  const { address, registration, type, isMilitary, index } = aircraft;
  const seenPos = positionS === null ? Infinity : rounded(nowS - positionS, 1);
  return {
    hex: address,
    type: 'adsb_icao',
    flight: callsign.padEnd(8),
    r: registration,
    t: type.code,
    dbFlags: isMilitary ? 1 : undefined,
    ...(position && motion(position, nowS, seed, index)),
    squawk,
    emergency: EMERGENCIES[squawk] ?? 'none',
    category: type.category,
    ...(position && seenPos <= 60 && { ...place(position), seen_pos: seenPos }),
    ...(position && seenPos > 60 && { lastPosition: { ...place(position), nic: 8, rc: 186, seen_pos: seenPos } }),
    seen: rounded(nowS - contactS, 1),
    messages: 1000 + index,
    rssi: -18.3,
    mlat: [],
    tisb: [],
  };
}

const place = ({ lat, lon }: Moment) => ({ lat: rounded(lat, 6), lon: rounded(lon, 6) });

/** On the ground most tell only their heading; a third in the air tell only their climb by satellite. */
function motion(position: Moment, timeS: number, seed: number, index: number) {
  const { isOnGround, speedMps, course, climbMps } = position;
  const { altitudeFt, ellipsoidFt } = heights(position, timeS, seed);
  const [gs, track] = [rounded(speedMps / KNOT_MPS, 1), rounded(course, 2)];
  if (isOnGround) return { alt_baro: 'ground', gs, [index % 10 ? 'true_heading' : 'track']: track };
  const rate = 64 * Math.round((climbMps / FOOT_M) * (60 / 64));
  return { alt_baro: altitudeFt, alt_geom: ellipsoidFt, gs, track, [index % 3 ? 'baro_rate' : 'geom_rate']: rate };
}

function heights({ lat, lon, heightM }: Moment, timeS: number, seed: number) {
  const inSteps = (metres: number) => 25 * Math.round(metres / FOOT_M / 25);
  return {
    altitudeFt: inSteps(heightM + altimeterErrorM({ lat, lon }, timeS * 1000, seed)),
    ellipsoidFt: inSteps(heightM + geoidM(lat, lon)),
  };
}

/** The full file holds a day but is written only every ten minutes; the recent one fills the rest. Both are packed. */
function trace(address: string, isFull: boolean, { clock, seed }: World): Response {
  const nowS = clock.now() / 1000;
  const aircraft = fleetOf(seed).find((candidate) => candidate.address === address);
  const [fromS, untilS] = isFull ? [nowS - 86_400, Math.floor(nowS / 600) * 600] : [nowS - 1200, nowS];
  const rows = aircraft ? traceRows(aircraft, fromS, untilS, seed) : [];
  const timestamp = rows[0]?.[0];
  if (!aircraft || timestamp === undefined) return new Response(null, { status: 404 });
  const { registration: r, type, isMilitary } = aircraft;
  const text = JSON.stringify({
    icao: address,
    r,
    t: type.code,
    dbFlags: isMilitary ? 1 : 0,
    desc: `${type.maker} ${type.name}`.toUpperCase(),
    timestamp,
    trace: rows.map(([atS, ...rest]) => [rounded(atS - timestamp, 1), ...rest]),
  });
  return new Response(gzipSync(text), { headers: { 'content-type': 'application/json' } });
}

function traceRows(aircraft: Aircraft, fromS: number, untilS: number, seed: number) {
  return trailOf(aircraft, fromS, untilS, 60).map((moment, i, trail): [number, ...unknown[]] => {
    const { altitudeFt, ellipsoidFt } = heights(moment, moment.atS, seed);
    const { lat, lon } = place(moment);
    const [gs, track] = [rounded(moment.speedMps / KNOT_MPS, 1), rounded(moment.course, 2)];
    const flags = i > 0 && moment.startedS !== trail[i - 1]!.startedS ? NEW_LEG_FLAG : 0;
    const altitude = moment.isOnGround ? 'ground' : altitudeFt;
    return [moment.atS, lat, lon, altitude, gs, track, flags, null, null, 'adsb_icao', ellipsoidFt, null, null, null];
  });
}
