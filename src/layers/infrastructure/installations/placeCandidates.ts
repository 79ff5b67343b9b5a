import { wrapLongitude } from '../../../../contract/geo.ts';
import type { Bounds } from '../../../app/vectorTiles/tileMaths.ts';
import { clamp } from '../../../lib/clamp.ts';
import type { InstallationRecord } from './installationRecord.ts';
import type { NearbyPlace } from './installationsSource.ts';

export function searchCircleOf({ south, west, north, east }: Bounds) {
  const width = east < west ? 360 + east - west : east - west;
  const radiusM = clamp(Math.round(Math.max(north - south, width) * 55_000), 1_000, 50_000);
  return { latitude: (south + north) / 2, longitude: wrapLongitude(west + width / 2), radiusM };
}

export function placeCandidates(places: readonly NearbyPlace[]): InstallationRecord[] {
  const retrievedAt = new Date().toISOString();
  return places.map(({ id, name, latitude, longitude, primaryType, types }) => {
    const isBase = [primaryType, ...types].some((type) => type?.trim().toLowerCase() === 'military_base');
    return {
      id: `google:${id}`,
      kind: isBase ? 'installation' : 'place_candidate',
      class: isBase ? 'military_land' : 'places_candidate',
      name,
      latitude,
      longitude,
      footprint: null,
      primaryType,
      placeTypes: types,
      sources: [{ name: 'Google Maps Places', id, retrievedAt }],
      validation: 'unreviewed',
      retrievedAt,
    };
  });
}

export function withoutMapped(
  found: readonly InstallationRecord[],
  mapped: readonly InstallationRecord[],
): InstallationRecord[] {
  const known = new Set(mapped.map(keyOf));
  return found.filter((place) => !known.has(keyOf(place)) && known.add(keyOf(place)));
}

function keyOf({ name, latitude, longitude }: Pick<NearbyPlace, 'name' | 'latitude' | 'longitude'>): string {
  return `${name.toLowerCase()}|${latitude.toFixed(3)}|${longitude.toFixed(3)}`;
}
