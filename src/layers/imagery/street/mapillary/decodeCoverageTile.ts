import { VectorTile, type VectorTileFeature, type VectorTileLayer } from '@mapbox/vector-tile';
import Pbf from 'pbf';
import type { LonLat } from '../../../../../contract/geo.ts';
import type { Tile } from '../../../../app/vectorTiles/tileMaths.ts';
import { tilePointToLonLat } from '../geometry/coverageTiles.ts';

interface Capture {
  /** Milliseconds since 1970, or 0. */
  readonly capturedAt: number;
  readonly isPano: boolean;
}

/** What a tile holds of one drive or walk. */
export interface CoverageSequence extends Capture {
  readonly id: string;
  readonly parts: readonly (readonly LonLat[])[];
}

export interface OverviewPoint extends Capture {
  readonly point: LonLat;
}

/** The sequences come newest first. */
export function decodeCoverageTile(bytes: Uint8Array, tile: Tile) {
  const { layers } = new VectorTile(new Pbf(bytes));
  const sequences = featuresOf(layers.sequence).flatMap((feature, index): CoverageSequence[] => {
    const parts = linesOf(feature, tile).filter((line) => line.length >= 2);
    const id = String(feature.properties.id ?? feature.id ?? `${tile.x}/${tile.y}/${index}`);
    return parts.length > 0 ? [{ id, parts, ...captureOf(feature) }] : [];
  });
  const points = featuresOf(layers.overview).flatMap((feature): OverviewPoint[] => {
    const point = linesOf(feature, tile)[0]?.[0];
    return point ? [{ point, ...captureOf(feature) }] : [];
  });
  return { sequences: sequences.sort((a, b) => b.capturedAt - a.capturedAt), points };
}

function featuresOf(layer: VectorTileLayer | undefined): VectorTileFeature[] {
  return Array.from({ length: layer?.length ?? 0 }, (_, index) => layer!.feature(index));
}

/** Without repeated points: the engine can't build a line that has no length. */
function linesOf(feature: VectorTileFeature, tile: Tile): LonLat[][] {
  return feature
    .loadGeometry()
    .map((line) =>
      line
        .filter((point, index) => index === 0 || !point.equals(line[index - 1]!))
        .map((point) => tilePointToLonLat(point, feature.extent, tile)),
    );
}

function captureOf({ properties }: VectorTileFeature): Capture {
  return { capturedAt: Number(properties.captured_at) || 0, isPano: properties.is_pano === true };
}
