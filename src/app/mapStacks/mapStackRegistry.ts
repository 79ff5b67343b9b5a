import type { Cesium3DTileset } from '@cesium/engine';
import { providerKeyRequirement } from '../../../contract/keySetupCore.ts';
import { OSM_SCREEN_CREDIT } from '../credits/creditTexts.ts';
import {
  createBuiltInImagery,
  createEsriImagery,
  createIonImagery,
  createOsmImagery,
  ESRI_CREDIT,
} from './imageryProviders.ts';
import type { MapSource, MapSourceRegistry } from './mapSources.ts';
import type { MapStack, MapStackId } from './mapStackState.ts';
import { createKeylessTerrain, createWorldTerrain } from './terrainProviders.ts';

/** In the order of the chips. */
export const MAP_STACKS = [
  { id: 'photoreal', label: 'Google 3D', shortLabel: '3D', kind: 'photoreal', requiresIon: false },
  { id: 'bing-aerial', label: 'Bing Aerial', shortLabel: 'Aerial', kind: 'ion', style: 'AERIAL', requiresIon: true },
  {
    id: 'bing-labels',
    label: 'Bing Labels',
    shortLabel: 'Labels',
    kind: 'ion',
    style: 'AERIAL_WITH_LABELS',
    requiresIon: true,
  },
  { id: 'esri-imagery', label: 'Esri Satellite', shortLabel: 'SAT', kind: 'esri-imagery', requiresIon: false },
  { id: 'osm', label: 'OSM', shortLabel: 'OSM', kind: 'osm', requiresIon: false },
] as const satisfies readonly (MapStack & { id: MapStackId })[];

export interface MapStackRegistryOptions {
  googleTileset?: Cesium3DTileset | null;
  /** Why the 3D tiles did not load though somebody provided for them. */
  googleProblem?: string | null;
  cesiumToken?: string | null;
  googleApiKey?: string | null;
}

/** Says which map stacks exist, which can be had with the keys at hand, and where their pictures and ground come from. */
export function createMapStackRegistry({
  googleTileset = null,
  googleProblem,
  cesiumToken,
  googleApiKey,
}: MapStackRegistryOptions): MapSourceRegistry {
  const ionToken = cesiumToken?.trim() ?? '';
  const hasKey = Boolean(googleProblem || ionToken || googleApiKey?.trim());

  const terrain: MapSource['terrain'] = ionToken
    ? {
        id: 'world',
        create: (options) => createWorldTerrain(ionToken, options).catch(() => createKeylessTerrain(options)),
      }
    : { id: 'keyless', create: createKeylessTerrain };

  const details: Record<MapStackId, Omit<MapSource, 'descriptor'>> = {
    photoreal: {
      available: googleTileset !== null,
      tileset: googleTileset,
      unavailableReason: hasKey
        ? `Google 3D tiles unavailable — check the key's API restrictions, quota, or network${googleProblem ? ` (${googleProblem})` : ''}`
        : `${providerKeyRequirement('google-maps')} — or a Cesium ion token for the ion-hosted route`,
    },
    'bing-aerial': { imagery: (options) => createIonImagery('AERIAL', ionToken, options), terrain },
    'bing-labels': { imagery: (options) => createIonImagery('AERIAL_WITH_LABELS', ionToken, options), terrain },
    'esri-imagery': {
      imagery: createEsriImagery,
      terrain,
      credit: ESRI_CREDIT,
      constructionFallback: { id: 'osm', message: 'Esri Satellite is unavailable; using OSM' },
      tileFailureFallback: { id: 'osm', threshold: 2, message: 'Esri Satellite tile requests failed; using OSM' },
    },
    osm: { imagery: createOsmImagery, terrain, credit: OSM_SCREEN_CREDIT },
  };

  return {
    defaultId: googleTileset ? 'photoreal' : 'esri-imagery',
    unknownId: 'photoreal',
    recoveryId: googleTileset ? 'photoreal' : null,
    state: { hasCesiumIonToken: ionToken !== '' },
    builtInImagery: createBuiltInImagery,
    sources: MAP_STACKS.map((descriptor) => ({
      descriptor,
      available: !descriptor.requiresIon || ionToken !== '',
      unavailableReason: descriptor.requiresIon ? providerKeyRequirement('cesium-ion') : null,
      ...details[descriptor.id],
    })),
  };
}
