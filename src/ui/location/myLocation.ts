import { BoundingSphere, Cartesian3, Cartographic, Color, EasingFunction, HeadingPitchRange } from '@cesium/engine';
import { type LatLon, radians } from '../../../contract/geo.ts';
import { governorRequestRender } from '../../app/renderGovernor.ts';
import type { NavigationCoordinator } from '../../data/links/navigationCoordinator.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { latLonOf, positionsOf } from '../../engine/inDegrees.ts';
import { clamp } from '../../lib/clamp.ts';
import { upToHorizon } from '../../overlay/annotations/annotationShapes.ts';
import { armClearanceLift } from '../../overlay/camera/clearanceLift.ts';
import { beginFlight } from '../../places/flights/flight.ts';
import type { FlightGround } from '../../places/flights/landmarkFlight.ts';
import { synthesizedCircle } from '../../places/resolver/footprints.ts';
import { browserPosition, type DevicePosition, hostPosition, namePosition } from './devicePosition.ts';
import type { LocationLines } from './locationStatus.ts';

const MY_LOCATION_MARKER_ID = 'my-location-marker';

const FAILURES = new Map<unknown, string>([
  [1, 'Location permission denied — enable GPS in settings'],
  [2, 'GPS position unavailable — check device GPS'],
  [3, 'GPS request timed out'],
]);

export interface MyLocationOptions {
  navigation: NavigationCoordinator;
  ground: FlightGround;
  report(text: string): void;
  showPlace(lines: LocationLines, searchText: string, place: LatLon): void;
}

/** Flies to the device, marks the spot and names the place. Every failure ends in a report. */
export async function goToMyLocation(
  viewer: GlobeViewer,
  { navigation, ground, report, showPlace }: MyLocationOptions,
): Promise<void> {
  // The device may take many seconds to answer. Whoever navigates meanwhile keeps the camera.
  const ticket = navigation.reserve('location');
  if (!ticket) return;
  let position: DevicePosition;
  try {
    position = hostPosition() ?? (await browserPosition(() => report('Acquiring GPS location...')));
  } catch (error) {
    console.warn('[GPS] Location acquisition failed:', error);
    return report(FAILURES.get((error as GeolocationPositionError).code) ?? 'Could not acquire device location');
  }
  const { latitude: lat, longitude: lon, accuracy } = position;
  await ground.resolveGroundFloorCellsBounded([{ lat, lon }]);
  if (!ticket.claim()) return;
  flyToPosition(viewer, position, ground);

  const coordinates = `${lat.toFixed(4)}°, ${lon.toFixed(4)}°`;
  const margin = accuracy > 0 ? `±${Math.round(accuracy)}m` : '';
  const suffix = margin && ` (${margin})`;
  report(`GPS LOCKED: ${coordinates}${suffix}`);

  const { place, detail, label } = await namePosition(position);
  if (!ticket.isCurrent()) return;
  showPlace(
    { city: `📍 ${place || label || coordinates}`, poi: detail || (margin ? `GPS ${margin}` : 'Current Location') },
    label,
    { lat, lon },
  );
  if (label) report(`📍 ${label} [${coordinates}]${suffix}`);
}

function flyToPosition(viewer: GlobeViewer, position: DevicePosition, ground: FlightGround): void {
  const { latitude: lat, longitude: lon, accuracy, altitude } = position;
  const { camera } = viewer;
  // Most browsers give no altitude.
  const groundHeight = () => ground.cachedGroundFloor(lat, lon) ?? Math.max(0, altitude);
  const heightM = groundHeight();
  const arrive = () => {
    if (groundHeight() === heightM) armClearanceLift(viewer, { lat, lon });
    else flyToPosition(viewer, position, ground); // the ground's height came during the flight
  };
  camera.flyToBoundingSphere(new BoundingSphere(Cartesian3.fromDegrees(lon, lat, heightM), 0), {
    offset: new HeadingPitchRange(camera.heading || 0, radians(-70), clamp(accuracy * 3 + 450, 380, 1200)),
    duration: 2,
    easingFunction: EasingFunction.CUBIC_IN_OUT,
    ...beginFlight(viewer, {}, arrive),
  });
  placeMarker(viewer, Cartesian3.fromDegrees(lon, lat, heightM + 2), accuracy > 0 ? Math.max(30, accuracy) : 45);
}

function placeMarker({ camera, entities }: GlobeViewer, position: Cartesian3, radiusM: number): void {
  const color = Color.fromCssColorString('#00d4ff');
  entities.removeById(MY_LOCATION_MARKER_ID);
  entities.add({
    id: MY_LOCATION_MARKER_ID,
    name: 'My Location',
    position,
    point: {
      pixelSize: 16,
      color,
      outlineColor: Color.WHITE,
      outlineWidth: 3,
      disableDepthTestDistance: upToHorizon(camera),
    },
    // The engine draws no outline around a shape that lies on the ground, so the rim is a line of its own.
    ellipse: { semiMajorAxis: radiusM, semiMinorAxis: radiusM, material: color.withAlpha(0.28) },
    polyline: {
      positions: rimAround(position, radiusM),
      clampToGround: true,
      width: 2,
      material: color.withAlpha(0.9),
    },
  });
  governorRequestRender('my location: marker');
}

function rimAround(centre: Cartesian3, radiusM: number): Cartesian3[] {
  const { lat, lon } = latLonOf(Cartographic.fromCartesian(centre));
  return positionsOf(synthesizedCircle(lat, lon, radiusM).ring);
}
