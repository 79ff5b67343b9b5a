import { CITY_POIS, type PresetCity } from '../../../contract/cityPresets.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { bestOf } from '../names.ts';
import { type BoxFlight, flyToViewBounds } from './boxFlight.ts';
import { flyToLandmark, type LandmarkFlight, type LandmarkFlightOptions } from './landmarkFlight.ts';

const POI_STOP_WORDS = new Set(['the', 'a', 'an', 'at', 'of', 'in', 'on', 'to']);

/** Null when there is no such landmark. The options override its ready view. */
export function flyToPOI(
  viewer: GlobeViewer,
  cityId: string,
  index: number,
  options: LandmarkFlightOptions = {},
): LandmarkFlight | null {
  const city = cityOf(cityId);
  const landmark = city?.pois[index];
  if (!city || !landmark) return null;
  const { lat, lon, alt, pitch, heading, buildingHeight, buildingBounds } = landmark;
  const view = { pitch, heading, buildingHeight, buildingBounds, groundElevation: city.groundElevation };
  return flyToLandmark(viewer, lat, lon, { ...view, ...options, range: options.range || alt });
}

/** To the city's first landmark, or with `viewMode` "overview" above the whole city. */
export function flyToPresetLocation(
  viewer: GlobeViewer,
  cityId: string,
  { viewMode, ...options }: LandmarkFlightOptions & { viewMode?: string } = {},
): LandmarkFlight | BoxFlight | null {
  const city = cityOf(cityId);
  if (!city || viewMode !== 'overview' || options.range) return flyToPOI(viewer, cityId, 0, options);
  // The box is valid, and nobody is asked who could refuse.
  return flyToViewBounds(viewer, city.viewBounds, { ...options, navigationMode: 'city-overview' }) as BoxFlight;
}

/** The landmark whose words all occur in the text. Names of one word would match too much. */
export function findPoiByName(text: string): { cityId: string; index: number } | null {
  const asked = poiNameWords(text);
  const landmarks = Object.entries(CITY_POIS).flatMap(([cityId, { pois }]) =>
    pois.map(({ name }, index) => ({ cityId, index, words: poiNameWords(name) })),
  );
  const best = bestOf(landmarks, ({ words }) =>
    words.length >= 2 && words.every((word) => asked.includes(word)) ? words.length : null,
  );
  return best && { cityId: best.cityId, index: best.index };
}

function cityOf(cityId: string): PresetCity | undefined {
  return Object.hasOwn(CITY_POIS, cityId) ? CITY_POIS[cityId] : undefined;
}

function poiNameWords(text: string): string[] {
  return text
    .toLowerCase()
    .split(/[^a-z0-9]+/)
    .filter((word) => word && !POI_STOP_WORDS.has(word));
}
