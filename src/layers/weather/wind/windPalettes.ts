import { clamp } from '../../../lib/clamp.ts';
import { sampleWindScalar, type WindFieldKind, type WindSnapshot } from './windField.ts';

const RAMP_LENGTH = 128;

export const WIND_FIELD_PALETTES = Object.freeze({
  speed: palette('Wind speed', 'm/s', 0, 30, '#133a67 #2876a3 #66c9d1 #c8dfac #f1cf79 #ee9761'),
  temperature: palette(
    '2 m air temperature',
    '°C',
    -40,
    50,
    '#31235b #403b92 #315fc1 #268fce #31bdd0 #8ad4aa #f0d255 #ee8a34 #d74638 #9f274d',
  ),
  pressure: palette('Mean sea-level pressure', 'hPa', 960, 1050, '#705ca0 #6985b4 #a5c3cd #d8c99a #dbad61'),
});

const SPEED_COLORS = WIND_FIELD_PALETTES.speed.ramp.map((channels) => `rgb(${channels})`);

export function windSpeedColor(speedMps: number): string {
  return SPEED_COLORS[rampIndex(shareOf('speed', Number.isFinite(speedMps) ? speedMps : 0))]!;
}

export const FIELD_IMAGE_SIZE = { width: 360, height: 181 } as const;

const ALPHAS: Readonly<Record<WindFieldKind, (value: number, share: number) => number>> = {
  speed: (_, share) => 0.22 + 0.43 * Math.sqrt(share),
  // Highs and lows stand out, and ordinary pressure stays faint.
  pressure: (hPa) => 0.24 + 0.3 * Math.min(1, Math.abs(hPa - 1013) / 40),
  temperature: () => 0.95,
};

/** RGBA pixels of the whole world; null when the snapshot has no field of that kind. */
export function buildWindFieldImage(
  snapshot: WindSnapshot,
  kind: WindFieldKind,
): Uint8ClampedArray<ArrayBuffer> | null {
  const { width, height } = FIELD_IMAGE_SIZE;
  const pixels = new Uint8ClampedArray(4 * width * height);
  for (let index = 0; index < width * height; index++) {
    const lon = (((index % width) + 0.5) / width) * 360 - 180;
    const value = sampleWindScalar(snapshot, lon, 90 - ((Math.floor(index / width) + 0.5) / height) * 180, kind);
    if (value === null) return null;
    const share = shareOf(kind, value);
    pixels.set(WIND_FIELD_PALETTES[kind].ramp[rampIndex(share)]!, 4 * index);
    pixels[4 * index + 3] = Math.round(255 * ALPHAS[kind](value, share));
  }
  return pixels;
}

function shareOf(kind: WindFieldKind, value: number): number {
  const { min, max } = WIND_FIELD_PALETTES[kind];
  return clamp((value - min) / (max - min), 0, 1);
}

function rampIndex(share: number): number {
  return Math.round((RAMP_LENGTH - 1) * share);
}

function palette(label: string, units: string, min: number, max: number, colors: string) {
  const stops = colors.split(' ');
  const channel = (stop: number, at: number) => Number.parseInt(stops[stop]!.slice(at, at + 2), 16);
  const ramp = Array.from({ length: RAMP_LENGTH }, (_, index) => {
    const place = (index / (RAMP_LENGTH - 1)) * (stops.length - 1);
    const stop = Math.min(stops.length - 2, Math.floor(place));
    return [1, 3, 5].map((at) =>
      Math.round(channel(stop, at) + (channel(stop + 1, at) - channel(stop, at)) * (place - stop)),
    );
  });
  return Object.freeze({ label, units, min, max, stops, ramp });
}
