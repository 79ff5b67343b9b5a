import { Cartesian3, Cartographic, sampleTerrainMostDetailed } from '@cesium/engine';
import { FloodEventPack, type FloodObservation, floodPackUrl } from '../../../../contract/floodEvent.ts';
import { type FetchOptions, fetchJson } from '../../../app/sources/fetchJson.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { raceWithAbort } from '../../../lib/abort.ts';

const ANCHOR_LIFT_M = 18;
/** A terrain server that hangs must not hold up the story. */
const TERRAIN_TIMEOUT_MS = 8_000;

type TerrainSampler = (
  viewer: GlobeViewer,
  observations: readonly FloodObservation[],
) => Promise<readonly number[] | null>;

export async function loadFloodEventPack(
  options: Pick<FetchOptions, 'signal' | 'fetchImpl'> = {},
): Promise<FloodEventPack> {
  const { data } = await fetchJson(floodPackUrl('event.json'), {
    ...options,
    label: 'Bhote Koshi event pack',
    schema: FloodEventPack,
    cache: 'no-store',
    httpError: ({ status }) => new Error(`Bhote Koshi event pack unavailable (${status})`),
  });
  return data;
}

const sampleTerrainHeights: TerrainSampler = async ({ terrainProvider }, observations) => {
  if (!terrainProvider?.availability) return null;
  const places = observations.map(({ lon, lat }) => Cartographic.fromDegrees(lon, lat, Number.NaN));
  const sampling = sampleTerrainMostDetailed(terrainProvider, places);
  return (await raceWithAbort(sampling, AbortSignal.timeout(TERRAIN_TIMEOUT_MS))).map(({ height }) => height);
};

/** Where each observation's card is pinned: just above the terrain, or above the pack's own height. */
export async function findAnchors(
  viewer: GlobeViewer,
  observations: readonly FloodObservation[],
  terrainSampler = sampleTerrainHeights,
): Promise<Cartesian3[]> {
  const heights = await terrainSampler(viewer, observations).catch((error) => {
    console.warn('[Data:BhoteKoshi] Evidence terrain sampling fell back:', error);
    return null;
  });
  return observations.map(({ lon, lat, fallbackElevationM = 0 }, i) => {
    const groundM = Number.isFinite(heights?.[i]) ? heights![i]! : fallbackElevationM;
    return Cartesian3.fromDegrees(lon, lat, groundM + ANCHOR_LIFT_M);
  });
}
