/** The geocoders that need no web service. */

import type { PresetCity } from '../../../contract/cityPresets.ts';
import { boxOfRings } from '../boundaries/adminGeometry.ts';
import type { BoundaryPacks } from '../boundaries/boundaryPacks.ts';
import { parseCoordinateText } from './coordinates.ts';
import { boxAround, type Geocoder, NOT_FOUND, type Place, placeBox } from './place.ts';

export type Presets = Readonly<Record<string, PresetCity>>;

export const coordinatesGeocoder: Geocoder = {
  async geocode(text) {
    const point = parseCoordinateText(text);
    if (!point) return NOT_FOUND;
    const { lat, lon: lng, label } = point;
    const viewport = boxAround(lat, lng, 0.015);
    return { place: { lat, lng, name: label, label, types: ['coordinate'], exact: true, viewport }, answered: true };
  },
};

export function createPresetGeocoder(presets: Presets): Geocoder {
  const index = buildPresetIndex(presets);
  return { geocode: async (text) => ({ place: index.get(presetKey(text)) ?? null, answered: true }) };
}

function presetKey(text: string): string {
  return text
    .toLowerCase()
    .normalize('NFKD')
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();
}

export function buildPresetIndex(presets: Presets): Map<string, Place> {
  const index = new Map<string, Place>();
  const add = (name: string, place: Place) => {
    const key = presetKey(name);
    if (key && !index.has(key)) index.set(key, place);
  };
  for (const [id, { name: city, pois, viewBounds }] of Object.entries(presets)) {
    if (!pois[0]) continue;
    const { lat, lon: lng } = pois[0];
    const place: Place = { lat, lng, name: city, label: city, types: ['locality'], exact: true, viewport: viewBounds };
    add(id, place);
    add(city, place);
    for (const { name, lat, lon: lng } of pois) {
      const viewport = boxAround(lat, lng, 0.005);
      add(name, { lat, lng, name, label: `${name}, ${city}`, types: ['point_of_interest'], exact: true, viewport });
    }
  }
  return index;
}

/** Web geocoders tend to answer "Alps" with a village or a hotel. While the pack is missing, they are asked anyway. */
export function createAlpsGeocoder(packs: BoundaryPacks): Geocoder {
  return {
    async geocode(text) {
      if (!/^(the\s+)?alps(\s+mountains)?$/i.test(text.trim())) return NOT_FOUND;
      const region = await packs.lookupNaturalRegion('Alps').catch(() => null);
      if (!region) return NOT_FOUND;
      const [west, south, east, north] = boxOfRings(region.polygons);
      const place: Place = {
        lat: (south + north) / 2,
        lng: (west + east) / 2,
        name: region.name,
        label: region.name,
        types: ['natural_feature'],
        exact: true,
        viewport: placeBox(south, west, north, east),
      };
      return { place, answered: true };
    },
  };
}
