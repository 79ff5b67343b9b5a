import {
  type Billboard,
  BillboardCollection,
  CallbackPositionProperty,
  Cartesian3,
  Color,
  type Entity,
  ReferenceFrame,
  TrackingReferenceFrame,
} from '@cesium/engine';
import type { LayerServices } from '../../../data/layerServices.ts';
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
const SPRITE_KEY = 'followed';
/** The engine draws a collection later the farther it reaches from the Earth's centre. No aircraft comes so far. */
const DRAWN_LAST = new Cartesian3(9_000_000, 0, 0);

export type FollowedEntity = Entity & TrackedEntity;

export interface TrackedIconOptions extends Pick<LayerServices, 'sprites'> {
  state: FleetState;
  look: FleetLook;
  icons: Pick<FleetIcons, 'iconKind'>;
  trackedMotion: TrackedMotion;
}

/** The entity that the camera follows, with the aircraft's icon: larger than the others and above them. */
export function createTrackedIcon({ state, look, icons, trackedMotion, sprites }: TrackedIconOptions) {
  const hidden = Color.fromAlpha(look.trackedColor, 0);
  let collection: BillboardCollection | null = null;
  let icon: Billboard | null = null;

  function add(viewer: GlobeViewer, aircraft: Aircraft): FollowedEntity {
    const { billboard, id } = aircraft;
    const picture = { image: pictureOf(aircraft), scale: scaleOf(aircraft), scaleByDistance: ICON_SCALE_BY_DISTANCE };
    const entity = viewer.entities.add({
      id: `${state.rules.layerId}:${id}`,
      position: new CallbackPositionProperty(
        (_, result) => Cartesian3.clone(trackedMotion.trackedDisplayPosition() ?? billboard.position, result),
        false,
        ReferenceFrame.FIXED,
      ),
      trackingReferenceFrame: TrackingReferenceFrame.ENU,
      viewFrom: cameraOffset(aircraft),
      // Never seen: the engine follows only what has a picture, but would draw this one below all other sprites.
      billboard: { ...picture, color: hidden },
    }) as FollowedEntity;
    entity.zlmTrackedId = `${state.rules.layerId}:${id}`;
    entity.zlmDisplayPosition = trackedMotion.trackedDisplayCached;
    entity.zlmVisualPosition = trackedMotion.trackedVisualCached;

    collection = new BillboardCollection({ scene: viewer.scene });
    collection.add({ position: DRAWN_LAST, show: false });
    icon = collection.add({
      ...picture,
      id: entity,
      position: billboard.position,
      rotation: billboard.rotation,
      color: look.trackedColor,
      disableDepthTestDistance: Number.POSITIVE_INFINITY,
    });
    viewer.scene.primitives.add(collection);
    sprites.registerSpriteCollection(SPRITE_KEY, collection);
    sprites.restoreSpriteOrder(viewer);
    return entity;
  }

  function remove(viewer: GlobeViewer, entity: FollowedEntity): void {
    viewer.entities.remove(entity);
    sprites.unregisterSpriteCollection(SPRITE_KEY, collection);
    viewer.scene.primitives.remove(collection);
    collection = icon = null;
  }

  /** In every frame. */
  function update(viewer: GlobeViewer, aircraft: Aircraft): void {
    if (!icon) return;
    const { model, billboard } = aircraft;
    // The cockpit hides the entity, to see past its own aircraft.
    icon.show = (icon.id as FollowedEntity).show && !model.isRendering;
    icon.position = trackedMotion.trackedDisplayCached() ?? billboard.position;
    const courseDeg = model.isRendering ? (aircraft.displayCourseDeg ?? 0) : trackedMotion.trackedDisplayCourse();
    const next = screenRotationForCourse(viewer.scene, icon.position, courseDeg, icon.rotation);
    icon.rotation = billboard.rotation = holdRotationWithinDeadband(icon.rotation, next) ?? 0;
  }

  /** After a change of class. */
  function refresh(entity: FollowedEntity, aircraft: Aircraft): void {
    const picture = { image: pictureOf(aircraft), scale: scaleOf(aircraft) };
    for (const shown of [entity.billboard, icon]) if (shown) Object.assign(shown, picture);
  }

  function pictureOf(aircraft: Aircraft): string {
    return aircraftIconUrl(icons.iconKind(aircraft), AIRCRAFT_ICON_LARGE_PX);
  }

  function scaleOf({ record }: Aircraft): number {
    // Given a size instead, the engine would draw the picture itself no larger than that.
    return (TRACKED_ICON_PX / AIRCRAFT_ICON_LARGE_PX) * look.iconScale * aircraftIconScale(record.klass);
  }

  return Object.freeze({ add, remove, update, refresh });
}

/** Metres east, north and up of the aircraft: south of it and above, whatever its course. */
function cameraOffset({ record: { altitudeM } }: Aircraft): Cartesian3 {
  const distanceM = clamp((altitudeM || UNKNOWN_ALTITUDE_M) * 1.1 + 2_500, 3_000, 30_000);
  return new Cartesian3(0, -0.8 * distanceM, 0.55 * distanceM);
}
