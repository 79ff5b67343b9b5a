import { type Color, type Entity, PolygonHierarchy } from '@cesium/engine';
import type { LonLat } from '../../../contract/geo.ts';
import type { Polygon } from '../../app/vectorTiles/polygons.ts';
import { positionsOf } from '../../engine/inDegrees.ts';

export function groundLine(id: string, line: readonly LonLat[], material: Color): Entity.ConstructorOptions {
  return { id, polyline: { positions: positionsOf(line), width: 2, clampToGround: true, material } };
}

export function groundFill(id: string, [outer = [], ...holes]: Polygon, material: Color): Entity.ConstructorOptions {
  const inner = holes.map((hole) => new PolygonHierarchy(positionsOf(hole)));
  return { id, polygon: { hierarchy: new PolygonHierarchy(positionsOf(outer), inner), material } };
}
