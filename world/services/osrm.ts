import { bearingDeg, haversineKm, type LonLat } from '../../contract/geo.ts';
import { askEarth } from '../drawing/earthPainter.ts';
import type { WorldService } from '../service.ts';

const SPEEDS_MPS: Readonly<Record<string, number>> = { car: 12, bike: 4.5, foot: 1.3 };
const ROADS = ['Oak Street', 'River Road', '', 'Harbor Avenue'];

/** Routes that go east and north by turns, as through a grid of streets. No route starts or ends at sea. */
export const osrm: WorldService = {
  name: 'osrm',
  settings: { ZLM_OSRM_URL: '' },
  async handle(request, path) {
    const [, profile, coords] = /^\/routed-(car|bike|foot)\/route\/v1\/\w+\/(.+)$/.exec(path) ?? [];
    if (!coords) return Response.json({ code: 'InvalidUrl', message: 'URL string malformed' }, { status: 400 });
    const stops = coords.split(';').map((pair) => pair.split(',').map(Number) as [number, number]);
    const heights = await askEarth(
      'heights',
      stops.map(([lon, lat]) => ({ lat, lon })),
    );
    if (heights.some(({ elevationM }) => elevationM === null)) {
      return Response.json({ code: 'NoRoute', message: 'Impossible route between points' }, { status: 400 });
    }
    const legs = stops.slice(1).map((to, index) => stepsBetween(stops[index]!, to, SPEEDS_MPS[profile!]!));
    const steps = legs.flat();
    const withSteps = new URL(request.url).searchParams.get('steps') === 'true';
    const route = {
      distance: steps.reduce((sum, step) => sum + step.distance, 0),
      duration: steps.reduce((sum, step) => sum + step.duration, 0),
      geometry: { type: 'LineString', coordinates: steps.map((step) => step.maneuver.location) },
      legs: legs.map((leg) => ({ steps: withSteps ? leg : [] })),
    };
    return Response.json({ code: 'Ok', routes: [route] });
  },
};

function stepsBetween([west, south]: LonLat, [east, north]: LonLat, speedMps: number) {
  const [lon, lat] = [(west + east) / 2, (south + north) / 2];
  const corners: LonLat[] = [
    [west, south],
    [lon, south],
    [lon, lat],
    [east, lat],
    [east, north],
  ];
  let lastBearing = 0;
  return corners.map((location, index) => {
    const next = corners[index + 1] ?? location;
    const distance = Math.round(1000 * haversineKm(location[1], location[0], next[1], next[0]));
    const bearing = Math.round(bearingDeg(location[1], location[0], next[1], next[0]));
    const modifier = (bearing - lastBearing + 360) % 360 < 180 ? 'right' : 'left';
    lastBearing = bearing;
    const kind = next === location ? { type: 'arrive' } : { type: index ? 'turn' : 'depart', modifier };
    const maneuver = { location, bearing_after: bearing, ...kind };
    return { distance, duration: Math.round(distance / speedMps), name: ROADS[index] ?? '', mode: 'driving', maneuver };
  });
}
