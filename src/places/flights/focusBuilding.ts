import type { BuildingBounds } from '../../../contract/cityPresets.ts';
import { type LatLon, METRES_PER_DEGREE, radians } from '../../../contract/geo.ts';
import type { AreaFeature } from '../../app/serverClient/areaFeatures.ts';
import { pointInRing, ringCentroid } from '../../app/serverClient/areaGeometry.ts';
import { clamp } from '../../lib/clamp.ts';
import { flatDistanceM } from '../../lib/flatEarth.ts';
import { boxOfRings } from '../boundaries/adminGeometry.ts';
import { bestOf, countSharedTokens, nameTokens } from '../names.ts';
import { lineOf } from '../resolver/footprints.ts';

export interface FocusBuilding extends LatLon, BuildingBounds {
  readonly osmName: string | null;
  readonly osmType: string;
  readonly osmId: number;
}

/** The structure that a search means: by its name, else the one at the point, else the nearest. */
export function pickFocusBuilding(
  features: readonly AreaFeature[],
  lat: number,
  lon: number,
  query: string,
): FocusBuilding | null {
  const asked = nameTokens(query);
  const candidates = features.flatMap((feature) => {
    const { names, coordinates, provenance } = feature;
    if (coordinates.length < 3) return [];
    const ring = lineOf(feature);
    const [west, south, east, north] = boxOfRings([ring]);
    const width = (east - west) * METRES_PER_DEGREE * Math.cos(radians(lat));
    const depth = (north - south) * METRES_PER_DEGREE;
    if (width < 2 || depth < 2) return [];
    const centre = feature.center ?? ringCentroid(ring)!;
    const shared = countSharedTokens(asked, nameTokens(names.primary, names.english, names.official, names.alternate));
    const score =
      shared * 1000 + (pointInRing(lon, lat, coordinates) ? 500 : 0) - flatDistanceM(lat, lon, centre.lat, centre.lon);
    const height = feature.heightM ?? clamp(Math.max(width, depth) * 0.8, 12, 80);
    const osm = { osmName: names.primary ?? names.english ?? null, osmType: provenance.type, osmId: provenance.id };
    return [{ score, building: { lat: centre.lat, lon: centre.lon, height, width, depth, ...osm } }];
  });
  return bestOf(candidates, ({ score }) => score)?.building ?? null;
}

/** A tower is seen from the side, a hall from above. */
export function focusBuildingPitch(focus: BuildingBounds | null): number {
  if (!focus) return -25;
  const ratio = focus.height / Math.max(focus.width, focus.depth, 1);
  if (ratio >= 2.5) return -12;
  if (ratio >= 1.2) return -22;
  return ratio <= 0.35 ? -45 : -32;
}
