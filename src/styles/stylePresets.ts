import { DEFAULT_BLOOM_INTENSITY } from './bloomScale.ts';

/** Style id to the values of its parameters. */
export type StyleParamsByStyle = Readonly<Record<string, Readonly<Record<string, number>>>>;

/** In the order of the buttons and of the keys 1 to 7. */
export const STYLE_LABELS: Readonly<Record<string, string>> = {
  normal: 'NORMAL',
  retro: 'CRT',
  surveillance: 'NVG',
  thermal: 'FLIR',
  anime: 'ANIME',
  noir: 'NOIR',
  snow: 'SNOW',
};

export function styleLabel(style: string): string {
  return Object.hasOwn(STYLE_LABELS, style) ? STYLE_LABELS[style]! : style.toUpperCase();
}

export const PRESET_DETECTION = Object.freeze({ mode: 'dense', densityPct: 75 });

export const DISPLAY_DEFAULTS = Object.freeze({
  bloom: { enabled: false, intensity: DEFAULT_BLOOM_INTENSITY },
  sharpen: { enabled: true, intensity: 49 },
  hudVariant: 'tactical',
  detectionMode: 'DENSE',
  detectionDensity: 75,
  detectionAllocation: 'ELASTIC',
  detectionFadePct: 7,
  detectionOutsideOpacityPct: 1,
  celestialRing: false,
});

function preset(styleParams: StyleParamsByStyle) {
  const { bloom, sharpen, hudVariant } = DISPLAY_DEFAULTS;
  return Object.freeze({ bloom, sharpen, styleParams, hudVariant, hudVisible: true, detection: PRESET_DETECTION });
}

/** What choosing a style sets besides the style. Only the three sensors have a preset. */
const STYLE_PRESETS: Readonly<Record<string, ReturnType<typeof preset>>> = {
  retro: preset({ retro: { pixelation: 1, distortion: 0, instability: 0.42 } }),
  surveillance: preset({ surveillance: { gain: 0.18, bloom: 0.22, scanlineStr: 0.96, pixelation: 1 } }),
  thermal: preset({ thermal: { sensitivity: 0.85, bloom: 0.2, mode: 0.33, pixelation: 1 } }),
};

export function presetOf(style: string) {
  return Object.hasOwn(STYLE_PRESETS, style) ? STYLE_PRESETS[style] : undefined;
}
