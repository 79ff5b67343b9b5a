import type { Cartesian3, JulianDate } from '@cesium/engine';
import type { DistanceScale, WorldOverlayEntry } from '../worldOverlayEntry.ts';
import type { ContextEntity } from './entityContext.ts';

/**
 * What a layer writes on the entity that it tracks, so that the camera and the readout card know it. All of it may be
 * left out.
 */
export interface TrackedEntity extends ContextEntity {
  readonly id?: string;
  /** Where the globe engine has it. */
  readonly position?: { getValue(time: JulianDate, result?: Cartesian3): Cartesian3 | undefined };
  /** Names the subject, such as "flights:" and the address. */
  zlmTrackedId?: string;
  /** The contact's present place, earth-fixed: moved on since its last report, and above the ground. */
  zlmDisplayPosition?(): Cartesian3 | null | undefined;
  /** Where it is drawn, when that differs, as with a 3D model. */
  zlmVisualPosition?(): Cartesian3 | null | undefined;
  zlmLabelModel?: TrackedLabelModel | null;
  /** Who asked for the tracking. */
  zlmSelectionOrigin?: string;
}

/** What the readout card says, and how. */
export interface TrackedLabelModel
  extends Pick<
    WorldOverlayEntry,
    | 'details'
    | 'accent'
    | 'cardStyle'
    | 'selected'
    | 'leaderStyle'
    | 'leaderAnimationMs'
    | 'leaderAnimationStartedAt'
    | 'leaderDrawRatio'
    | 'anchorRadiusPx'
  > {
  readonly title: string;
  /** Null keeps the radius the same at every distance. */
  readonly anchorRadiusScale?: DistanceScale | null;
}

/** Null also when the layer's function fails, or knows no real place. */
export function cachedTrackedDisplayPosition(entity: TrackedEntity | null | undefined): Cartesian3 | null {
  return placeFrom(entity, entity?.zlmDisplayPosition);
}

export function cachedTrackedVisualPosition(entity: TrackedEntity | null | undefined): Cartesian3 | null {
  return placeFrom(entity, entity?.zlmVisualPosition) ?? cachedTrackedDisplayPosition(entity);
}

function placeFrom(
  entity: TrackedEntity | null | undefined,
  find: (() => Cartesian3 | null | undefined) | undefined,
): Cartesian3 | null {
  if (typeof find !== 'function') return null;
  try {
    const place = find.call(entity);
    return place && Number.isFinite(place.x + place.y + place.z) ? place : null;
  } catch {
    return null;
  }
}
