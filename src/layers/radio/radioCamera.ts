import { Cartesian3, Cartographic, EasingFunction } from '@cesium/engine';
import { degrees, destinationOf, type LatLon } from '../../../contract/geo.ts';
import type { Navigation } from '../../app/navigation.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { latLonOf } from '../../engine/inDegrees.ts';
import { pickViewMiddle } from '../../engine/viewMiddle.ts';
import { clamp } from '../../lib/clamp.ts';
import { besideMiddle, followPoint } from '../../overlay/camera/freeView.ts';
import { isFollowingContact } from '../../overlay/camera/takeCamera.ts';
import {
  type EarthDisc,
  GLOBE_ENTER_CLEARANCE_PX,
  isFullGlobeInsideKeyhole,
  projectEarthDiscToViewport,
} from '../../overlay/keyhole.ts';
import type { RadioView } from './radioSession.ts';

export const RADIO_GLOBAL_VIEW_HEIGHT_M = 2_000_000;
const MAX_OFFSET_M = 2_000_000;
const MIN_TILT_RAD = 0.08;
const MAX_RECENTER_HEIGHT_M = 13_000_000;
const RECENTER_S = 0.65;

interface Pose {
  readonly height: number;
  readonly heading: number;
  readonly pitch: number;
  readonly roll: number;
}

/**
 * Where a camera of this height and attitude must stand to have the station in the middle of its view, or so far to the
 * right and above it, as shares of the distance straight ahead.
 */
export function radioStationCameraPlan(
  { lat, lon }: LatLon,
  { height, heading, pitch }: Pose,
  [right, up]: readonly [toRight: number, upwards: number] = [0, 0],
): LatLon {
  const [sin, cos] = [Math.sin(pitch), Math.cos(pitch)];
  const ahead = cos - up * sin;
  const tilt = clamp(Math.atan2(-sin - up * cos, Math.hypot(ahead, right)), MIN_TILT_RAD, Math.PI / 2);
  const way = degrees(heading + Math.atan2(right, ahead));
  return destinationOf(lat, lon, way + 180, Math.min(MAX_OFFSET_M, height / Math.tan(tilt)));
}

/** The same, for a station that no panel is to cover. */
function standBefore(viewer: GlobeViewer, station: LatLon, pose: Pose): LatLon {
  return radioStationCameraPlan(station, pose, besideMiddle(viewer, followPoint(viewer.canvas)));
}

/** Turns the globe to stations, keeping the user's height and attitude. Each new station replaces the one before. */
export function createRadioCamera(getViewer: () => GlobeViewer | null, navigation: Navigation): RadioView {
  /** The flight under way. While it only swings the globe into the middle, `next` waits for it. */
  let flight: { readonly pose: Pose; next?: () => void } | null = null;

  /** A followed contact owns the view. */
  function freeViewer(): GlobeViewer | null {
    const viewer = getViewer();
    return viewer && !isFollowingContact(viewer) ? viewer : null;
  }

  function fly({ camera }: GlobeViewer, { lat, lon }: LatLon, own: NonNullable<typeof flight>, duration: number): void {
    const { height, ...orientation } = own.pose;
    const end = (hasArrived: boolean) => () => {
      if (flight !== own) return;
      flight = null;
      if (hasArrived) own.next?.();
    };
    flight = own;
    const easingFunction = own.next && EasingFunction.CUBIC_IN_OUT;
    camera.flyTo({
      destination: Cartesian3.fromDegrees(lon, lat, height),
      orientation,
      duration,
      easingFunction,
      complete: end(true),
      cancel: end(false),
    });
  }

  function turnTo(station: LatLon, durationS: number): void {
    const viewer = freeViewer();
    if (!viewer) return;
    const focus = (pose: Pose) => () =>
      freeViewer() && fly(viewer, standBefore(viewer, station, pose), { pose }, durationS);
    if (flight?.next) {
      flight.next = focus(flight.pose);
      return;
    }
    // In mid-flight the camera is higher than the user chose, so the pose of the first flight holds.
    if (flight) return void focus(flight.pose)();
    navigation.order('station', () => {
      const { heading, pitch, roll, positionCartographic: place } = viewer.camera;
      const height = recenterHeight(viewer);
      if (height === null) return void focus({ height: place.height, heading, pitch, roll })();
      const pose = { height, heading: 0, pitch: -Math.PI / 2, roll: 0 };
      fly(viewer, latLonOf(place), { pose, next: focus(pose) }, RECENTER_S);
    });
  }

  return {
    turnTo,
    stopTurning() {
      if (flight) freeViewer()?.camera.cancelFlight();
      flight = null;
    },
    flyTo(station) {
      const viewer = freeViewer();
      if (!viewer) return;
      const pose = { height: 85_000, heading: 0, pitch: -Math.PI / 2, roll: 0 };
      const { lat, lon } = standBefore(viewer, station, pose);
      const destination = Cartesian3.fromDegrees(lon, lat, pose.height);
      navigation.order('station', () => viewer.camera.flyTo({ destination, duration: 1.1 }));
    },
    anchor() {
      const viewer = getViewer();
      if (!viewer) return null;
      const { camera } = viewer;
      const middle = pickViewMiddle(viewer);
      const place = middle ? Cartographic.fromCartesian(middle) : camera.positionCartographic;
      return {
        ...latLonOf(place),
        globalView: Math.round(camera.positionCartographic.height) >= RADIO_GLOBAL_VIEW_HEIGHT_M,
      };
    },
  };
}

/** From how high to look straight down first, when the globe stands off-centre or the view goes past its edge; else null. */
function recenterHeight(viewer: GlobeViewer): number | null {
  const { camera, canvas } = viewer;
  const { height } = camera.positionCartographic;
  const disc = projectEarthDiscToViewport(viewer, canvas.clientWidth, canvas.clientHeight);
  if (!disc)
    return Cartesian3.dot(camera.directionWC, camera.positionWC) > 0 ? Math.min(height, MAX_RECENTER_HEIGHT_M) : null;
  if (isFullGlobeInsideKeyhole(disc)) return null;
  const centred: EarthDisc = { ...disc, earthCenterX: disc.keyholeCenterX, earthCenterY: disc.keyholeCenterY };
  if (isFullGlobeInsideKeyhole(centred)) return Math.min(height, MAX_RECENTER_HEIGHT_M);
  const offPx = Math.hypot(disc.earthCenterX - disc.keyholeCenterX, disc.earthCenterY - disc.keyholeCenterY);
  return disc.earthRadius - offPx < GLOBE_ENTER_CLEARANCE_PX ? height : null;
}
