import { Color } from '@cesium/engine';
import { clamp } from '../../lib/clamp.ts';
import type { SonarField } from './sonarField.ts';

/** Something whose colour the sonar changes on the page's thread. Points, billboards and labels are tinted on the GPU. */
export interface Tintable {
  color?: Color | undefined;
}

interface TintRecord {
  readonly base: Color;
  hadColor: boolean;
  readonly applied: Color;
  factor: number;
  floor: number;
}

/** A smaller change of brightness is not worth a new colour. */
const FACTOR_TOLERANCE = 0.002;

const SONAR_TINT_RECORDS = new WeakMap<Tintable, TintRecord>();

/**
 * Tints an object and remembers its own colour. When its layer has set another colour since, that one counts from now
 * on. With `scaleRgb` the object darkens, as 3D models do; without, it fades.
 */
export function applySonarTint(object: Tintable, factor: number, field: SonarField, { scaleRgb = false } = {}): void {
  const brightness = clamp(factor, 0, 1);
  let record = SONAR_TINT_RECORDS.get(object);
  if (!record) {
    record = { base: new Color(), hadColor: false, applied: new Color(Number.NaN), factor: 0, floor: 0 };
    SONAR_TINT_RECORDS.set(object, record);
  }
  const { base, applied } = record;
  if (!applied.equals(object.color)) {
    Color.clone(object.color ?? Color.WHITE, base);
    record.hadColor = object.color !== undefined;
  } else if (Math.abs(brightness - record.factor) <= FACTOR_TOLERANCE && record.floor === field.floor) {
    return;
  }
  field.tint(base, brightness, applied);
  if (scaleRgb) Color.multiplyByScalar(applied, brightness, applied);
  applied.alpha = scaleRgb ? base.alpha : base.alpha * brightness;
  record.factor = brightness;
  record.floor = field.floor;
  object.color = applied; // the engine's setters copy
}

/** Gives an object its own colour back, unless its layer has set a new one already. */
export function removeSonarTint(object: Tintable): void {
  const record = SONAR_TINT_RECORDS.get(object);
  if (record?.applied.equals(object.color)) object.color = record.hadColor ? record.base : undefined;
  SONAR_TINT_RECORDS.delete(object);
}

/** The opacity that the object's layer gave it, whatever the sonar made of it. */
export function readSonarBaseAlpha(object: Tintable): number {
  const record = SONAR_TINT_RECORDS.get(object);
  return record?.applied.equals(object.color) ? record.base.alpha : (object.color?.alpha ?? 1);
}
