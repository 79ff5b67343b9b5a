import {
  CallbackProperty,
  ClassificationType,
  Color,
  ColorMaterialProperty,
  HeightReference,
  type JulianDate,
} from '@cesium/engine';
import { clamp } from '../../lib/clamp.ts';

export const ANNOTATION_COLORS = Object.freeze({
  primary: '#8be9ff',
  amber: '#ffb547',
  cyan: '#39d0ff',
  green: '#5dff9f',
  red: '#ff6b6b',
});

/** Annotations lie on whatever ground is shown, terrain or 3D tiles. */
export const ANNOTATION_CLASSIFICATION = ClassificationType.BOTH;
export const ANNOTATION_HEIGHT_REFERENCE = HeightReference.CLAMP_TO_GROUND;

/** What a colour is made of; the alpha may change from frame to frame. */
export interface AnnotationTint {
  /** A key of `ANNOTATION_COLORS`; anything else is "primary". */
  readonly color?: string | null;
  /** 0 to 1. */
  readonly alpha?: number | null;
}

export function annotationColor(name: string | null | undefined): string {
  return Object.hasOwn(ANNOTATION_COLORS, name ?? '')
    ? ANNOTATION_COLORS[name as keyof typeof ANNOTATION_COLORS]
    : ANNOTATION_COLORS.primary;
}

/** The annotation's colour at a share of its alpha, read afresh every frame. */
export function tint(
  spec: AnnotationTint,
  share = 0.9,
  { pulsing = false, base = Color.fromCssColorString(annotationColor(spec.color)) } = {},
): CallbackProperty {
  return new CallbackProperty((_time: JulianDate | undefined, result?: Color) => {
    const color = Color.clone(base, result);
    color.alpha = clamp((spec.alpha ?? 1) * share * (pulsing ? pulse(performance.now()) : 1), 0, 1);
    return color;
  }, false);
}

export function fill(spec: AnnotationTint, share: number): ColorMaterialProperty {
  return new ColorMaterialProperty(tint(spec, share, { pulsing: true }));
}

function pulse(nowMs: number): number {
  return 0.8 + 0.2 * Math.sin(0.005 * nowMs);
}
