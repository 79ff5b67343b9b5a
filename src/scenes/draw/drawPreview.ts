import {
  CallbackProperty,
  type Cartesian3,
  Color,
  CustomDataSource,
  type Entity,
  PolylineDashMaterialProperty,
} from '@cesium/engine';
import { governorRequestRender } from '../../app/renderGovernor.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { ANNOTATION_COLORS } from '../../overlay/annotations/annotationStyle.ts';
import type { AnnotationColor, MarkPoint } from '../annotations/annotation.ts';
import { toCartesian } from '../annotations/markFraming.ts';
import type { DrawSession } from './drawSession.ts';

const DRAW_PREVIEW_SOURCE = 'zlm-draw-preview';

/** The shape in progress on the globe: a dashed line that reaches to the cursor, and a dot on each vertex. */
export function createDrawPreview(viewer: GlobeViewer) {
  const source = new CustomDataSource(DRAW_PREVIEW_SOURCE);
  const { entities } = source;
  let settled: Promise<unknown> = viewer.dataSources.add(source);
  let vertices: Cartesian3[] = [];
  let positions: Cartesian3[] = [];
  let isArea = false;
  let dots: Entity[] = [];
  let lineColor = Color.WHITE;
  const line = entities.add({
    show: false,
    polyline: {
      positions: new CallbackProperty(() => positions, false),
      width: 3,
      material: new PolylineDashMaterialProperty({
        color: new CallbackProperty(() => lineColor, false),
        dashLength: 16,
      }),
      depthFailMaterial: new PolylineDashMaterialProperty({
        color: colorOf('primary').withAlpha(0.35),
        dashLength: 16,
      }),
    },
  });

  function reachTo(cursor: MarkPoint | null): void {
    positions = cursor ? [...vertices, toCartesian(cursor)] : [...vertices];
    if (isArea && positions.length >= 3) positions.push(positions[0]!);
    governorRequestRender('draw preview');
  }

  return {
    reachTo,
    show(session: DrawSession | null, colorKey: AnnotationColor): void {
      const color = colorOf(colorKey);
      const point = {
        pixelSize: 8,
        color,
        outlineColor: Color.BLACK.withAlpha(0.6),
        outlineWidth: 2,
        disableDepthTestDistance: Number.POSITIVE_INFINITY,
      };
      for (const dot of dots) entities.remove(dot);
      vertices = session?.vertices.map(toCartesian) ?? [];
      dots = vertices.map((position) => entities.add({ position, point }));
      isArea = session?.shape === 'area';
      lineColor = color.withAlpha(0.9);
      line.show = session !== null && session.shape !== 'pin';
      reachTo(null);
    },
    entityCount: () => entities.values.length,
    whenSettled: () => settled,
    destroy(): void {
      entities.removeAll();
      settled = settled.then(() => viewer.isDestroyed() || viewer.dataSources.remove(source, true));
    },
  };
}

function colorOf(key: AnnotationColor): Color {
  return Color.fromCssColorString(ANNOTATION_COLORS[key]);
}
