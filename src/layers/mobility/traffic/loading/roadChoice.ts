/** Chooses, of all the roads that a view's tiles hold, those worth the cost of finding their ground. */

import { Cartesian2, Cartesian3, type Scene } from '@cesium/engine';
import type { LonLat } from '../../../../../contract/geo.ts';
import { WindowProjector } from '../../../../engine/windowProjector.ts';
import {
  allocateRoadDotBudgets,
  computeDotCount,
  type DotDemand,
  type DotRoad,
  trafficDotBudget,
  visibleRoadsForAltitude,
} from '../dots/dotRoads.ts';
import type { ViewCoverage } from '../roads/trafficRoad.ts';
import { sampleKey, surfaceSampleIndices } from './roadSurfaces.ts';

const MAX_SURFACE_SAMPLES = 1_000;
/** Beyond this a road's share of the dots shrinks with its distance. */
const FULL_DENSITY_M = 1_500;

export interface RoadChoiceOptions {
  coverage?: ViewCoverage;
  altitudeM: number;
  groundM: number;
  demand: DotDemand;
  maxRoads: number;
}

interface Sighting {
  readonly distanceM: number;
  /** Wholly in the upper half of the screen. */
  readonly isFar: boolean;
}

export function chooseRoads(
  scene: Scene,
  roads: readonly DotRoad[],
  { coverage, altitudeM, groundM, demand, maxRoads }: RoadChoiceOptions,
): { chosen: DotRoad[]; omitted: number } {
  const reachM = coverage ? coverage.rangeKm * 1_000 + 1_500 : Math.max(1_200, 2 * demand.heightAboveGroundM);
  const sight = createSight(scene, groundM, reachM);
  const seen: (Sighting & { road: DotRoad })[] = [];
  let previous: { coords: readonly LonLat[]; sighting: Sighting | null } | undefined;
  for (const road of visibleRoadsForAltitude(roads, altitudeM)) {
    // The two directions of a run follow each other.
    if (previous?.coords !== road.coords) previous = { coords: road.coords, sighting: sight(road.coords) };
    const { sighting } = previous;
    if (!sighting) continue;
    road.densityWeight = road.baseDensityWeight / (coverage ? Math.max(1, sighting.distanceM / FULL_DENSITY_M) : 1);
    seen.push({ ...sighting, road });
  }

  seen.sort((a, b) => a.distanceM - b.distanceM);
  const shares = allocateRoadDotBudgets(
    seen.map(({ road }) => computeDotCount(road, demand)),
    trafficDotBudget(altitudeM),
  );
  const dotted = seen.filter(({ road }, index) => shares[index]! > 0 || road.flow?.closure).slice(0, maxRoads);
  // Near and far take turns, so that the samples aren't all spent on the foreground.
  const [near, far] = [dotted.filter(({ isFar }) => !isFar), dotted.filter(({ isFar }) => isFar)];
  const order = coverage ? dotted.flatMap((_, i) => [near[i] ?? [], far[i] ?? []].flat()) : dotted;

  const samples = new Set<string>();
  const chosen = order
    .map(({ road }) => road)
    .filter(({ coords }) => {
      const keys = surfaceSampleIndices(coords).indices.map((index) => sampleKey(coords[index]!));
      if (samples.size + keys.filter((key) => !samples.has(key)).length > MAX_SURFACE_SAMPLES) return false;
      for (const key of keys) samples.add(key);
      return true;
    });
  return { chosen, omitted: order.length - chosen.length };
}

/** The result tells how a run is seen; null when it is out of reach or off the screen. */
function createSight(scene: Scene, groundM: number, reachM: number) {
  const screen = new WindowProjector().setView(scene);
  const eye = scene.camera.positionWC;
  const [position, pixel, least, most] = [new Cartesian3(), new Cartesian2(), new Cartesian2(), new Cartesian2()];
  return (coords: readonly LonLat[]): Sighting | null => {
    Cartesian2.fromElements(Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY, least);
    Cartesian2.negate(least, most);
    let distanceM = Number.POSITIVE_INFINITY;
    for (const [lon, lat] of coords) {
      Cartesian3.fromDegrees(lon, lat, groundM, undefined, position);
      distanceM = Math.min(distanceM, Cartesian3.distance(eye, position));
      if (!screen.project(position, pixel)) continue;
      Cartesian2.minimumByComponent(least, pixel, least);
      Cartesian2.maximumByComponent(most, pixel, most);
    }
    return distanceM <= reachM && screen.isNearCanvas(least, most)
      ? { distanceM, isFar: most.y < screen.height / 2 }
      : null;
  };
}
