import { FNV_OFFSET_BASIS, fnvStep } from '../../../../lib/fnv1a.ts';
import type { CctvCamera } from '../model/pose.ts';

export const PROJECTION_CANVAS_WIDTH = 1920;
export const PROJECTION_CANVAS_HEIGHT = 1080;
const FONT = '"JetBrains Mono", monospace';
/** From where the flight to a camera ends, a tenth of these is left on the screen. */
const NAME_PX = 130;
const STATE_PX = 100;
const NAME_LINE_CHARS = 22;
const MAX_NAME_LINES = 4;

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
  ctx.fillStyle = 'rgba(170, 242, 255, 0.95)';
  ctx.font = `600 ${NAME_PX}px ${FONT}`;
  for (const [index, line] of linesOf(camera.name).entries()) ctx.fillText(line, 70, 190 + index * 1.2 * NAME_PX);
  ctx.fillStyle = 'rgba(127, 216, 231, 0.9)';
  ctx.font = `500 ${STATE_PX}px ${FONT}`;
  ctx.fillText((status || 'NO FEED').toUpperCase().slice(0, 30), 70, height - 90);
}

/** Breaks between words where that is possible. */
function linesOf(name: string): string[] {
  const lines = [''];
  for (const word of name.split(/\s+/)) {
    const longer = `${lines.at(-1)} ${word}`.trim();
    if (longer.length <= NAME_LINE_CHARS) lines[lines.length - 1] = longer;
    else lines.push(word);
  }
  return lines.filter(Boolean).slice(0, MAX_NAME_LINES);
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
