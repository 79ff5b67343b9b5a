import type { Cartesian3, Matrix4 } from '@cesium/engine';
import type { KeyholeGeometry } from '../keyhole.ts';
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
  cameraPosition: Cartesian3;
  occluder: Horizon;
  keyhole: KeyholeGeometry;
  /** The page's panels, and how many there are. */
  uiRects: readonly OccluderRect[];
  uiRectCount: number;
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
    target: options.target === 'detection' ? 'detection' : 'shared',
    shouldPaint: options.shouldPaint,
  };
}
