/** Words for what the camera sees, for the HUD and the agent. */

import { type Cartographic, Cesium3DTileset } from '@cesium/engine';
import { CITY_POIS } from '../../../contract/cityPresets.ts';
import { haversineKm } from '../../../contract/geo.ts';
import type { LatitudeLongitude } from '../../../contract/places.ts';
import type { DataManager } from '../../data/manager/dataManager.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { capitalized } from '../../lib/capitalized.ts';
import { type BoundaryPacks, boundaryPacks } from '../boundaries/boundaryPacks.ts';
import { cleanLabels } from '../search/place.ts';
import { defaultPlaceSearch, type PlaceSearch } from '../search/placeSearch.ts';
import { roundedPoint, sampleViewport } from './screenPicks.ts';
import { boundedWait, dominantValue, lookUpView } from './viewPlaces.ts';
import { getViewTarget } from './viewTarget.ts';

export type ViewScale = 'global' | 'continental' | 'regional' | 'metro' | 'city' | 'local';

export interface ViewLabels {
  readonly placeLabels: string[];
  readonly streetLabels: string[];
  readonly nearbyPlaceLabels: string[];
}

export async function buildSceneContext(
  viewer: GlobeViewer,
  shown: { readonly activeStyle?: string | null; readonly mapLabel?: string | null } | null,
  dataManager: Pick<DataManager, 'getAll'> | null,
  target: Cartographic | null = null,
  placeSearch: PlaceSearch = defaultPlaceSearch,
) {
  return {
    camera: withHeight(viewer.camera.positionCartographic),
    basemap: { source: shown?.mapLabel || null, ...(await buildBasemapContext(viewer, target, placeSearch)) },
    style: shown?.activeStyle || 'normal',
    enabledLayers: (dataManager?.getAll() ?? [])
      .filter(({ enabled }) => enabled)
      .map(({ id, name, stats, source }) => ({ id, name, count: stats?.count ?? 0, source })),
  };
}

export async function buildBasemapContext(
  viewer: GlobeViewer,
  targetPlace: Cartographic | null = null,
  placeSearch: PlaceSearch = defaultPlaceSearch,
  packs: BoundaryPacks = boundaryPacks,
) {
  const heightM = viewer.camera.positionCartographic.height;
  const samples = sampleViewport(viewer);
  const viewScale = viewScaleFor(heightM);
  const target = targetPlace && withHeight(targetPlace);
  const [{ place, nearbyPlaces, viewportPlaces }, fallback] = await Promise.all([
    lookUpView(placeSearch, { heightM, samples, target }),
    target && describeRoughly(viewScale, target, samples, packs),
  ]);
  return {
    hasGoogle3DTiles: hasTileset(viewer),
    viewScale,
    viewportSamples: samples,
    viewportPlaces,
    target,
    ...(target && { knownLandmarks: knownLandmarksNear(target.latitude, target.longitude, heightM), nearbyPlaces }),
    place: place ?? fallback,
  };
}

/** `cachedOnly` asks no service. */
export async function getViewLabels(
  viewer: GlobeViewer,
  placeSearch: PlaceSearch = defaultPlaceSearch,
  { cachedOnly = false } = {},
): Promise<ViewLabels> {
  const target = getViewTarget(viewer);
  if (!target) return { placeLabels: [], streetLabels: [], nearbyPlaceLabels: [] };
  const view = {
    heightM: viewer.camera.positionCartographic.height,
    samples: sampleViewport(viewer),
    target: roundedPoint(target, 6),
  };
  const { place, nearbyPlaces, viewportPlaces } = await lookUpView(placeSearch, view, cachedOnly);
  const own = place ? [place.formattedAddress, place.locality, place.region, place.country, ...place.labels] : [];
  return {
    placeLabels: cleanLabels([...own, ...(viewportPlaces?.visibleLabels ?? [])], 24),
    streetLabels: cleanLabels([...(place?.streetLabels ?? []), ...(viewportPlaces?.streetLabels ?? [])], 16),
    nearbyPlaceLabels: cleanLabels(
      nearbyPlaces.flatMap(({ name, address }) => [name, address]),
      24,
    ),
  };
}

function viewScaleFor(heightM: number): ViewScale {
  if (heightM > 12_000_000) return 'global';
  if (heightM > 3_000_000) return 'continental';
  if (heightM > 750_000) return 'regional';
  if (heightM > 100_000) return 'metro';
  return heightM > 10_000 ? 'city' : 'local';
}

/** The five nearest preset landmarks, within a reach that grows with the camera's height. */
function knownLandmarksNear(lat: number, lon: number, heightM: number) {
  if (heightM > 250_000) return [];
  const radiusKm = heightM <= 5_000 ? 2 : heightM <= 50_000 ? 10 : 35;
  return Object.entries(CITY_POIS)
    .flatMap(([cityId, { name: city, pois }]) =>
      pois.map(({ name, lat: latitude, lon: longitude }) => {
        const distanceKm = Number(haversineKm(lat, lon, latitude, longitude).toFixed(3));
        return { name, cityId, city, latitude, longitude, distanceKm };
      }),
    )
    .filter(({ distanceKm }) => distanceKm <= radiusKm)
    .sort((a, b) => a.distanceKm - b.distanceKm)
    .slice(0, 5);
}

/** In place of an address. A country is named only by its outline in the pack. */
async function describeRoughly(
  scale: ViewScale,
  target: LatitudeLongitude,
  samples: readonly LatitudeLongitude[],
  packs: BoundaryPacks,
) {
  const unnamed = { locality: null, region: null, country: null, precision: scale };
  if (scale === 'global') {
    const note =
      'Camera is too far out for a precise street or city label; do not infer a local place from the center point.';
    return { formattedAddress: 'Global Earth view', ...unnamed, note };
  }
  const countries = await boundedWait(
    Promise.all(samples.map(({ latitude: lat, longitude: lon }) => packs.countryAt({ lat, lon }))),
  );
  const country = dominantValue(
    (countries ?? []).map((each) => each?.name),
    samples.length,
  );
  const where = country
    ? `over ${country.value}`
    : `centered near ${target.latitude.toFixed(2)}, ${target.longitude.toFixed(2)}`;
  return {
    formattedAddress: `${capitalized(scale)} basemap view ${where}`,
    ...unnamed,
    country: country?.value ?? null,
    confidence: country?.confidence ?? null,
    note: 'Camera altitude is high, so this is approximate basemap context rather than a precise address.',
  };
}

function withHeight(place: Cartographic) {
  return { ...roundedPoint(place, 6), heightM: Math.round(place.height || 0) };
}

function hasTileset({ scene: { primitives } }: GlobeViewer): boolean {
  return Array.from({ length: primitives.length }, (_, index) => primitives.get(index)).some(
    (primitive) => primitive instanceof Cesium3DTileset && primitive.show,
  );
}
