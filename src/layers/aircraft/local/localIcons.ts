import {
  BillboardGraphics,
  CallbackPositionProperty,
  CallbackProperty,
  Cartesian3,
  Color,
  ConstantProperty,
  DistanceDisplayCondition,
  NearFarScalar,
  PointGraphics,
  type Property,
} from '@cesium/engine';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { holdRotationWithinDeadband, screenRotationForCourse } from '../../../overlay/sprites/screenRotation.ts';
import { cameraHorizonOccluder } from '../../../overlay/sprites/spritePass.ts';
import { aircraftIconScale } from '../aircraftClasses.ts';
import { aircraftIconUrl } from '../aircraftIcons.ts';
import { LOCAL_ADSB_COLOR, type LocalAircraft } from './localAircraft.ts';

const ICON_PX = 20;
const GROUND_SCALE = 0.8;
const RING_COLOR = '#ffb3ef';

const OVER_ALL_GROUND = {
  scaleByDistance: new NearFarScalar(1_000, 3, 8_000_000, 0.5),
  distanceDisplayCondition: new DistanceDisplayCondition(0, 2_000_000),
  disableDepthTestDistance: Number.POSITIVE_INFINITY,
};

/** Gives the entity its icon, and a ring while the aircraft is heard on 978 MHz alone. Writes only what changed. */
export function dressLocalAircraft(aircraft: LocalAircraft, { scene }: GlobeViewer): void {
  const { entity, position, klass, record } = aircraft;
  const isAboveHorizon = () => cameraHorizonOccluder(scene.camera).isPointVisible(position);

  if (!entity.billboard) {
    let rotation = 0;
    const turn = () => {
      const next = screenRotationForCourse(scene, position, aircraft.courseDeg ?? 0, rotation);
      rotation = holdRotationWithinDeadband(rotation, next) ?? rotation;
      return rotation;
    };
    entity.position = new CallbackPositionProperty((_, result) => Cartesian3.clone(position, result), false);
    entity.billboard = new BillboardGraphics({
      ...OVER_ALL_GROUND,
      width: ICON_PX,
      height: ICON_PX,
      color: Color.fromCssColorString(LOCAL_ADSB_COLOR),
      rotation: new CallbackProperty(turn, false),
      show: new CallbackProperty(() => !aircraft.modelOwnsVisual && isAboveHorizon(), false),
    });
  }
  const { billboard } = entity;
  billboard.image = keptIfSame(billboard.image, aircraftIconUrl(klass));
  billboard.scale = keptIfSame(billboard.scale, aircraftIconScale(klass) * (record.onGround ? GROUND_SCALE : 1));

  if (record.bands.includes('1090') || !record.bands.includes('978')) entity.point = undefined;
  else {
    entity.point ??= new PointGraphics({
      ...OVER_ALL_GROUND,
      pixelSize: 24,
      color: Color.TRANSPARENT,
      outlineColor: Color.fromCssColorString(RING_COLOR),
      outlineWidth: 1.5,
      show: new CallbackProperty(isAboveHorizon, false),
    });
  }
}

function keptIfSame(property: Property | undefined, value: string | number): Property {
  return property?.getValue() === value ? property : new ConstantProperty(value);
}
