import { type Camera, Cartesian3, type Cartographic, type Rectangle } from '@cesium/engine';
import { type Box, degrees, type LatLon, type LonLat } from '../../contract/geo.ts';

/** The engine tells places in radians. */
export function latLonOf({ latitude, longitude }: Cartographic): LatLon {
  return { lat: degrees(latitude), lon: degrees(longitude) };
}

export function boxOf({ west, south, east, north }: Rectangle): Box {
  return { west: degrees(west), south: degrees(south), east: degrees(east), north: degrees(north) };
}

/** The place under the camera. */
export function cameraNadir({ positionCartographic }: Camera): LatLon {
  return latLonOf(positionCartographic);
}

/** On the ellipsoid. */
export function positionsOf(line: readonly LonLat[]): Cartesian3[] {
  return line.map(([lon, lat]) => Cartesian3.fromDegrees(lon, lat));
}
