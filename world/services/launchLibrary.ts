import { launchesBetween, type WorldLaunch } from '../earth/space/launches.ts';
import type { WorldService } from '../service.ts';

const MAX_WINDOW_MS = 400 * 86_400_000;

/** Launch Library 2's list of launches, in its detailed form. */
export const launchLibrary: WorldService = {
  name: 'launch-library',
  settings: { ZLM_LAUNCH_LIBRARY_URL: '/2.3.0' },

  handle(request, path, { clock, seed }) {
    if (path !== '/2.3.0/launches/') return Response.json({ detail: 'Not found.' }, { status: 404 });
    if (![null, 'Token simulated'].includes(request.headers.get('authorization'))) {
      return Response.json({ detail: 'Invalid token.' }, { status: 401 });
    }
    const url = new URL(request.url);
    const query = url.searchParams;
    const toMs = Math.min(clock.now(), Date.parse(query.get('net__lte') ?? '') || Infinity);
    const fromMs = Math.max(toMs - MAX_WINDOW_MS, Date.parse(query.get('net__gte') ?? '') || 0);
    const all = launchesBetween(fromMs, toMs, seed);
    const offset = Number(query.get('offset'));
    const end = offset + Math.min(100, Number(query.get('limit')) || 10);
    query.set('offset', String(end));
    const next = end < all.length ? url.href : null;
    return Response.json({ count: all.length, next, previous: null, results: all.slice(offset, end).map(describe) });
  },
};

const TIMELINE = { 'Prop Load': '-PT38M', MECO: 'PT2M25S', 'Stage 1 Landing': 'PT8M', 'SECO-1': 'PT8M39S' };
const LANDINGS = {
  // A ship has no position.
  ship: () => ({
    type: { name: 'Autonomous Spaceport Drone Ship' },
    downrange_distance: 574,
    landing_location: { name: 'Steady As She Goes', latitude: null, longitude: null },
  }),
  land: ({ pad }: WorldLaunch) => ({
    type: { name: 'Return to Launch Site' },
    downrange_distance: 0.4,
    landing_location: { name: 'Landing Zone 4', latitude: pad.lat + 0.001, longitude: pad.lon - 0.004 },
  }),
};

function describe(launch: WorldLaunch) {
  const { day, provider, rocket, mission, pad, orbit, landing, catalogued, fails } = launch;
  const net = new Date(launch.timeMs).toISOString().replace('.000', '');
  const booster = landing && {
    id: day,
    type: 'Core',
    reused: day % 20 > 0,
    launcher_flight_number: 1 + (day % 20),
    launcher: { serial_number: `A${700 + (day % 17)}`, status: { name: 'active' } },
    landing: { attempt: true, success: true, ...LANDINGS[landing](launch) },
  };
  const payload = catalogued && {
    id: day,
    amount: 1,
    destination: orbit,
    landing: null,
    payload: { name: mission, type: { name: 'Earth Observation' }, operator: { name: provider }, mass: 1250 },
  };
  return {
    id: `00000000-0000-4000-8000-${String(day).padStart(12, '0')}`,
    name: `${rocket} | ${mission}`,
    net,
    window_start: net,
    status: fails ? { id: 4, name: 'Launch Failure' } : { id: 3, name: 'Launch Successful' },
    launch_service_provider: orbit ? { name: provider } : null,
    rocket: {
      configuration: { name: rocket },
      launcher_stage: booster ? [booster] : [],
      spacecraft_stage: [],
      payloads: payload ? [payload] : [],
    },
    mission: orbit ? { name: mission, description: `${mission}, flown by ${provider}.`, orbit: { name: orbit } } : null,
    pad: { name: pad.name, latitude: pad.lat, longitude: pad.lon, location: { name: pad.site } },
    timeline: landing
      ? Object.entries(TIMELINE).map(([abbrev, time]) => ({ type: { abbrev }, relative_time: time }))
      : [],
  };
}
