import { clamp } from '../../../lib/clamp.ts';
import type { FireDetection } from './fireDetections.ts';

export const FIRMS_COLOR_STOPS = { red: [255, 0, 0], orange: [255, 165, 0], yellow: [255, 255, 0] } as const;
export const FIRMS_ACCENTS = { red: '224, 82, 82', orange: '240, 178, 62', yellow: '244, 227, 108' } as const;
export type ColorStop = keyof typeof FIRMS_COLOR_STOPS;

/** For a strength from 0 to 1. */
export function heatColor(strength: number): ColorStop {
  return strength > 0.72 ? 'red' : strength > 0.42 ? 'orange' : 'yellow';
}

export function detectionColorStop({ frp, confidence }: FireDetection): ColorStop {
  return heatColor(0.85 * Math.sqrt(Math.max(0, frp) / 150) + 0.15 * confidence);
}

export function frpPixelSize(frp: number): number {
  return clamp(Math.round(8 + 2 * Math.sqrt(Math.max(0, frp))), 8, 28);
}

const glowSprites = new Map<string, string>();

/** As a data URL, by which the engine knows the same image again. Sizes go in steps of two, so there are 33 at most. */
export function glowSprite(stop: ColorStop, pixelSize: number): string {
  const radius = 2 * Math.round(pixelSize / 2);
  const key = `${stop}:${radius}`;
  const image = glowSprites.get(key) ?? drawGlow(FIRMS_COLOR_STOPS[stop].join(), radius);
  glowSprites.set(key, image);
  return image;
}

function drawGlow(rgb: string, radius: number): string {
  const canvas = Object.assign(document.createElement('canvas'), { width: 2 * radius, height: 2 * radius });
  const context = canvas.getContext('2d')!;
  const glow = context.createRadialGradient(radius, radius, 0, radius, radius, radius);
  glow.addColorStop(0, 'rgba(255,255,235,0.95)');
  glow.addColorStop(0.25, `rgba(${rgb},0.9)`);
  glow.addColorStop(0.55, `rgba(${rgb},0.35)`);
  glow.addColorStop(1, `rgba(${rgb},0)`);
  context.fillStyle = glow;
  context.fillRect(0, 0, canvas.width, canvas.height);
  return canvas.toDataURL();
}
