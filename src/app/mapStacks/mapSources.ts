import type { Cesium3DTileset, ImageryProvider } from '@cesium/engine';
import type { MapStack } from './mapStackState.ts';
import type { TerrainResult } from './terrainProviders.ts';

interface Construction {
  signal: AbortSignal;
}

/** Where a map stack comes from: either 3D tiles, or imagery over a terrain. */
export interface MapSource {
  readonly descriptor: MapStack;
  /** Only `false` makes the stack unavailable. */
  readonly available?: boolean;
  readonly unavailableReason?: string | null;

  /** Owned by whoever loaded it. */
  readonly tileset?: Cesium3DTileset | null;
  createTileset?(options: Construction): Promise<Cesium3DTileset>;

  imagery?(options: Construction): Promise<ImageryProvider>;
  readonly terrain?: { readonly id: string; create(options: Construction): Promise<TerrainResult> };
  /** Shown on the globe while the stack is active, as markup. */
  readonly credit?: string;
  /** Takes over when the imagery cannot be built. */
  readonly constructionFallback?: { readonly id: string; readonly message: string };
  /** Takes over when so many tiles in a row have failed, or three times as many of a host that sent some before. */
  readonly tileFailureFallback?: { readonly id: string; readonly threshold: number; readonly message: string };
}

export interface MapSourceRegistry {
  readonly defaultId: string;
  /** Stands in for ids that name no stack. */
  readonly unknownId: string;
  /** Tried when a switch fails. */
  readonly recoveryId: string | null;
  /** Goes into every published state. */
  readonly state: { readonly hasCesiumIonToken?: boolean };
  readonly sources: readonly MapSource[];
  /** Needs no outside host: shown while others are slow, and when none can be reached. */
  builtInImagery?(): Promise<ImageryProvider>;
}

/** The sources by id, checked for double ids and for fallbacks that lead nowhere or in a circle. */
export function indexSources(sources: readonly MapSource[]): ReadonlyMap<string, MapSource> {
  const index = new Map(sources.map((source) => [source.descriptor.id, source]));
  if (index.size !== sources.length || index.has('') || [...index.keys()].some((id) => typeof id !== 'string')) {
    throw new TypeError('Map source IDs must be nonempty and unique');
  }
  for (const source of sources) {
    const visited = new Set<MapSource>();
    for (let next = source; next.constructionFallback; next = known(index, next.constructionFallback.id)) {
      if (visited.has(next)) throw new TypeError('Map source fallback cycle');
      visited.add(next);
    }
    if (source.tileFailureFallback) known(index, source.tileFailureFallback.id);
  }
  return index;
}

function known(index: ReadonlyMap<string, MapSource>, id: string): MapSource {
  const source = index.get(id);
  if (!source) throw new TypeError('Unknown map fallback source');
  return source;
}
