import { Cartesian3, Math as EngineMath } from '@cesium/engine';
import { radians } from '../../../../../contract/geo.ts';
import type { LaunchRecord } from '../launchRecord.ts';
import {
  atHeight,
  cross,
  difference,
  EQUATOR_RADIUS_M,
  geodesicBetween,
  heightOf,
  type Path,
  surfaceSafePath,
  unit,
  weightedSum,
} from './paths.ts';

/** Launch Library tells neither trajectory nor elements: orbit and ascent are estimated from what it does tell. */

export const APPROXIMATE_ORBIT_STEPS = 96;
export const USUAL_ASCENT_SEC = 600;
const EARTH_TURN_RAD_PER_SEC = (2 * Math.PI) / 86_164.0905;
const EARTH_GM = 3.986004418e14;
const BLENDED_POINTS = 52;

export function estimatedOrbitPeriodSeconds(path: Path): number {
  const radiusM = path.reduce((sum, point) => sum + Cartesian3.magnitude(point), 0) / path.length;
  return 2 * Math.PI * Math.sqrt(radiusM ** 3 / EARTH_GM);
}

/** A circle over the pad in the usual direction of launch, at the height that the orbit's name suggests. */
export function approximateOrbitPath({ orbit, lat, lon }: LaunchRecord): Cartesian3[] | null {
  const name = typeof orbit === 'object' && orbit?.name?.toLowerCase();
  if (!name) return null;
  const heightM = /geostationary|transfer/.test(name) ? 35_786_000 : name.includes('medium') ? 20_200_000 : 550_000;
  const isPolar = /polar|sun/.test(name);
  // Rockets from America's west coast fly south, over the sea.
  const isWestCoast = lat > 20 && lat < 60 && lon > -140 && lon < -105;
  const azimuth = radians(isPolar ? (lat >= 0 ? 180 : 0) : isWestCoast ? 190 : 90);
  const tilt = radians(isPolar ? 8 : 12);

  const [phi, lambda] = [radians(lat), radians(lon)];
  const up = new Cartesian3(Math.cos(phi) * Math.cos(lambda), Math.cos(phi) * Math.sin(lambda), Math.sin(phi));
  const east = new Cartesian3(-Math.sin(lambda), Math.cos(lambda), 0);
  const heading = weightedSum([cross(up, east), Math.cos(azimuth)], [east, Math.sin(azimuth)]);
  const radiusM = EQUATOR_RADIUS_M + heightM;
  return Array.from({ length: APPROXIMATE_ORBIT_STEPS + 1 }, (_, step) => {
    const angle = tilt + (2 * Math.PI * step) / APPROXIMATE_ORBIT_STEPS;
    return weightedSum([up, radiusM * Math.cos(angle)], [heading, radiusM * Math.sin(angle)]);
  });
}

/** Climbs near the pad, then runs downrange, bent east by the Earth's turn. */
function reconstructedAscentPath(start: Cartesian3, end: Cartesian3, samples = 512): Cartesian3[] {
  const geodesic = geodesicBetween(start, end);
  const [startM, endM] = [Math.max(0, heightOf(start)), Math.max(0, heightOf(end))];
  const between = Array.from({ length: samples - 1 }, (_, i) => {
    const t = (i + 1) / samples;
    const { longitude, latitude } = geodesic.interpolateUsingFraction(t ** 4);
    const drift = EARTH_TURN_RAD_PER_SEC * USUAL_ASCENT_SEC * Math.sin(Math.PI * t ** 3);
    return Cartesian3.fromRadians(
      longitude + drift,
      latitude,
      EngineMath.lerp(startM, endM, Math.sin((t * Math.PI) / 2)),
    );
  });
  return [start, ...between, end];
}

/** The ascent up to the orbit's point nearest to `insertion`, and the orbit as a loop that begins there. */
export function buildMissionPaths(site: Cartesian3, supplied: Path, orbitPath: Path, insertion?: Cartesian3) {
  const animatedOrbitPath = orbitPathFromInsertion(
    orbitPath,
    nearestOrbitIndex(orbitPath, insertion ?? supplied.at(-1) ?? site),
  );
  const entry = animatedOrbitPath[0]!;
  const ascent =
    supplied.length > 0 ? surfaceSafePath([site, ...supplied, entry]) : reconstructedAscentPath(site, entry);
  return { ascentPath: blendAscentIntoOrbitTangent(ascent, animatedOrbitPath[1]!), animatedOrbitPath };
}

function nearestOrbitIndex(orbitPath: Path, position: Cartesian3): number {
  const nearness = orbitPath.map((point) => Cartesian3.dot(unit(point), position));
  return nearness.indexOf(Math.max(...nearness));
}

function orbitPathFromInsertion(orbitPath: Path, index: number): Cartesian3[] {
  const isClosed = orbitPath.length > 2 && Cartesian3.distance(orbitPath[0]!, orbitPath.at(-1)!) < 1_000;
  const loop = isClosed ? orbitPath.slice(0, -1) : orbitPath;
  // A real orbit misses its start by some kilometres. From its last point, the way on would lead backwards.
  const first = index === orbitPath.length - 1 ? 0 : index;
  return [...loop.slice(first), ...loop.slice(0, first + 1)];
}

/** Bends the end of the ascent with a Bézier curve, so that it runs on towards the orbit's next point. */
function blendAscentIntoOrbitTangent(path: Path, next: Cartesian3): Path {
  const end = path.at(-1)!;
  if (path.length < 4 || end.equals(next)) return path;
  const count = Math.min(BLENDED_POINTS, path.length - 2);
  const first = path.length - 1 - count;
  const start = path[first]!;
  const reachM = 0.28 * Math.max(Cartesian3.distance(start, end), 1_000);
  const lead = difference(start, path[first - 1]!);
  const out = weightedSum([start, 1], [lead, reachM / (Cartesian3.magnitude(lead) || 1)]);
  const into = weightedSum([end, 1], [unit(difference(next, end)), -reachM]);
  return path.map((point, index) => {
    const u = (index - first) / count;
    if (u <= 0 || u >= 1) return point;
    const v = 1 - u;
    const blended = weightedSum([start, v ** 3], [out, 3 * v * v * u], [into, 3 * v * u * u], [end, u ** 3]);
    return atHeight(blended, Math.max(heightOf(blended), heightOf(point), 0));
  });
}
