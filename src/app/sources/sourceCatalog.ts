interface SourceRequirement {
  /** The layers that read the source. */
  readonly layers: readonly string[];
  /** What its client must offer. */
  readonly methods: readonly string[];
}

export type SourceRequirements = Readonly<Record<string, SourceRequirement>>;

/** By source key. Sources that aren't listed pass unchecked. */
export const SOURCE_REQUIREMENTS: SourceRequirements = Object.freeze({
  directions: needs(['directions'], ['getRoute']),
  'recent-imagery': needs(['recent-imagery'], ['searchHls', 'getThumbnail', 'getTileTemplate']),
  flights: needs(['flights'], ['getSnapshot']),
  military: needs(['military'], ['getSnapshot']),
  vessels: needs(['ais-live-vessels'], ['getSnapshot']),
  cctv: needs(['cctv'], ['getCatalog', 'getHealth', 'getFrameUrl', 'getMediaUrl']),
  radio: needs(['radio'], ['getDirectory', 'recordClick']),
  traffic: needs(
    ['traffic'],
    ['requestRoads', 'getStatus', 'fetchFlowForBounds', 'getFlowSessionStats', 'resetFlowTileCache'],
  ),
  bikeshare: needs(['bikeshare'], ['getStations']),
  installations: needs(['military-installations'], ['getMappedSites', 'searchNearby']),
  satellites: needs(['satellites'], ['readGroup']),
  launches: needs(['rocket-launches'], ['getLaunches', 'getActiveTle']),
  alpr: needs(['alpr-cameras'], ['fetch']),
  firms: needs(['local-firms'], ['getSnapshot']),
  wind: needs(['wind'], ['getSnapshot']),
  weather: needs(['weather-radar', 'weather-satellite', 'weather-lightning'], ['getSnapshot']),
  cyclones: needs(['weather-cyclones'], ['getSnapshot']),
  earthquakes: needs(['earthquakes'], ['getSnapshot']),
  'fire-perimeters': needs(['fire-perimeters'], ['getSnapshot']),
  cables: needs(['telegeography-submarine-cables'], ['fetch']),
  transit: needs(['transit'], ['requestSnapshot', 'getHistory']),
});

/** What a source client throws when the page was built without one. */
class SourceUnavailableError extends Error {
  override readonly name = 'SourceUnavailableError';
  readonly code = 'unavailable';
  readonly unavailable = true;
  readonly retryable = false;

  constructor(sourceKey: string) {
    super(`Data source not configured: ${sourceKey}`);
  }
}

export interface SourceAvailability {
  readonly available: boolean;
  readonly source?: string;
  /** For the user; null when available. */
  readonly reason: string | null;
}

/** What the catalog reads of a layer. */
interface SourceConsumer {
  readonly id: string;
  readonly name?: string;
  getSourceAvailability?(): SourceAvailability | null | undefined;
}

export type AvailabilityLookup = (layerId: string) => SourceAvailability | null | undefined;

export interface SourceCatalog<Sources> {
  /** Complete: a missing client is a stand-in whose methods throw a `SourceUnavailableError`. */
  readonly sources: Sources;
  isConfigured(sourceKey: string): boolean;
  /** Throws when a layer that a requirement names isn't among the layers. */
  createAvailabilityLookup(layers: readonly SourceConsumer[]): AvailabilityLookup;
}

/**
 * Checks the source clients that the layers are built from. A client that lacks a method is a mistake of ours and
 * stops the start; a client that is missing only makes its layers unavailable.
 */
export function createSourceCatalog<Sources extends object>(
  sources: Partial<Sources> = {},
  { requirements = SOURCE_REQUIREMENTS }: { requirements?: SourceRequirements } = {},
): SourceCatalog<Sources> {
  if (sources === null || typeof sources !== 'object' || Array.isArray(sources)) {
    throw new TypeError('Catalog sources must be an object');
  }
  const complete: Record<string, unknown> = { ...sources };
  const missing = new Set<string>();
  for (const [key, { methods }] of Object.entries(requirements)) {
    const client = complete[key] as Record<string, unknown> | null | undefined;
    if (client == null) {
      missing.add(key);
      complete[key] = standIn(key, methods);
    } else if (methods.some((method) => typeof client[method] !== 'function')) {
      throw new TypeError(`Invalid catalog source: ${key}`);
    }
  }
  const isConfigured = (sourceKey: string) => !missing.has(sourceKey);

  return {
    sources: complete as Sources,
    isConfigured,
    createAvailabilityLookup(layers) {
      const byId = new Map(layers.map((layer) => [layer.id, layer]));
      const known = new Map<string, SourceAvailability>();
      for (const [source, { layers: consumers }] of Object.entries(requirements)) {
        for (const id of consumers) {
          const layer = byId.get(id);
          if (!layer) throw new Error(`Missing source consumer: ${id}`);
          const available = isConfigured(source);
          const reason = available ? null : `${layer.name || id}: data source not configured`;
          known.set(id, Object.freeze({ available, source, reason }));
        }
      }
      return (layerId) => known.get(layerId) ?? byId.get(layerId)?.getSourceAvailability?.();
    },
  };
}

function needs(layers: string[], methods: string[]): SourceRequirement {
  return Object.freeze({ layers: Object.freeze(layers), methods: Object.freeze(methods) });
}

function standIn(key: string, methods: readonly string[]): object {
  const refuse = () => {
    throw new SourceUnavailableError(key);
  };
  return Object.freeze({ label: key, ...Object.fromEntries(methods.map((method) => [method, refuse])) });
}
