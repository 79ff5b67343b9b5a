import {
  Cartesian3,
  type Color,
  Ellipsoid,
  type PerspectiveFrustum,
  PointPrimitiveCollection,
  PolylineCollection,
  PrimitiveCollection,
} from '@cesium/engine';
import type { GlobeViewer } from '../../engine/globeViewer.ts';

/** A pin in the globe: a line from the ground up to a point. */
export interface Stem {
  /** What a click on it finds. */
  readonly id: string;
  readonly base: Cartesian3;
  /** Moved in place, so that a card anchored here follows. */
  readonly tip: Cartesian3;
  readonly look: StemLook;
}

export interface StemLook {
  readonly lineColor: Color;
  readonly lineWidth: number;
  readonly pointColor: Color;
  readonly pointPx: number;
  readonly outlineColor: Color;
  readonly outlineWidth: number;
  /** Nothing in the scene hides the point. */
  readonly isOnTop?: boolean;
  /** A second point, at its foot. */
  readonly footPx?: number;
}

const up = new Cartesian3();

export function raiseStem({ base, tip }: Stem, heightM: number): void {
  Ellipsoid.WGS84.geodeticSurfaceNormal(base, up);
  Cartesian3.add(base, Cartesian3.multiplyByScalar(up, heightM, up), tip);
}

/** What one pixel covers, for each metre of distance from the camera. */
export function pixelAngle({ camera, canvas }: GlobeViewer): number {
  const fov = (camera.frustum as PerspectiveFrustum).fov ?? Math.PI / 3;
  return (2 * Math.tan(fov / 2)) / (canvas.clientHeight || 1_080);
}

/** Draws stems with as few of the engine's lines and points as were ever on show together. */
export function createStemField({ scene }: GlobeViewer) {
  const root = scene.primitives.add(new PrimitiveCollection()) as PrimitiveCollection;
  const lines = root.add(new PolylineCollection()) as PolylineCollection;
  const points = root.add(new PointPrimitiveCollection()) as PointPrimitiveCollection;
  const createSlot = () => ({ line: lines.add(), top: points.add(), foot: points.add(), tip: new Cartesian3() });
  type Slot = ReturnType<typeof createSlot>;
  const slots = new Map<Stem, Slot>();
  const spare: Slot[] = [];

  function dress({ id, look }: Stem): Slot {
    const slot = spare.pop() ?? createSlot();
    const { pointColor: color, outlineColor, outlineWidth } = look;
    const disableDepthTestDistance = look.isOnTop ? Number.POSITIVE_INFINITY : 0;
    const point = { id, color, outlineColor, outlineWidth, disableDepthTestDistance };
    Object.assign(slot.line, { id, show: true, width: look.lineWidth });
    slot.line.material.uniforms.color = look.lineColor;
    Object.assign(slot.top, point, { show: true, pixelSize: look.pointPx });
    Object.assign(slot.foot, point, { show: look.footPx !== undefined, pixelSize: look.footPx ?? 1 });
    Cartesian3.clone(Cartesian3.ZERO, slot.tip);
    return slot;
  }

  return {
    /** Just these, where they stand now. */
    draw(stems: readonly Stem[]): void {
      const wanted = new Set(stems);
      for (const [stem, slot] of slots) {
        if (wanted.has(stem)) continue;
        slot.line.show = slot.top.show = slot.foot.show = false;
        slots.delete(stem);
        spare.push(slot);
      }
      for (const stem of stems) {
        const slot = slots.get(stem) ?? dress(stem);
        slots.set(stem, slot);
        if (Cartesian3.distanceSquared(slot.tip, stem.tip) <= 0.25) continue;
        slot.line.positions = [stem.base.clone(), stem.tip.clone(slot.tip)];
        slot.top.position = stem.tip;
        slot.foot.position = stem.base;
      }
    },
    /** For whoever measures the ground under them. */
    parts: () => [lines, points, ...[...slots.values()].flatMap(({ line, top }) => [line, top])],
    destroy: () => void scene.primitives.remove(root),
  };
}
