import {
  Cartesian2,
  Cartesian3,
  Color,
  type PointPrimitive,
  PointPrimitiveCollection,
  PrimitiveCollection,
  ScreenSpaceEventHandler,
  ScreenSpaceEventType,
} from '@cesium/engine';
import type { GlobeViewer } from '../../../../engine/globeViewer.ts';
import { clamp } from '../../../../lib/clamp.ts';
import { resolvePickId } from '../../../../overlay/picking/pickOwners.ts';
import { scenePointAt } from '../../../../overlay/styleLens.ts';
import type { CctvRecord } from '../cctvState.ts';
import { poseAxes } from '../model/frustum.ts';
import type { CctvCalibration } from '../model/pose.ts';
import { createLines } from '../scene/shapes.ts';
import { addScaled, type GizmoDrag, type GizmoPart, startGizmoDrag } from './gizmoDrag.ts';

export const GIZMO_ID_PREFIX = 'cctv-gizmo-';
const GIZMO_RING_SEGMENTS = 96;
const GIZMO_RING_RANGE_RATIO = 0.12;
const GIZMO_RING_MIN_M = 6;
const GIZMO_RING_MAX_M = 40;
const GIZMO_ARROW_RATIO = 1.6;
const GIZMO_DRAG_INTERVAL_MS = 16;
const GIZMO_HOVER_INTERVAL_MS = 120;
const PICK_WINDOW_PX = 14;
const HOVER_GROWTH_PX = 4;

const LOOKS: Readonly<Record<GizmoPart, { css: string; pointPx?: number }>> = {
  'ring-heading': { css: '#35d8ff' },
  'ring-pitch': { css: '#ff5fd0' },
  'move-east': { css: '#ff5252', pointPx: 14 },
  'move-north': { css: '#52ff7a', pointPx: 14 },
  'move-up': { css: '#5b8cff', pointPx: 14 },
  'handle-range': { css: '#ffd97a', pointPx: 13 },
  'handle-fov-l': { css: '#ffd97a', pointPx: 10 },
  'handle-fov-r': { css: '#ffd97a', pointPx: 10 },
};

declare global {
  /** Set it in the console to follow the gizmo's input. */
  var __zlmGizmoDebug: boolean | undefined;
}

export interface GizmoOptions {
  viewer: GlobeViewer;
  parent: PrimitiveCollection;
  isPointerFree(): boolean;
  getActiveRecord(): CctvRecord | null;
  /** During a drag. */
  applyPatch(patch: Partial<CctvCalibration>, record: CctvRecord): void;
  /** Once, at the end of each drag. */
  endPatch(record: CctvRecord): void;
}

/** Rings that turn the active camera, arrows that move it, and handles for its range and field of view. */
export class CalibrationGizmo {
  readonly #options: GizmoOptions;
  readonly #shapes = new PrimitiveCollection();
  readonly #lines: PrimitiveCollection = this.#shapes.add(new PrimitiveCollection());
  readonly #points = new Map<GizmoPart, PointPrimitive>();
  readonly #handler: ScreenSpaceEventHandler;
  #drag: { readonly record: CctvRecord; readonly patchFor: GizmoDrag } | null = null;
  #hovered: GizmoPart | null = null;
  #lastMoveAt = 0;

  constructor(options: GizmoOptions) {
    this.#options = options;
    const points: PointPrimitiveCollection = this.#shapes.add(new PointPrimitiveCollection());
    for (const [part, { css, pointPx }] of Object.entries(LOOKS)) {
      if (!pointPx) continue;
      const point = points.add({
        id: GIZMO_ID_PREFIX + part,
        pixelSize: pointPx,
        color: Color.fromCssColorString(css),
        outlineColor: Color.BLACK.withAlpha(0.7),
        outlineWidth: 2,
        disableDepthTestDistance: Number.POSITIVE_INFINITY,
      });
      this.#points.set(part as GizmoPart, point);
    }
    options.parent.add(this.#shapes);
    const { scene } = options.viewer;
    const handler = new ScreenSpaceEventHandler(scene.canvas);
    const press = ({ position }: ScreenSpaceEventHandler.PositionedEvent) => this.#press(scenePointAt(scene, position));
    const move = ({ endPosition }: ScreenSpaceEventHandler.MotionEvent) => this.#move(scenePointAt(scene, endPosition));
    handler.setInputAction(press, ScreenSpaceEventType.LEFT_DOWN);
    handler.setInputAction(move, ScreenSpaceEventType.MOUSE_MOVE);
    handler.setInputAction(() => this.#endDrag(), ScreenSpaceEventType.LEFT_UP);
    // A second finger ends the first one's press without a release.
    handler.setInputAction(() => this.#endDrag(), ScreenSpaceEventType.PINCH_START);
    this.#handler = handler;
    this.refresh();
  }

  /** Lays the parts out on the active camera. */
  refresh(): void {
    const record = this.#options.getActiveRecord();
    if (this.#drag && this.#drag.record !== record) {
      debug('drag ended: active camera changed mid-drag');
      this.#endDrag();
    }
    this.#lines.removeAll();
    this.#shapes.show = Boolean(record?.frustum);
    if (!record?.frustum) return;
    const { mount, capCenter, tl, tr, br, bl } = record.frustum.positions;
    const { east, north, up, forward } = poseAxes(record.camera, mount);
    const radius = clamp(record.camera.rangeM * GIZMO_RING_RANGE_RATIO, GIZMO_RING_MIN_M, GIZMO_RING_MAX_M);
    this.#addLine('ring-heading', buildGizmoRing(mount, radius, north, east));
    this.#addLine('ring-pitch', buildGizmoRing(mount, radius, forward, up));
    for (const [part, axis] of [
      ['move-east', east],
      ['move-north', north],
      ['move-up', up],
    ] as const) {
      const tip = addScaled(mount, axis, radius * GIZMO_ARROW_RATIO);
      this.#addLine(part, [mount, tip], 'arrow');
      this.#points.get(part)!.position = tip;
    }
    this.#points.get('handle-range')!.position = capCenter;
    this.#points.get('handle-fov-l')!.position = Cartesian3.midpoint(tl, bl, new Cartesian3());
    this.#points.get('handle-fov-r')!.position = Cartesian3.midpoint(tr, br, new Cartesian3());
  }

  destroy(): void {
    this.#endDrag();
    this.#hover(null);
    this.#handler.destroy();
    this.#options.parent.remove(this.#shapes);
  }

  #addLine(part: GizmoPart, positions: Cartesian3[], pattern?: 'arrow'): void {
    const color = Color.fromCssColorString(LOOKS[part].css);
    const style = pattern ? { color, width: 12, pattern } : { color: color.withAlpha(0.9), width: 3 };
    this.#lines.add(
      createLines({ [GIZMO_ID_PREFIX + part]: positions }, { ...style, hiddenColor: color.withAlpha(0.45) }),
    );
  }

  #press(position: Cartesian2): void {
    const { viewer, isPointerFree, getActiveRecord } = this.#options;
    const record = getActiveRecord();
    const part = isPointerFree() && this.#pickPart(position);
    const ray = viewer.camera.getPickRay(position);
    debug('press', part);
    if (!part || !record?.frustum || !ray) return;
    const { positions, geometry } = record.frustum;
    const patchFor = startGizmoDrag(part, record.camera, positions, geometry.rangeM, ray);
    if (!patchFor) return;
    viewer.camera.cancelFlight(); // its end would switch the camera's inputs on in mid-drag
    this.#setDrag({ record, patchFor });
  }

  #move(position: Cartesian2): void {
    const now = performance.now();
    if (now - this.#lastMoveAt < (this.#drag ? GIZMO_DRAG_INTERVAL_MS : GIZMO_HOVER_INTERVAL_MS)) return;
    this.#lastMoveAt = now;
    if (!this.#drag) {
      this.#hover(this.#pickPart(position));
      return;
    }
    const ray = this.#options.viewer.camera.getPickRay(position);
    const patch = ray && this.#drag.patchFor(ray);
    debug('drag', patch);
    if (patch) this.#options.applyPatch(patch, this.#drag.record);
  }

  #endDrag(): void {
    const record = this.#drag?.record;
    if (!record) return;
    this.#setDrag(null);
    this.#options.endPatch(record);
  }

  #setDrag(drag: { record: CctvRecord; patchFor: GizmoDrag } | null): void {
    this.#drag = drag;
    this.#options.viewer.scene.screenSpaceCameraController.enableInputs = !drag;
    this.#hover(this.#hovered);
  }

  #hover(hovered: GizmoPart | null): void {
    this.#hovered = hovered;
    for (const [part, point] of this.#points)
      point.pixelSize = LOOKS[part].pointPx! + (part === hovered ? HOVER_GROWTH_PX : 0);
    this.#options.viewer.scene.canvas.style.cursor = this.#drag ? 'grabbing' : hovered ? 'grab' : '';
  }

  #pickPart(position: Cartesian2): GizmoPart | null {
    const { scene } = this.#options.viewer;
    // Points come first: from behind the camera, the pitch ring lies right over the range handle.
    for (const [part, point] of this.#shapes.show ? this.#points : []) {
      const place = scene.cartesianToCanvasCoordinates(point.position);
      if (place && Cartesian2.distance(place, position) <= (PICK_WINDOW_PX + point.pixelSize) / 2) return part;
    }
    const partOf = (picked: unknown) => {
      const id = resolvePickId(picked);
      return id?.startsWith(GIZMO_ID_PREFIX) ? (id.slice(GIZMO_ID_PREFIX.length) as GizmoPart) : null;
    };
    try {
      const top: unknown = scene.pick(position, PICK_WINDOW_PX, PICK_WINDOW_PX);
      if (!top) return null;
      return (
        partOf(top) ?? scene.drillPick(position, 6, PICK_WINDOW_PX, PICK_WINDOW_PX).map(partOf).find(Boolean) ?? null
      );
    } catch (error) {
      debug('pick threw:', error);
      return null;
    }
  }
}

function buildGizmoRing(centre: Cartesian3, radius: number, axisA: Cartesian3, axisB: Cartesian3): Cartesian3[] {
  return Array.from({ length: GIZMO_RING_SEGMENTS + 1 }, (_, index) => {
    const angle = (index / GIZMO_RING_SEGMENTS) * 2 * Math.PI;
    return addScaled(addScaled(centre, axisA, Math.cos(angle) * radius), axisB, Math.sin(angle) * radius);
  });
}

function debug(...details: unknown[]): void {
  if (globalThis.__zlmGizmoDebug) console.debug('[CCTV:gizmo]', ...details);
}
