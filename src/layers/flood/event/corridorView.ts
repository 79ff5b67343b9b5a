import {
  type Cartesian3,
  Color,
  ConstantPositionProperty,
  ConstantProperty,
  CustomDataSource,
  HeightReference,
} from '@cesium/engine';
import type { RenderGovernor } from '../../../app/renderGovernor.ts';
import { showDataSource } from '../../../data/showDataSource.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { createGrowingLine, type GrowingLine, prepareGrowingLines, type Stroke } from '../growingLine.ts';

const AMBER = Color.fromBytes(0xd8, 0x95, 0x4e);

export const CORRIDOR_STROKES: readonly Stroke[] = [
  { id: 'bhote-koshi-flood-halo', widthPx: 18, color: AMBER.withAlpha(0.38), look: 'soft' },
  { id: 'bhote-koshi-flood-core', widthPx: 5, color: AMBER.withAlpha(0.96), look: 'glowing' },
];

export interface CorridorView {
  /** The line is rebuilt only when `points` is another list. */
  draw(points: readonly Cartesian3[], fraction: number, showsFront: boolean, onTiles: boolean): void;
  destroy(): void;
}

/** The flood on the ground: an amber line along the river, with a bright point at its head. */
export async function createCorridorView(viewer: GlobeViewer, render: RenderGovernor): Promise<CorridorView> {
  await prepareGrowingLines();
  const source = new CustomDataSource('bhote-koshi-flood');
  const position = new ConstantPositionProperty();
  const disableDepthTestDistance = new ConstantProperty(0);
  const front = source.entities.add({
    id: 'bhote-koshi-surge-front',
    show: false,
    position,
    point: {
      pixelSize: 11,
      color: Color.fromBytes(0xe8, 0xb4, 0x7c),
      outlineColor: Color.BLACK.withAlpha(0.85),
      outlineWidth: 3,
      heightReference: HeightReference.CLAMP_TO_GROUND,
      disableDepthTestDistance,
    },
  });
  const removeSource = showDataSource(viewer, source, render);
  let line: GrowingLine | undefined;
  let linePoints: readonly Cartesian3[] | undefined;

  return {
    draw(points, fraction, showsFront, onTiles) {
      if (!line || points !== linePoints) {
        line?.destroy();
        line = createGrowingLine(viewer.scene, points, CORRIDOR_STROKES);
        linePoints = points;
      }
      line.setOnTiles(onTiles);
      const head = line.draw(fraction);
      if (head) position.setValue(head);
      front.show = head !== null && showsFront;
      disableDepthTestDistance.setValue(onTiles ? Number.POSITIVE_INFINITY : 0);
    },
    destroy() {
      line?.destroy();
      removeSource();
    },
  };
}
