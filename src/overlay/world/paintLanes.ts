import type { Cartesian3, Matrix4 } from '@cesium/engine';
import type { KeyholeGeometry } from '../keyhole.ts';
import type { LabelPlacement } from '../labels/labelState.ts';
import type { StyleLens } from '../styleLens.ts';
import { type PaintLane, WORLD_OVERLAY_PAINT_LANES } from '../worldOverlayEntry.ts';
import type { Horizon } from './horizon.ts';
import type { OccluderRect } from './occluders.ts';

/** One record for the life of the overlay; sizes in CSS pixels. */
export interface OverlayFrameContext {
  /** The overlay's common canvas. */
  canvas: HTMLCanvasElement;
  /** The canvas to paint on now, and its context. */
  surface: HTMLCanvasElement;
  ctx: CanvasRenderingContext2D;
  width: number;
  height: number;
  dpr: number;
  /** Monotonic milliseconds. */
  timestamp: number;
  /** From the world to clip space. */
  viewProjectionMatrix: Matrix4;
  /** From there to where a visual style shows it. */
  lens: StyleLens;
  cameraPosition: Cartesian3;
  occluder: Horizon;
  keyhole: KeyholeGeometry;
  /** The page's panels, and how many there are. */
  uiRects: readonly OccluderRect[];
  uiRectCount: number;
  /** The labels and cards of this frame; only the first `cardCount` belong to it. */
  cards: readonly { readonly layerId: string; readonly sourceId: string; readonly placement: LabelPlacement | null }[];
  cardCount: number;
  /** Grows whenever the canvases or the panels change their size or place. */
  layoutRevision: number;
}

export type LanePainter = (frame: OverlayFrameContext) => void;

export interface PaintLaneOptions {
  /** Names the painter; registering a name again replaces its painter. */
  id?: string;
  active?: boolean;
  /** A canvas of its own below all labels, which keeps its picture while its painters are skipped. */
  target?: 'detection' | 'shared';
  /** False skips the painter for this frame. */
  shouldPaint?: (frame: OverlayFrameContext) => boolean;
}

export interface PaintLaneHandle {
  readonly surface: HTMLCanvasElement | null;
  setActive(active: boolean): void;
  requestPaint(): void;
  unregister(): void;
}

export interface CustomLane {
  readonly id: string;
  /** The place in the paint order. */
  readonly lane: number;
  readonly target: 'detection' | 'shared';
  readonly painter: LanePainter;
  readonly shouldPaint?: ((frame: OverlayFrameContext) => boolean) | undefined;
  active: boolean;
  isFailing: boolean;
}

export function createCustomLane(lane: PaintLane, painter: LanePainter, options: PaintLaneOptions = {}): CustomLane {
  const index = WORLD_OVERLAY_PAINT_LANES.indexOf(lane);
  if (index < 0) throw new TypeError(`Unsupported WorldOverlay paint lane: ${lane}`);
  if (typeof painter !== 'function') throw new TypeError('WorldOverlay custom paint lane requires a painter callback');
  return {
    id: options.id ?? lane,
    lane: index,
    painter,
    active: options.active === true,
    isFailing: false,
    target: options.target === 'detection' ? 'detection' : 'shared',
    shouldPaint: options.shouldPaint,
  };
}

export interface LanePaintersOptions {
  lanes: ReadonlyMap<string, CustomLane>;
  frame: OverlayFrameContext;
  /** Of the common canvas. */
  ctx: CanvasRenderingContext2D;
  detectionSurface: HTMLCanvasElement;
}

/** Runs the painters that layers bring along, each on its canvas. */
export class LanePainters {
  readonly #lanes: ReadonlyMap<string, CustomLane>;
  readonly #frame: OverlayFrameContext;
  readonly #ctx: CanvasRenderingContext2D;
  readonly #detectionCtx: CanvasRenderingContext2D;
  #detectionDirty = false;
  /** The frame in which the detection surface was wiped for new painting. */
  #detectionPaintedAt = Number.NaN;

  constructor({ lanes, frame, ctx, detectionSurface }: LanePaintersOptions) {
    this.#lanes = lanes;
    this.#frame = frame;
    this.#ctx = ctx;
    this.#detectionCtx = detectionSurface.getContext('2d')!;
  }

  get areActive(): boolean {
    for (const { active } of this.#lanes.values()) if (active) return true;
    return false;
  }

  surfaceOf({ target }: CustomLane): HTMLCanvasElement {
    return target === 'detection' ? this.#detectionCtx.canvas : this.#ctx.canvas;
  }

  /** Wipes the detection surface once nobody paints on it any more. */
  dropUnused(): void {
    if (!this.#detectionDirty) return;
    for (const { active, target } of this.#lanes.values()) if (active && target === 'detection') return;
    this.#wipeDetection();
  }

  run(lane: number): void {
    for (const custom of this.#lanes.values()) if (custom.active && custom.lane === lane) this.#paint(custom);
  }

  #paint(custom: CustomLane): void {
    const frame = this.#frame;
    const onDetection = custom.target === 'detection';
    frame.surface = this.surfaceOf(custom);
    frame.ctx = onDetection ? this.#detectionCtx : this.#ctx;
    if (custom.shouldPaint?.(frame) === false) return;
    if (onDetection && this.#detectionPaintedAt !== frame.timestamp) this.#wipeDetection();
    frame.ctx.save();
    try {
      custom.painter(frame);
      custom.isFailing = false;
    } catch (error) {
      // Told once, not in every frame.
      if (!custom.isFailing) console.error(`[WorldOverlay] The painter "${custom.id}" failed:`, error);
      custom.isFailing = true;
    } finally {
      frame.ctx.restore();
      if (onDetection) {
        this.#detectionDirty = true;
        this.#detectionPaintedAt = frame.timestamp;
      }
    }
  }

  #wipeDetection(): void {
    wipe(this.#detectionCtx, this.#frame.dpr);
    this.#detectionDirty = false;
  }
}

/** Leaves a canvas empty, and ready for painting in CSS pixels. */
export function wipe(ctx: CanvasRenderingContext2D, dpr: number): void {
  ctx.setTransform(1, 0, 0, 1, 0, 0);
  ctx.clearRect(0, 0, ctx.canvas.width, ctx.canvas.height);
  // Where a frame does nothing but clear the whole canvas, Chromium may go on showing the old picture.
  ctx.clearRect(0, 0, 1, 1);
  ctx.setTransform(dpr, 0, 0, dpr, 0, 0);
}
