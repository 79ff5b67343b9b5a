import type { DetectionStyle } from '../labels/detectionStyles.ts';
import type { OverlayFrameContext } from '../world/paintLanes.ts';

const SCANLINE_FRAME_MS = 1000 / 60;
const SCANLINE_PHASE_MODULUS = 4;
const SPARSE_GUIDE_RADIUS_RATIO = 0.5;

export function paintScanlines({ ctx, width, height, timestamp }: OverlayFrameContext, style: DetectionStyle): void {
  if (!(style.scanline > 0)) return;
  const phase = (Math.floor(timestamp / SCANLINE_FRAME_MS) * 2) % SCANLINE_PHASE_MODULUS;
  ctx.globalAlpha = style.scanline;
  ctx.fillStyle = style.labelBg;
  for (let y = phase; y < height; y += SCANLINE_PHASE_MODULUS) ctx.fillRect(0, y, width, 1);
}

export function paintSparseGuide({ ctx, width, height }: OverlayFrameContext, style: DetectionStyle): void {
  ctx.globalAlpha = 0.35;
  ctx.strokeStyle = style.glow;
  ctx.lineWidth = 1;
  ctx.beginPath();
  ctx.arc(width / 2, height / 2, SPARSE_GUIDE_RADIUS_RATIO * Math.min(width, height), 0, 2 * Math.PI);
  ctx.stroke();
}

export function paintDetectDebugLine({ ctx }: OverlayFrameContext, style: DetectionStyle, text: string): void {
  ctx.globalAlpha = 1;
  ctx.fillStyle = style.labelBg;
  ctx.fillRect(12, 12, Math.max(180, ctx.measureText(text).width + 12), 16);
  ctx.fillStyle = style.label;
  ctx.fillText(text, 18, 23);
}
