import { CITY_POIS } from '../../../../contract/cityPresets.ts';
import type { LatLon } from '../../../../contract/geo.ts';
import { isRecord } from '../../../../contract/values.ts';
import { navigation } from '../../../app/navigation.ts';
import type { FlightOptions } from '../../../places/flights/flight.ts';
import { flyToLandmark } from '../../../places/flights/landmarkFlight.ts';
import { findPoiByName, flyToPOI, flyToPresetLocation } from '../../../places/flights/presetFlights.ts';
import { resolveCityId } from '../aliases.ts';
import { clampedOf, pointOf, textOf } from '../args.ts';
import { findEntity } from '../entityLookup.ts';
import type { ToolArgs, VoiceToolResult } from '../toolCall.ts';
import { refusal, type ToolContext } from '../toolContext.ts';

const FLIGHT_S = 2.2;
const CLOSE_RANGE_M = 250;
const MIN_RANGE_M = 100;
const MAX_RANGE_M = 20_000_000;

interface Trip {
  /** Only when the call names one. */
  readonly range: number | undefined;
  readonly viewMode: string | null;
  readonly flight: FlightOptions;
}

interface FlightStart extends VoiceToolResult {
  /** Not for the agent. */
  readonly place?: LatLon;
}

export async function flyToLocation(args: ToolArgs, context: ToolContext): Promise<VoiceToolResult> {
  const { entity, ...rest } = args;
  if (isRecord(entity)) {
    const live = findEntity(context.dataManager, entity);
    if (!live) return refusal(`${entity.label || entity.id} is no longer loaded`);
    return flyToLocation({ ...rest, latitude: live.lat, longitude: live.lon }, context);
  }

  let settle: (hasArrived: boolean) => void = () => {};
  const arrival = new Promise<boolean>((resolve) => {
    settle = resolve;
  });
  const range = clampedOf(args.rangeM, MIN_RANGE_M, MAX_RANGE_M);
  const { place, ...result } = await startFlight(args, context, {
    range,
    viewMode: textOf(args.viewMode) || null,
    flight: { duration: FLIGHT_S, onComplete: () => settle(true), onCancel: () => settle(false) },
  });
  // From a wished range, the camera may look at the place from far beside it.
  if (result.ok) context.controls.namePlace(textOf(result.label), range ? undefined : place);
  if (args.waitForArrival !== true || !result.ok) return result;
  context.progress('fly', textOf(result.label));
  return (await arrival) ? { ...result, arrived: true } : cancelled(textOf(result.label));
}

function startFlight(args: ToolArgs, context: ToolContext, trip: Trip): FlightStart | Promise<FlightStart> {
  const cityId = resolveCityId(args.locationId || args.query);
  if (cityId) return flyToCity(cityId, context, trip);
  const point = pointOf(args.latitude, args.longitude);
  if (point) return flyToPoint(point, context, trip);
  const query = textOf(args.query);
  if (!query) throw new Error('fly_to_location needs a locationId, query, or latitude/longitude');
  return flyToPresetLandmark(query, context, trip) ?? searchAndFly(query, context, trip);
}

function flyToCity(locationId: string, context: ToolContext, { range, viewMode, flight }: Trip): FlightStart {
  const { viewer, floorServices: ground } = context;
  const { name: label, pois } = CITY_POIS[locationId]!;
  const view = range || viewMode === 'close' ? { range: range ?? CLOSE_RANGE_M } : { viewMode: 'overview' };
  const started = navigation.order('location', () =>
    flyToPresetLocation(viewer, locationId, { ...flight, ...view, ground }),
  );
  if (!started) return refused(label);
  const navigationMode = range ? 'explicit-range' : viewMode === 'close' ? 'city-close' : 'city-overview';
  const rangeM = started.range && Math.round(started.range);
  return { ok: true, place: pois[0], locationId, label, rangeM, navigationMode };
}

function flyToPoint(place: LatLon, context: ToolContext, { range, flight }: Trip): FlightStart {
  const { lat, lon } = place;
  const { viewer, floorServices: ground } = context;
  const label = `${lat.toFixed(4)}, ${lon.toFixed(4)}`;
  const view = { range: range ?? CLOSE_RANGE_M, pitch: -35, heading: 0, buildingHeight: 0 };
  const started = navigation.order('location', () => flyToLandmark(viewer, lat, lon, { ...flight, ...view, ground }));
  if (!started) return refused(label);
  const navigationMode = range ? 'explicit-range' : 'close-coordinate';
  return { ok: true, place, latitude: lat, longitude: lon, label, rangeM: Math.round(view.range), navigationMode };
}

function flyToPresetLandmark(query: string, context: ToolContext, { range, flight }: Trip): FlightStart | null {
  const { viewer, floorServices: ground } = context;
  const poi = findPoiByName(query);
  if (!poi) return null;
  const place = CITY_POIS[poi.cityId]!.pois[poi.index]!;
  const label = place.name;
  const started = navigation.order('location', () =>
    flyToPOI(viewer, poi.cityId, poi.index, { ...flight, range, ground }),
  );
  if (!started) return refused(label);
  const navigationMode = range ? 'preset-poi-range' : 'preset-poi';
  return { ok: true, place, query, label, navigationMode, rangeM: Math.round(started.range) };
}

async function searchAndFly(query: string, context: ToolContext, { range, viewMode, flight }: Trip) {
  const { viewer, placeSearch, signal } = context;
  const ticket = navigation.reserve('location');
  if (!ticket) return refused(query);
  context.progress('search', query);
  const place = await context.searchNavigation(viewer, query, {
    ...flight,
    placeSearch,
    signal,
    range,
    viewMode,
    forceClose: viewMode === 'close',
    beforeFly: ticket.claim,
  });
  if (place && 'cancelled' in place) return cancelled(query);
  return {
    ok: place !== null,
    place: place?.place,
    query,
    label: place?.label || query,
    navigationMode: place?.navigationMode ?? null,
    rangeM: place?.rangeM ?? range ?? null,
  };
}

/** Without `cancelled`, the spoken line would be that the place was not found. */
function refused(label: string): VoiceToolResult {
  return { ...cancelled(label), error: 'Exit cockpit to fly to a location' };
}

function cancelled(label: string): VoiceToolResult {
  return { ok: false, cancelled: true, label };
}
