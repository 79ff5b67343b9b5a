import { Cartesian3, Color, type Primitive } from '@cesium/engine';
import { governorRequestRender } from '../../app/renderGovernor.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { registerPickOwner } from '../picking/pickOwners.ts';
import { createTrailLine, createTrailPiece, layTrailPiece } from './trailLine.ts';

/** The line behind a followed or selected contact. Its layer decides which places form it. */
export interface Trail {
  /** Earth-fixed places, oldest first. Fewer than two draw nothing. */
  setPositions(points: readonly (Cartesian3 | null | undefined)[]): void;
  /** The last stretch, which moves with the contact: cheap enough for every frame. Without places there is none. */
  setHead(from?: Cartesian3 | null, to?: Cartesian3 | null): void;
  setVisible(visible: boolean): void;
  clear(): void;
  destroy(): void;
}

export interface TrailOptions {
  /** A CSS colour. */
  color: string;
  /** Pixels. */
  width?: number;
}

/** Ids of everything that belongs to a trail begin so. */
const TRAIL_PICK_PREFIX = 'zlm-trail:';
const MIN_STEP_M = 0.1;

let trailCount = 0;

registerPickOwner('trails', (pickedId) => pickedId.startsWith(TRAIL_PICK_PREFIX));

export function createTrail(viewer: GlobeViewer, { color, width = 2.5 }: TrailOptions): Trail {
  trailCount += 1;
  const id = `${TRAIL_PICK_PREFIX}${trailCount}`;
  const look = { id, color: Color.fromCssColorString(color) ?? Color.WHITE, width };
  let line: Primitive | null = null;
  let head: Primitive | null = null;
  let hasHead = false;
  let visible = true;
  let destroyed = false;

  // First in the list, so that sprites are drawn over it.
  const add = (primitive: Primitive) => viewer.scene.primitives.add(primitive, 0) as Primitive;

  function remove(primitive: Primitive | null): null {
    if (primitive && !viewer.isDestroyed()) viewer.scene.primitives.remove(primitive);
    governorRequestRender('trail');
    return null;
  }

  function clear(): void {
    line = remove(line);
    head = remove(head);
    hasHead = false;
  }

  return {
    setPositions(points) {
      if (destroyed || viewer.isDestroyed()) return;
      const places = distinctPlaces(points);
      line = remove(line);
      if (places.length < 2) return;
      line = add(createTrailLine(places, look));
      line.show = visible;
    },
    setHead(from, to) {
      if (destroyed || viewer.isDestroyed()) return;
      if (from && to) head ??= add(createTrailPiece(look));
      hasHead = Boolean(head && from && to && layTrailPiece(head, from, to));
      if (head) head.show = visible && hasHead;
    },
    setVisible(show) {
      visible = show !== false;
      if (line) line.show = visible;
      if (head) head.show = visible && hasHead;
      governorRequestRender('trail');
    },
    clear,
    destroy() {
      destroyed = true;
      clear();
    },
  };
}

/** Copies, since layers go on moving their points. */
function distinctPlaces(points: readonly (Cartesian3 | null | undefined)[]): Cartesian3[] {
  const places: Cartesian3[] = [];
  for (const point of points) {
    if (!point || !Number.isFinite(point.x + point.y + point.z)) continue;
    const last = places.at(-1);
    if (!last || Cartesian3.distanceSquared(last, point) >= MIN_STEP_M ** 2) places.push(Cartesian3.clone(point));
  }
  return places;
}

/** For layers that are handed what they need. */
export const trails = Object.freeze({ createTrail });

export type Trails = typeof trails;
