/*
 * Lays made-up traffic over the roads of a finished vector map tile. Roads whose class has an
 * entry in the table become one line feature if one-way, otherwise two, the second with its points
 * reversed; all go into a single layer.
 */
import { VectorTile } from '@mapbox/vector-tile';
import Pbf from 'pbf';
import type { TileId } from '../earth/mercator.ts';
import { chance } from '../earth/noise.ts';
import { encode, type Feature, reversed } from './vectorTile.ts';

const ROAD_TYPES: Readonly<Record<string, readonly [type: string, category: string]>> = {
  motorway: ['Motorway', 'motorway'],
  trunk: ['International road', 'trunk'],
  primary: ['Major road', 'primary'],
  secondary: ['Secondary road', 'secondary'],
  tertiary: ['Connecting road', 'tertiary'],
};

/** TomTom's flow on the larger roads of a map tile: one line for each direction of travel. */
export function flowTile(mapTile: Uint8Array, { x, y }: TileId, nowMs: number): Uint8Array<ArrayBuffer> {
  const roads = new VectorTile(new Pbf(mapTile)).layers.transportation;
  const features: Feature[] = [];
  for (let index = 0; roads && index < roads.length; index++) {
    const road = roads.feature(index);
    const kind = ROAD_TYPES[String(road.properties.class)];
    if (!kind) continue;
    // Points come in units of the layer's extent and leave as shares of the tile: 1024 of 4096
    // becomes 0.25.
    const paths = road.loadGeometry().map((line) => line.flatMap((p) => [p.x / road.extent, p.y / road.extent]));
    const isOneWay = road.properties.oneway === 1;
    for (const [side, lines] of (isOneWay ? [paths] : [paths, paths.map(reversed)]).entries()) {
      // The time has no part in this, so a closed road isn't opened by the clock.
      const luck = chance(x * 4096 + index, y * 2 + side, 831);
      // A luck of 0.5 gives 0.85, swinging by 0.1 either way about once in 63 minutes; the index
      // shifts the phase from road to road.
      const level = Math.min(1, 0.15 + 1.4 * luck + 0.1 * Math.sin(nowMs / 600_000 + index));
      const isClosed = luck < 0.01;
      const tags = {
        road_type: kind[0],
        road_category: kind[1],
        traffic_level: isClosed ? 0 : Math.round(100 * level) / 100,
        traffic_road_coverage: isOneWay ? 'full' : 'one_side',
        ...(isClosed && { road_closure: 'true' }),
      };
      features.push({ kind: 'line', paths: lines, tags });
    }
  }
  return encode({ 'Traffic flow': features });
}
