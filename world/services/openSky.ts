import { fleetOf } from '../earth/air/fleet.ts';
import { type Report, reportsAt, trailOf } from '../earth/air/receivers.ts';
import { aircraftAt } from '../earth/air/sky.ts';
import { geoidM } from '../earth/terrain.ts';
import { altimeterErrorM } from '../earth/weather.ts';
import { refuseKey } from '../providerKey.ts';
import type { World, WorldService } from '../service.ts';

const SIGN_IN = '/auth/realms/opensky-network/protocol/openid-connect';
const DAY_S = 86_400;

/** The OpenSky Network: everything that flies, as long as the day's credits last. */
export const openSky: WorldService = {
  name: 'opensky',
  settings: { ZLM_OPENSKY_URL: '/api', ZLM_OPENSKY_AUTH_URL: SIGN_IN },
  keys: { OPENSKY_CLIENT_ID: 'simulated', OPENSKY_CLIENT_SECRET: 'simulated' },

  async handle(request, path, world) {
    if (path === `${SIGN_IN}/token`) return signIn(new URLSearchParams(await request.text()));
    const token = request.headers.get('authorization');
    if (token && token !== 'Bearer simulated') return new Response('Unauthorized', { status: 401 });
    const { host, searchParams } = new URL(request.url);
    const caller = `${host} ${token ? 'account' : 'anonymous'}`;
    if (path === '/api/states/all') {
      const box = readBox(searchParams);
      return pay(caller, 'states', priceOf(box), token !== null, world, () => states(box, searchParams, world));
    }
    if (path === '/api/tracks/all') {
      const address = searchParams.get('icao24') ?? '';
      return pay(caller, 'tracks', 4, token !== null, world, () => track(address, world));
    }
    return new Response(null, { status: 404 });
  },
};

function signIn(form: URLSearchParams): Response {
  const isRightGrant = form.get('grant_type') === 'client_credentials' && form.get('client_id') === 'simulated';
  const error = { error: 'invalid_client', error_description: 'Invalid client or Invalid client credentials' };
  return (
    refuseKey(isRightGrant ? form.get('client_secret') : null, { status: 401, body: error }) ??
    Response.json({ access_token: 'simulated', expires_in: 1800, token_type: 'Bearer' })
  );
}

/** Credits used, by caller, kind of question and day. */
const spent = new Map<string, number>();

function pay(
  caller: string,
  bucket: string,
  price: number,
  hasAccount: boolean,
  { clock }: World,
  answer: () => Response,
): Response {
  const nowS = clock.now() / 1000;
  const key = `${caller} ${bucket} ${Math.floor(nowS / DAY_S)}`;
  const used = (spent.get(key) ?? 0) + price;
  const left = (hasAccount ? 4000 : 400) - used;
  if (left < 0) {
    const seconds = Math.ceil(DAY_S - (nowS % DAY_S));
    const headers = { 'x-rate-limit-remaining': '0', 'x-rate-limit-retry-after-seconds': String(seconds) };
    return new Response('Too many requests', { status: 429, headers });
  }
  spent.set(key, used);
  const response = answer();
  response.headers.set('x-rate-limit-remaining', String(left));
  return response;
}

type Box = readonly [south: number, west: number, north: number, east: number];

function readBox(query: URLSearchParams): Box | null {
  const sides = ['lamin', 'lomin', 'lamax', 'lomax'].map((name) => query.get(name));
  return sides.every((side) => side !== null) ? (sides.map(Number) as unknown as Box) : null;
}

function priceOf(box: Box | null): number {
  if (!box) return 4;
  const area = (box[2] - box[0]) * (box[3] - box[1]);
  return area <= 25 ? 1 : area <= 100 ? 2 : area <= 400 ? 3 : 4;
}

function states(box: Box | null, query: URLSearchParams, { clock, seed }: World): Response {
  const time = Math.floor(clock.now() / 10_000) * 10;
  const wanted = query.getAll('icao24');
  const rows = reportsAt(seed, time)
    .filter(({ aircraft }) => wanted.length === 0 || wanted.includes(aircraft.address))
    .filter(({ position }) => !box || (position !== null && isWithin(box, position)))
    .map((report) => toRow(report, seed, query.has('extended')));
  return Response.json({ time, states: rows.length > 0 ? rows : null });
}

const isWithin = ([south, west, north, east]: Box, { lat, lon }: { lat: number; lon: number }) =>
  lat >= south && lat <= north && lon >= west && lon <= east;

const CATEGORIES = ['A1', 'A2', 'A3', 'A4', 'A5', 'A6', 'A7', 'B1', 'B2', 'B3', 'B4', '', 'B6'];

function toRow(
  { aircraft, callsign, contactS, squawk, position, positionS }: Report,
  seed: number,
  isExtended: boolean,
) {
  const isFlying = position && !position.isOnGround;
  const pressureAltitude = isFlying && position.heightM + altimeterErrorM(position, contactS * 1000, seed);
  return [
    aircraft.address,
    callsign.padEnd(8),
    aircraft.register.name,
    positionS && Math.floor(positionS),
    Math.floor(contactS),
    position && rounded(position.lon, 4),
    position && rounded(position.lat, 4),
    pressureAltitude ? rounded(pressureAltitude, 2) : null,
    position?.isOnGround ?? false,
    position && rounded(position.speedMps, 2),
    position && rounded(position.course, 2),
    isFlying ? rounded(position.climbMps, 2) : null,
    null,
    isFlying ? rounded(position.heightM + geoidM(position.lat, position.lon), 2) : null,
    squawk,
    false,
    0,
    ...(isExtended ? [CATEGORIES.indexOf(aircraft.type.category) + 2] : []),
  ];
}

export const rounded = (value: number, digits: number) => Number(value.toFixed(digits));

function track(address: string, { clock, seed }: World): Response {
  const nowS = clock.now() / 1000;
  for (const aircraft of fleetOf(seed)) {
    const now = aircraft.address === address && aircraftAt(aircraft, nowS);
    if (!now) continue;
    const path = trailOf(aircraft, now.startedS, nowS, 900).map(({ atS, lat, lon, heightM, course, isOnGround }) => {
      const altitude = isOnGround ? null : rounded(heightM + altimeterErrorM({ lat, lon }, atS * 1000, seed), 0);
      return [atS, rounded(lat, 4), rounded(lon, 4), altitude, rounded(course, 0), isOnGround];
    });
    const [startTime, endTime] = [path[0]?.[0], path.at(-1)?.[0]];
    return Response.json({ icao24: address, startTime, endTime, callsign: now.leg.callsign.padEnd(8), path });
  }
  return new Response(null, { status: 404 });
}
