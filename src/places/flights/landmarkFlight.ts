import {
  BoundingSphere,
  Cartesian3,
  Cartographic,
  HeadingPitchRange,
  Matrix4,
  type PerspectiveFrustum,
} from '@cesium/engine';
import type { BuildingBounds } from '../../../contract/cityPresets.ts';
import { radians } from '../../../contract/geo.ts';
import type { GroundFloor } from '../../app/ground/groundFloor.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { armClearanceLift, cancelClearanceLift } from '../../overlay/camera/clearanceLift.ts';
import { beginFlight, DEFAULT_DURATION_S, type FlightOptions } from './flight.ts';

/** The share of the picture that a framed building takes. */
const BUILDING_SHARE = 0.57;
/** A smaller error of the aim is not worth a jump of the picture. */
const MAX_AIM_ERROR_M = 100;

export type FlightGround = Pick<
  GroundFloor,
  'cachedGroundFloor' | 'warmGroundFloor' | 'resolveGroundFloorCellsBounded'
>;

/** Metres and degrees. */
export interface LandmarkFlightOptions extends FlightOptions {
  range?: number;
  pitch?: number;
  heading?: number;
  /** How far above the ground the camera aims. */
  buildingHeight?: number;
  /** Taken where the ground's height is not known. */
  groundElevation?: number;
  /** Frames this building, whatever `range` and `buildingHeight` say. */
  buildingBounds?: BuildingBounds | null;
  ground?: FlightGround | null;
}

export interface LandmarkFlight {
  readonly targetPosition: Cartesian3;
  readonly boundingRadius: number;
  readonly range: number;
  readonly buildingBounds: BuildingBounds | null;
}

/** Answers at once; the flight runs on. */
export function flyToLandmark(
  viewer: GlobeViewer,
  lat: number,
  lon: number,
  options: LandmarkFlightOptions = {},
): LandmarkFlight {
  const {
    pitch = -30,
    heading = 0,
    buildingHeight = 30,
    groundElevation = 0,
    duration = DEFAULT_DURATION_S,
    ground,
  } = options;
  const { camera, scene } = viewer;
  cancelClearanceLift(viewer);
  ground?.warmGroundFloor([{ lat, lon }]);

  const bounds = validBuildingBounds(options.buildingBounds);
  const radius = bounds ? (1.18 * Math.hypot(bounds.height, bounds.width, bounds.depth)) / 2 : 0;
  const range = bounds ? Math.max(fitRangeForRadius(viewer, radius), 1.35 * radius) : (options.range ?? 500);
  const offset = () => new HeadingPitchRange(radians(heading), radians(pitch), range);
  const aim = () => {
    // The measured floor goes first: seen from afar, the drawn terrain is off by kilometres in the mountains.
    const drawnM = scene.globe.getHeight(Cartographic.fromDegrees(lon, lat)) ?? 0;
    const groundM = ground?.cachedGroundFloor(lat, lon) ?? (drawnM > 0 ? drawnM : groundElevation);
    return Cartesian3.fromDegrees(lon, lat, groundM + (bounds ? bounds.height / 2 : buildingHeight));
  };
  const targetPosition = aim();

  function arrive(): void {
    const known = aim(); // the ground's height may have come during the flight
    if (Cartesian3.distance(known, targetPosition) > MAX_AIM_ERROR_M) Cartesian3.clone(known, targetPosition);
    camera.lookAt(targetPosition, offset());
    camera.lookAtTransform(Matrix4.IDENTITY);
    armClearanceLift(viewer, { lat, lon });
  }

  camera.flyToBoundingSphere(new BoundingSphere(targetPosition, radius), {
    offset: offset(),
    duration,
    ...beginFlight(viewer, options, arrive),
  });
  return { targetPosition, boundingRadius: radius, range, buildingBounds: bounds };
}

function validBuildingBounds(bounds: BuildingBounds | null | undefined): BuildingBounds | null {
  if (!bounds) return null;
  const { height, width, depth } = bounds;
  return [height, width, depth].every((size) => size > 0 && Number.isFinite(size)) ? { height, width, depth } : null;
}

function fitRangeForRadius({ camera }: GlobeViewer, radiusM: number): number {
  const { fov = radians(60), aspectRatio = 1 } = camera.frustum as PerspectiveFrustum;
  const other = 2 * Math.atan(Math.tan(fov / 2) * Math.max(0.5, aspectRatio));
  return (1.05 * radiusM) / Math.sin((Math.min(fov, other) * BUILDING_SHARE) / 2);
}
