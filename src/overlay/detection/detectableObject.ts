import type { Cartesian3 } from '@cesium/engine';

export interface DetectableLayer {
  readonly id: string;
  getDetectableObjects?(request?: DetectionRequest): readonly DetectableObject[];
}

export interface DetectionRequest {
  readonly mode?: string;
  readonly maxCount?: number;
  /** Another seed gives another sample. */
  readonly seed?: number;
}

/** One thing that a layer offers for a bracket and, if it wins a place, a callout. */
export interface DetectableObject {
  /** Where there are many, this one is moved in place: a large layer is asked only when callouts are chosen. */
  readonly position: Cartesian3;
  /**
   * The same for as long as the layer has the thing; `id` stands in. While the layer shows a card of this id, the thing
   * gets no callout.
   */
  readonly sourceId?: string | number;
  /** The callout's first text. */
  readonly id: string;
  readonly type: 'AIR' | 'SAT' | 'SEA' | 'CAM' | 'VEH' | 'FIRE';
  /** Its colour, such as "military" or "transit_bus". */
  readonly tier?: string;
  /** The thing is selected or followed, and has a card already. */
  readonly skipLabel?: boolean;
  /** The callout's second text. */
  readonly metric?: string;
  readonly klass?: string;
  readonly bracketHalfWidth?: number;
  readonly bracketHalfHeight?: number;
}
