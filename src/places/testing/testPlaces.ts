import { Cartesian3, Cartographic, Event, Rectangle } from '@cesium/engine';
import { vi } from 'vitest';
import { toAreaFeatures } from '../../app/serverClient/areaFeatures.ts';
import { FEATURE_QUERY_METHODS, type FeatureQueries } from '../../app/serverClient/featureQueries.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { createBoundaryPacks } from '../boundaries/boundaryPacks.ts';
import { NOT_FOUND, type Place } from '../search/place.ts';
import { createPlaceSearch, type PlaceSearchOptions } from '../search/placeSearch.ts';

const COMMITTED = import.meta.glob<string>('/packs/{countries,states_provinces,counties}.json', {
  query: '?raw',
  import: 'default',
});

/** The committed packs, and those that are given. Any other one is missing. */
export function testPacks(given: Readonly<Record<string, unknown>> = {}) {
  return createBoundaryPacks(async (name) => given[name] ?? JSON.parse(await COMMITTED[`/packs/${name}.json`]!()));
}

/** A camera that looks straight down on a point and only records its flights. */
export function testViewer(lat: number, lon: number, heightM: number) {
  const camera = {
    positionCartographic: Cartographic.fromDegrees(lon, lat, heightM),
    heading: 0,
    pitch: -Math.PI / 2,
    frustum: {},
    pickEllipsoid: () => Cartesian3.fromDegrees(lon, lat),
    computeViewRectangle: () => Rectangle.MAX_VALUE,
    flyTo: vi.fn(),
    flyToBoundingSphere: vi.fn(),
    cancelFlight: vi.fn(),
  };
  const globe = { show: true, tilesLoaded: true, getHeight: (): number | undefined => undefined };
  const canvas = Object.assign(new EventTarget(), { clientWidth: 800, clientHeight: 600 });
  const viewer = {
    camera,
    canvas,
    scene: { globe, canvas, primitives: [], postProcessStages: [] },
    trackedEntityChanged: new Event(),
    isDestroyed: () => false,
  };
  return { viewer: viewer as unknown as GlobeViewer, camera, globe };
}

/** A place search whose one geocoder answers every text with this place. */
export function searchFinding(place: Partial<Place> | null, providers: PlaceSearchOptions['providers'] = {}) {
  const found = place && { lat: 0, lng: 0, name: 'Somewhere', label: 'Somewhere', types: [], viewport: null, ...place };
  const geocode = async () => (found ? { place: found, answered: true } : NOT_FOUND);
  return createPlaceSearch({ providers: { geocode: [{ geocode }], textSearch: async () => [], ...providers } });
}

/** Map queries that find nothing but what is given. */
export function testFeatures(given: Partial<FeatureQueries> = {}): FeatureQueries {
  return {
    ...Object.fromEntries(FEATURE_QUERY_METHODS.map((name) => [name, async () => []])),
    ...given,
  } as FeatureQueries;
}

/** A mapped square around 0° N, 0° E. */
export function square(sideM: number, tags: Record<string, string>) {
  const half = sideM / 2 / 111_320;
  const geometry = [
    [-1, -1],
    [1, -1],
    [1, 1],
    [-1, 1],
  ].map(([x, y]) => ({ lon: x! * half, lat: y! * half }));
  return toAreaFeatures([{ type: 'way', id: sideM, tags, geometry }])[0]!;
}
