import { FNV_OFFSET_BASIS, fnvStep } from '../../../../lib/fnv1a.ts';
import type { CctvCamera } from '../model/pose.ts';

export const PROJECTION_CANVAS_WIDTH = 1920;
export const PROJECTION_CANVAS_HEIGHT = 1080;
const FONT = '"JetBrains Mono", monospace';
/** From where the flight to a camera ends, a fifth of these is left on the screen, or less. */
const NAME_PX = 110;
const STATE_PX = 84;
const LINE_PX = 130;
const MARGIN_PX = 70;
/** Of each letter, as a share of its size. */
const LETTER_WIDTH = 0.6;

export function createCanvas(width: number, height: number): HTMLCanvasElement {
  return Object.assign(document.createElement('canvas'), { width, height });
}

/** What stands on the plane while there is no picture. */
export function paintProjectionPlaceholder(ctx: CanvasRenderingContext2D, camera: CctvCamera, status: string): void {
  const [width, height] = [PROJECTION_CANVAS_WIDTH, PROJECTION_CANVAS_HEIGHT];
  const gradient = ctx.createLinearGradient(0, 0, width, height);
  gradient.addColorStop(0, '#05111a');
  gradient.addColorStop(1, '#01070c');
  ctx.fillStyle = gradient;
  ctx.fillRect(0, 0, width, height);
  ctx.strokeStyle = 'rgba(0, 220, 255, 0.24)';
  ctx.lineWidth = 2;
  for (const inset of [18, 36]) ctx.strokeRect(inset, inset, width - 2 * inset, height - 2 * inset);
  const name = linesOf(camera.name, NAME_PX);
  ctx.fillStyle = 'rgba(170, 242, 255, 0.95)';
  ctx.font = `600 ${NAME_PX}px ${FONT}`;
  for (const [index, line] of name.entries()) ctx.fillText(line, MARGIN_PX, 200 + index * LINE_PX);
  const state = linesOf((status || 'NO FEED').toUpperCase(), STATE_PX);
  ctx.fillStyle = 'rgba(127, 216, 231, 0.9)';
  ctx.font = `500 ${STATE_PX}px ${FONT}`;
  const lastLine = height - MARGIN_PX;
  for (const [index, line] of state.reverse().entries()) ctx.fillText(line, MARGIN_PX, lastLine - index * LINE_PX);
}

/** Up to three lines, broken between words. */
function linesOf(text: string, sizePx: number): string[] {
  const mostChars = Math.floor((PROJECTION_CANVAS_WIDTH - 2 * MARGIN_PX) / (LETTER_WIDTH * sizePx));
  const lines = [''];
  for (const word of text.split(/\s+/)) {
    const longer = `${lines.at(-1)} ${word}`.trim();
    if (longer.length <= mostChars) lines[lines.length - 1] = longer;
    else lines.push(word);
  }
  return lines.filter(Boolean).slice(0, 3);
}

/** Null when it failed. A bitmap, since its memory can be given back at once; the browser holds on to image elements. */
export async function loadStill(url: string, signal: AbortSignal): Promise<ImageBitmap | null> {
  try {
    const response = await fetch(url, { signal });
    return response.ok ? await createImageBitmap(await response.blob()) : null;
  } catch {
    return null;
  }
}

/** The same for two stills that look the same. */
export function projectionFrameSignature(still: ImageBitmap): number {
  const ctx = createCanvas(64, 36).getContext('2d', { willReadFrequently: true })!;
  ctx.drawImage(still, 0, 0, 64, 36);
  const { data } = ctx.getImageData(0, 0, 64, 36);
  return data.reduce((hash, byte, index) => (index % 4 === 3 ? hash : fnvStep(hash, byte)), FNV_OFFSET_BASIS);
}
