/** The layers that the schemas name. They follow the agent's layer catalog in the page; a test there compares them. */

// biome-ignore format: a list of ids
export const TOGGLEABLE_LAYER_IDS = [
  'flights', 'military', 'local-adsb', 'ais-live-vessels', 'satellites', 'rocket-launches', 'earthquakes', 'local-firms',
  'fire-perimeters', 'weather-cyclones', 'weather-radar', 'weather-satellite', 'weather-lightning', 'wind', 'traffic',
  'transit', 'bikeshare', 'cctv', 'alpr-cameras', 'radio', 'street-level', 'recent-imagery', 'directions',
  'military-installations', 'local-datacenters', 'local-dams', 'telegeography-submarine-cables',
] as const;

// biome-ignore format: a list of ids
export const CONTEXT_LAYER_IDS = [
  'local-adsb', 'ais-live-vessels', 'local-firms', 'alpr-cameras', 'military-installations', 'local-datacenters',
  'local-dams',
] as const;

// biome-ignore format: a list of ids
export const QUERYABLE_LAYER_IDS = [
  'flights', 'military', 'local-adsb', 'ais-live-vessels', 'satellites', 'rocket-launches', 'earthquakes', 'local-firms',
  'fire-perimeters', 'weather-cyclones', 'transit', 'bikeshare', 'alpr-cameras', 'military-installations',
  'local-datacenters', 'local-dams',
] as const;
