import type { Cartesian3 } from '@cesium/engine';

/** One thing that a layer offers for a bracket and, if it wins a place, a callout. */
export interface DetectableObject {
  position?: Cartesian3 | null | undefined;
  /** Stays the same for a subject within its layer. Without it, `id` stands in. */
  sourceId?: string | number | undefined;
  /** The callout's first text. */
  id?: string | undefined;
  type?: 'AIR' | 'SAT' | 'SEA' | 'CAM' | 'VEH' | 'FIRE' | undefined;
  /** Names the colour. */
  tier?: string | undefined;
  /** The selected or followed subject: a larger bracket, and no callout. */
  skipLabel?: boolean | undefined;
  /** The callout's second, smaller text. */
  metric?: string | undefined;
  bracketHalfWidth?: number | undefined;
  bracketHalfHeight?: number | undefined;
}

export interface DetectableLayer {
  readonly id: string;
  getDetectableObjects?(request: {
    mode: 'SPARSE' | 'BALANCED' | 'DENSE';
    maxCount: number;
    seed: number;
  }): readonly DetectableObject[];
}
