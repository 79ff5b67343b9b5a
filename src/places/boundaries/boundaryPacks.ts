import { createAdminLookup } from './adminLookup.ts';
import { createNaturalRegions } from './naturalRegions.ts';
import { createNeighbourhoods } from './neighbourhoods.ts';
import { type LoadPack, loadPackJson } from './packLoader.ts';

const LOAD_TIMEOUT_MS = 60_000;

export type BoundaryPacks = ReturnType<typeof createBoundaryPacks>;

/** Outlines that need no web service. Each pack loads when it is first needed; a lookup rejects while it is missing. */
export function createBoundaryPacks(load: LoadPack) {
  return { ...createAdminLookup(load), ...createNaturalRegions(load), ...createNeighbourhoods(load) };
}

/** The packs that the server offers to this page. */
export const boundaryPacks = createBoundaryPacks((name) =>
  loadPackJson(`/packs/${name}.json`, { signal: AbortSignal.timeout(LOAD_TIMEOUT_MS) }),
);
