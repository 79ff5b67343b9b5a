/** The picture of an evidence card. It is painted at twice the size at which the overlay shows it. */

import type { FloodObservation } from '../../../../contract/floodEvent.ts';
import { OVERLAY_CARD_STYLE as STYLE } from '../../../overlay/labels/cardStyles.ts';
import { clamp01 } from '../easing.ts';
import { isPortraitMedia } from '../media/embedSource.ts';

const EVIDENCE_CARD_LAYOUTS = Object.freeze({
  landscape: { canvasWidth: 472, canvasHeight: 352, mediaHeight: 284, titleChars: 28 },
  portrait: { canvasWidth: 336, canvasHeight: 520, mediaHeight: 450, titleChars: 20 },
  link: { canvasWidth: 440, canvasHeight: 184, mediaHeight: 116, titleChars: 28 },
});

export type EvidenceCardLayout = typeof EVIDENCE_CARD_LAYOUTS.link;
export type EvidencePicture = ImageBitmap | HTMLVideoElement;

export function chooseEvidenceCardLayout({ media }: FloodObservation): EvidenceCardLayout {
  if (!media.videoPath && !media.posterPath && !media.posterUrl) return EVIDENCE_CARD_LAYOUTS.link;
  return isPortraitMedia(media, 1.12) ? EVIDENCE_CARD_LAYOUTS.portrait : EVIDENCE_CARD_LAYOUTS.landscape;
}

export function createEvidenceFrame(observation: FloodObservation): HTMLCanvasElement | null {
  const { canvasWidth: width, canvasHeight: height } = chooseEvidenceCardLayout(observation);
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  return paintEvidenceFrame(canvas, observation) ? canvas : null;
}

/** `mediaProgress` adds the bar of a clip that plays. */
export function paintEvidenceFrame(
  canvas: HTMLCanvasElement,
  observation: FloodObservation,
  picture: EvidencePicture | null = null,
  mediaProgress?: number,
): boolean {
  const pen = canvas.getContext('2d');
  if (!pen) return false;
  const { shortTitle, title, media } = observation;
  const layout = chooseEvidenceCardLayout(observation);
  const { canvasWidth: width, canvasHeight: height, mediaHeight } = layout;
  const band = (color: string, top: number, bandHeight: number, bandWidth = width) => {
    pen.fillStyle = color;
    pen.fillRect(0, top, bandWidth, bandHeight);
  };
  const write = (text: string, color: string, font: string, x: number, y: number) => {
    pen.fillStyle = color;
    pen.font = `${font} "JetBrains Mono", monospace`;
    pen.fillText(text, x, y, width - 2 * x);
  };

  pen.clearRect(0, 0, width, height);
  band(STYLE.background, 0, height);
  const fit = media.fit ?? (layout === EVIDENCE_CARD_LAYOUTS.portrait ? 'contain' : 'cover');
  if (!picture || !drawPicture(pen, picture, layout, fit)) {
    drawStripes(pen, layout);
    band(STYLE.selectedBackground, 10, 30, 126);
    write('NO PREVIEW', STYLE.accent, '500 14px', 20, 30);
  } else if (mediaProgress !== undefined) {
    band(STYLE.selectedBackground, mediaHeight - 4, 4);
    band(STYLE.accent, mediaHeight - 4, 4, width * clamp01(mediaProgress));
  }
  pen.clearRect(0, mediaHeight, width, height);
  band(STYLE.selectedBackground, mediaHeight, height);
  band(STYLE.accent, 0, 4);
  write(shorten(shortTitle || title, layout.titleChars).toUpperCase(), STYLE.title, '600 24px', 16, mediaHeight + 27);
  const source = media.sourceUrl ? `${shorten(media.publisher || 'Source link', 24)} / open` : 'No post linked';
  write(source.toUpperCase(), STYLE.detail, '500 21px', 16, mediaHeight + 53);
  return true;
}

/** The caller owns the bitmap, and closes it. */
export async function loadEvidencePoster(address: string, { signal }: { signal: AbortSignal }): Promise<ImageBitmap> {
  const response = await fetch(address, { cache: 'force-cache', credentials: 'omit', mode: 'cors', signal });
  if (!response.ok) throw new Error(`Evidence poster unavailable (${response.status})`);
  return createImageBitmap(await response.blob());
}

function drawPicture(
  pen: CanvasRenderingContext2D,
  picture: EvidencePicture,
  layout: EvidenceCardLayout,
  fit: string,
): boolean {
  const { canvasWidth, mediaHeight } = layout;
  const width = ('videoWidth' in picture && picture.videoWidth) || picture.width || canvasWidth;
  const height = ('videoHeight' in picture && picture.videoHeight) || picture.height || mediaHeight;
  const scale = (fit === 'contain' ? Math.min : Math.max)(canvasWidth / width, mediaHeight / height);
  try {
    pen.drawImage(
      picture,
      (canvasWidth - width * scale) / 2,
      (mediaHeight - height * scale) / 2,
      width * scale,
      height * scale,
    );
    return true;
  } catch {
    return false;
  }
}

function drawStripes(pen: CanvasRenderingContext2D, { canvasWidth, mediaHeight }: EvidenceCardLayout): void {
  pen.strokeStyle = STYLE.leader;
  pen.lineWidth = 2;
  pen.beginPath();
  for (let x = -240; x < canvasWidth + 120; x += 48) {
    pen.moveTo(x, mediaHeight);
    pen.lineTo(x + 240, 0);
  }
  pen.stroke();
}

function shorten(text: string, maxChars: number): string {
  const trimmed = text.trim();
  return trimmed.length <= maxChars ? trimmed : `${trimmed.slice(0, maxChars - 3).trimEnd()}...`;
}
