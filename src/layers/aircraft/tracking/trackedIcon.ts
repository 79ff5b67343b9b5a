import {
  CallbackPositionProperty,
  CallbackProperty,
  Cartesian3,
  Color,
  type Entity,
  ReferenceFrame,
  TrackingReferenceFrame,
} from '@cesium/engine';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { clamp } from '../../../lib/clamp.ts';
import type { TrackedEntity } from '../../../overlay/selection/trackedEntity.ts';
import { holdRotationWithinDeadband, screenRotationForCourse } from '../../../overlay/sprites/screenRotation.ts';
import { aircraftIconScale } from '../aircraftClasses.ts';
import { AIRCRAFT_ICON_LARGE_PX, aircraftIconUrl } from '../aircraftIcons.ts';
import { type FleetIcons, ICON_SCALE_BY_DISTANCE } from '../drawing/fleetIcons.ts';
import type { FleetLook } from '../drawing/fleetLook.ts';
import type { Aircraft } from '../fleet/aircraft.ts';
import type { FleetState } from '../fleet/fleetState.ts';
import type { TrackedMotion } from '../motion/trackedMotion.ts';

export const TRACKED_ICON_PX = 28;
const UNKNOWN_ALTITUDE_M = 1_500;

export type FollowedEntity = Entity & TrackedEntity;

export interface TrackedIconOptions {
  state: FleetState;
  look: FleetLook;
  icons: Pick<FleetIcons, 'iconKind'>;
  trackedMotion: TrackedMotion;
}

/** The entity that the camera follows. It shows the aircraft's icon, larger than the others, until a model does. */
export function createTrackedIcon({ state, look, icons, trackedMotion }: TrackedIconOptions) {
  const hidden = Color.fromAlpha(look.trackedColor, 0);

  function add(viewer: GlobeViewer, aircraft: Aircraft): FollowedEntity {
    const { billboard, id } = aircraft;
    let rotation = billboard.rotation;
    const entity = viewer.entities.add({
      id: `${state.rules.layerId}:${id}`,
      position: new CallbackPositionProperty(
        (_, result) => Cartesian3.clone(trackedMotion.trackedDisplayPosition() ?? billboard.position, result),
        false,
        ReferenceFrame.FIXED,
      ),
      trackingReferenceFrame: TrackingReferenceFrame.ENU,
      viewFrom: cameraOffset(aircraft),
      billboard: {
        image: pictureOf(aircraft),
        scale: scaleOf(aircraft),
        scaleByDistance: ICON_SCALE_BY_DISTANCE,
        disableDepthTestDistance: Number.POSITIVE_INFINITY,
        color: new CallbackProperty(() => (aircraft.model.isRendering ? hidden : look.trackedColor), false),
        rotation: new CallbackProperty(() => {
          const position = trackedMotion.trackedDisplayCached() ?? billboard.position;
          const courseDeg = aircraft.model.isRendering
            ? (aircraft.displayCourseDeg ?? 0)
            : trackedMotion.trackedDisplayCourse();
          const next = screenRotationForCourse(viewer.scene, position, courseDeg, rotation);
          rotation = holdRotationWithinDeadband(rotation, next) ?? 0;
          billboard.rotation = rotation;
          return rotation;
        }, false),
      },
    }) as FollowedEntity;
    entity.zlmTrackedId = `${state.rules.layerId}:${id}`;
    entity.zlmDisplayPosition = trackedMotion.trackedDisplayCached;
    entity.zlmVisualPosition = trackedMotion.trackedVisualCached;
    return entity;
  }

  /** After a change of class. */
  function refresh(entity: FollowedEntity, aircraft: Aircraft): void {
    Object.assign(entity.billboard!, { image: pictureOf(aircraft), scale: scaleOf(aircraft) });
  }

  function pictureOf(aircraft: Aircraft): string {
    return aircraftIconUrl(icons.iconKind(aircraft), AIRCRAFT_ICON_LARGE_PX);
  }

  function scaleOf({ record }: Aircraft): number {
    // Given a size instead, the engine would draw the picture itself no larger than that.
    return (TRACKED_ICON_PX / AIRCRAFT_ICON_LARGE_PX) * look.iconScale * aircraftIconScale(record.klass);
  }

  return Object.freeze({ add, refresh });
}

/** Metres east, north and up of the aircraft: south of it and above, whatever its course. */
function cameraOffset({ record: { altitudeM } }: Aircraft): Cartesian3 {
  const distanceM = clamp((altitudeM || UNKNOWN_ALTITUDE_M) * 1.1 + 2_500, 3_000, 30_000);
  return new Cartesian3(0, -0.8 * distanceM, 0.55 * distanceM);
}
