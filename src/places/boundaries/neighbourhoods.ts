import type { NeighbourhoodPack } from '../../../contract/boundaryPacks.ts';
import { messageOf } from '../../../contract/messageOf.ts';
import type { LonLatRing } from '../../../contract/rings.ts';
import { isInPolygon } from '../../app/vectorTiles/polygons.ts';
import { singleFlight } from '../../lib/singleFlight.ts';
import { bestOf, foldName } from '../names.ts';
import type { LoadPack } from './packLoader.ts';

const NEIGHBOURHOOD_PACKS = [{ id: 'san-francisco', west: -122.55, south: 37.7, east: -122.35, north: 37.84 }];
const NEIGHBOURHOOD_ALIASES = new Map([
  ['financial district', 'financial district south beach'],
  ['downtown', 'financial district south beach'],
]);

export function createNeighbourhoods(load: LoadPack) {
  const cities = NEIGHBOURHOOD_PACKS.map((city) => ({
    ...city,
    loadPack: singleFlight(async () => (await load(city.id)) as NeighbourhoodPack),
  }));

  return {
    /** The neighbourhood whose whole name occurs in the text. Never rejects. */
    async neighbourhoodRingAt(
      lat: number,
      lon: number,
      text: string,
    ): Promise<{ ring: LonLatRing; name: string } | null> {
      const city = cities.find(
        ({ west, south, east, north }) => lon >= west && lon <= east && lat >= south && lat <= north,
      );
      const pack = await city?.loadPack().catch((error) => {
        console.warn(`[neighborhoods] ${city.id} pack unavailable:`, messageOf(error));
      });
      const asked = (NEIGHBOURHOOD_ALIASES.get(foldName(text)) ?? foldName(text)).split(' ');
      const candidates = (pack?.features ?? []).flatMap(({ properties: { name }, geometry }) => {
        const words = foldName(name).split(' ');
        if (!words.every((word) => word && asked.includes(word))) return [];
        const parts = geometry.type === 'Polygon' ? [geometry.coordinates] : geometry.coordinates;
        const around = parts.find((part) => isInPolygon([lon, lat], part));
        const ring = (around ?? bestOf(parts, ([outline]) => outline?.length ?? null))?.[0];
        return ring ? [{ ring, name, score: (around ? 1000 : 0) + words.length }] : [];
      });
      const best = bestOf(candidates, ({ score }) => score);
      return best && { ring: best.ring, name: best.name };
    },
  };
}
