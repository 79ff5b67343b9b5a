import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { createWorldAnnotationRenderer } from '../../overlay/annotations/worldAnnotationRenderer.ts';
import type { AnnotationRecord, AnnotationRenderer } from './annotation.ts';
import { createScreenWhiteboard } from './screenWhiteboard.ts';
import type { MarkView } from './whiteboardMark.ts';

/** Outlines and routes lie on the ground; points, arrows and all texts go on the whiteboard, flat on the screen. */
export function createAnnotationRenderer(viewer: GlobeViewer): AnnotationRenderer {
  const world = createWorldAnnotationRenderer(viewer);
  const whiteboard = createScreenWhiteboard(viewer);
  const inWorld = new WeakSet<AnnotationRecord>();

  function draw(record: AnnotationRecord): void {
    if (liesOnGround(record) && !inWorld.has(record)) {
      inWorld.add(record);
      world.add(record);
    }
    const view = screenView(record);
    if (view) whiteboard.show(view);
    else whiteboard.remove(record.id);
  }

  return {
    add: draw,
    update: draw,
    remove(record) {
      whiteboard.remove(record.id);
      if (inWorld.delete(record)) world.remove(record);
    },
    sync: whiteboard.sync,
    destroy() {
      whiteboard.destroy();
      world.destroy();
    },
  };
}

function liesOnGround({ type, ring, path }: AnnotationRecord): boolean {
  return (type === 'area' && (ring?.length ?? 0) >= 3) || (type === 'route' && (path?.length ?? 0) >= 2);
}

function screenView(record: AnnotationRecord): MarkView | null {
  const { type, anchor, path, label } = record;
  if (liesOnGround(record))
    return label ? { record, kind: 'label', anchor: path?.[Math.floor(path.length / 2)] ?? anchor } : null;
  return { record, kind: type === 'arrow' || type === 'label' ? type : 'point', anchor };
}
