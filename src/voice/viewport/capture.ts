/** Pictures of the globe for the model. Only the globe's canvas is in them: no labels, no panels. */
import type { Scene } from '@cesium/engine';
import { clamp } from '../../lib/clamp.ts';

const VIEWPORT_PIXEL_BUDGET = 1200 * 900;
const VIEWPORT_IMAGE_MAX_BYTES = 200 * 1024;
const POINTER_CROP_SIZE_PX = 512;
const RENDER_WAIT_MS = 400;

interface Point {
  readonly x: number;
  readonly y: number;
}

export interface CapturedImage {
  readonly dataUrl: string;
  /** Where a crop lies, in fractions of the view. */
  readonly rect: (Point & { readonly w: number; readonly h: number }) | null;
}

/** Null whenever there is no good picture to be had. */
export async function captureViewport(scene: Scene): Promise<CapturedImage | null> {
  const { canvas } = scene;
  if (!canvas.width || !canvas.height || !(await waitForRenderedFrame(scene))) return null;
  const { width, height } = fitToPixelBudget(canvas.width, canvas.height, VIEWPORT_PIXEL_BUDGET);
  const context = blankCanvas(width, height);
  context.drawImage(canvas, 0, 0, width, height);
  if (isBlankFrame(context.canvas)) {
    console.warn('[ZLM Voice] Skipped black viewport capture');
    return null;
  }
  const dataUrl = context.canvas.toDataURL('image/jpeg', 0.74);
  const bytes = dataUrlByteLength(dataUrl);
  if (bytes <= VIEWPORT_IMAGE_MAX_BYTES) return { dataUrl, rect: null };
  console.warn('[ZLM Voice] Skipped oversized viewport capture', { bytes, limit: VIEWPORT_IMAGE_MAX_BYTES });
  return null;
}

/** A square around a point given in CSS pixels, with a ring on the point. */
export async function capturePointerCrop(scene: Scene, screenPx: Point): Promise<CapturedImage | null> {
  const { canvas } = scene;
  if (!canvas.width || !canvas.height) return null;
  if (!(await waitForRenderedFrame(scene)) && !(await waitForRenderedFrame(scene))) return null;
  const { sx, sy, side, output, pointX, pointY } = pointerCropWindow(screenPx, canvas);
  const context = blankCanvas(output, output);
  context.drawImage(canvas, sx, sy, side, side, 0, 0, output, output);
  if (isBlankFrame(context.canvas)) return null;
  context.lineWidth = 2;
  context.strokeStyle = 'rgba(0, 230, 255, 0.95)';
  context.arc(pointX, pointY, 16, 0, 2 * Math.PI);
  context.stroke();
  const dataUrl = context.canvas.toDataURL('image/jpeg', 0.75);
  if (dataUrlByteLength(dataUrl) > VIEWPORT_IMAGE_MAX_BYTES) return null;
  return {
    dataUrl,
    rect: { x: sx / canvas.width, y: sy / canvas.height, w: side / canvas.width, h: side / canvas.height },
  };
}

/** 512 CSS pixels square, or what fits; near an edge the square slides inwards. */
export function pointerCropWindow(
  { x, y }: Point,
  { width, height, clientWidth }: Pick<HTMLCanvasElement, 'width' | 'height' | 'clientWidth'>,
) {
  const scale = width / (clientWidth || width);
  const side = Math.min(Math.round(POINTER_CROP_SIZE_PX * scale), width, height);
  const sx = clamp(Math.round(x * scale - side / 2), 0, width - side);
  const sy = clamp(Math.round(y * scale - side / 2), 0, height - side);
  const output = POINTER_CROP_SIZE_PX;
  return {
    sx,
    sy,
    side,
    output,
    pointX: ((x * scale - sx) * output) / side,
    pointY: ((y * scale - sy) * output) / side,
  };
}

export function fitToPixelBudget(width: number, height: number, budget: number) {
  const scale = Math.min(1, Math.sqrt(budget / (width * height)));
  return { width: Math.max(1, Math.floor(width * scale)), height: Math.max(1, Math.floor(height * scale)) };
}

function dataUrlByteLength(dataUrl: string): number {
  const payload = dataUrl.slice(dataUrl.indexOf(',') + 1);
  return Math.floor((payload.length * 3) / 4) - (payload.endsWith('==') ? 2 : payload.endsWith('=') ? 1 : 0);
}

function waitForRenderedFrame(scene: Scene): Promise<boolean> {
  if (document.hidden) return Promise.resolve(false);
  return new Promise((resolve) => {
    const timer = setTimeout(finish, RENDER_WAIT_MS, false);
    const unsubscribe = scene.postRender.addEventListener(() => finish(true));
    function finish(wasDrawn: boolean): void {
      clearTimeout(timer);
      unsubscribe();
      resolve(wasDrawn && !document.hidden);
    }
    scene.requestRender();
  });
}

function isBlankFrame(image: HTMLCanvasElement): boolean {
  const sample = blankCanvas(48, 32);
  sample.drawImage(image, 0, 0, 48, 32);
  const { data } = sample.getImageData(0, 0, 48, 32);
  let [opaque, luminance] = [0, 0];
  for (let i = 0; i < data.length; i += 4) {
    if (data[i + 3]! < 8) continue;
    opaque++;
    luminance += 0.2126 * data[i]! + 0.7152 * data[i + 1]! + 0.0722 * data[i + 2]!;
  }
  return opaque === 0 || luminance / opaque < 2;
}

function blankCanvas(width: number, height: number): CanvasRenderingContext2D {
  return Object.assign(document.createElement('canvas'), { width, height }).getContext('2d')!;
}
