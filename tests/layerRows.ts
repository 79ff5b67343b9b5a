/** A layer's way through `allLayers.test.ts`. */
export interface LayerRow {
  readonly id: string;
  /** Where the camera looks straight down from, if the layer needs a place. */
  readonly view?: { readonly lat: number; readonly lon: number; readonly heightM: number };
  /** What must be chosen before the layer has anything to show. */
  readonly params?: Readonly<Record<string, number>>;
  /** What the page asks for the layer's data: cut off for the failure, and never asked while the layer is off. */
  readonly asks: RegExp;
  /** False for a layer that asks only once, or only when the view moves: a refresh then has nothing to fail. */
  readonly polls?: false;
  /** False for a layer that counts nothing; its time of the last update tells that data arrived. */
  readonly counts?: false;
}

// biome-ignore format: one line each
export const LAYER_ROWS: readonly LayerRow[] = [
  { id: 'flights', asks: /\/api\/(flights|adsbdb)/ },
  { id: 'military', asks: /\/api\/military(\/|$)/ },
  { id: 'local-adsb', view: { lat: 30.27, lon: -97.74, heightM: 900_000 }, asks: /\/api\/local-receivers\// },
  { id: 'ais-live-vessels', asks: /\/api\/vessels/ },
  { id: 'cctv', view: { lat: 30.27, lon: -97.74, heightM: 3000 }, asks: /\/api\/cctv\//, polls: false },
  { id: 'alpr-cameras', view: { lat: 30.27, lon: -97.74, heightM: 3000 }, asks: /\/plate-readers\//, polls: false },
  { id: 'street-level', view: { lat: 30.27, lon: -97.74, heightM: 3000 }, asks: /\/api\/mapillary\//, polls: false },
  { id: 'recent-imagery', view: { lat: 30.27, lon: -97.74, heightM: 60_000 }, params: { west: -9_780_000, south: 3_020_000, east: -9_770_000, north: 3_030_000 }, asks: /\/nasa-imagery\//, polls: false },
  { id: 'earthquakes', asks: /\/usgs\// },
  { id: 'military-installations', view: { lat: 51.6, lon: 5.7, heightM: 60_000 }, asks: /\/api\/military-installations/ },
  { id: 'local-datacenters', asks: /datacenters/, polls: false },
  { id: 'local-dams', asks: /\/dams/, polls: false },
  { id: 'telegeography-submarine-cables', asks: /-geo-/, polls: false },
  { id: 'satellites', asks: /\/api\/celestrak\// },
  { id: 'rocket-launches', asks: /\/api\/launches/ },
  { id: 'traffic', view: { lat: 30.27, lon: -97.74, heightM: 1500 }, asks: /\/api\/tomtom\//, polls: false },
  { id: 'transit', view: { lat: 42.36, lon: -71.08, heightM: 6000 }, asks: /\/api\/transit\// },
  { id: 'bikeshare', view: { lat: 30.27, lon: -97.74, heightM: 6000 }, asks: /\/api\/gbfs\// },
  { id: 'weather-radar', asks: /\/api\/weather\// },
  { id: 'weather-satellite', asks: /\/api\/weather\// },
  { id: 'weather-lightning', asks: /\/api\/weather\// },
  { id: 'wind', asks: /\/api\/wind\// },
  { id: 'weather-cyclones', asks: /\/api\/cyclones/ },
  { id: 'local-firms', asks: /\/api\/firms/ },
  { id: 'fire-perimeters', asks: /\/api\/fire-perimeters/ },
  { id: 'radio', asks: /\/api\/radio/ },
];
