import { AIRCRAFT_LAYERS } from '../../../../contract/flights.ts';
import { resolveLayerId } from '../aliases.ts';
import { pointOf, textOf } from '../args.ts';
import { feedOf } from '../contacts.ts';
import { refusal, type ToolHandler } from '../toolContext.ts';
import { flyToLocation } from './flyToLocation.ts';
import { setLayerVisibility } from './layers.ts';
import { handleTrackEntity } from './tracking.ts';

/** Switches the layer on, flies, refreshes and follows. A failure names its stage, and what was done stays done. */
export const selectNearestAircraft: ToolHandler = async (args, context) => {
  const { dataManager, signal, isCurrent, progress } = context;
  const layerId = resolveLayerId(args.layerId) ?? 'flights';
  if (!AIRCRAFT_LAYERS.some((id) => id === layerId)) {
    return refusal('Nearest-aircraft selection supports Flights or Military Flights only');
  }
  const locationId = textOf(args.locationId);
  const query = textOf(args.locationQuery);
  const point = pointOf(args.latitude, args.longitude);
  if (!locationId && !query && !point) {
    const error = 'Nearest-aircraft selection needs a preset, place name, or latitude and longitude';
    return refusal(error, { stage: 'location' });
  }
  const stopAt = (stage: string, error: string, reached: object, cancelled = false) =>
    refusal(error, { stage, cancelled: cancelled || !isCurrent(), ...reached });

  const layer = await setLayerVisibility({ layerId, enabled: true }, context);
  if (!layer.ok || !isCurrent()) {
    return stopAt('layer', layer.error ?? `${layerId} could not be enabled`, { layer }, layer.cancelled);
  }

  const destination = { locationId, query, latitude: point?.lat, longitude: point?.lon };
  const location = await flyToLocation({ ...destination, waitForArrival: true }, context);
  const place = textOf(location.label);
  if (!location.ok || !isCurrent()) {
    const error = location.error ?? `Could not arrive at ${place}`;
    return stopAt('location', error, { location, layer }, location.cancelled);
  }

  progress('refresh', place);
  const isRefreshed = await dataManager.refreshLayer(layerId, { signal }).catch(() => false);
  if (!isCurrent()) return stopAt('refresh', 'Nearest-aircraft refresh was cancelled', { location, layer });
  if (!isRefreshed) {
    const error = `${layer.label} is enabled, but its destination refresh did not complete`;
    return stopAt('refresh', error, { location, layer });
  }

  const { feedState: state, source, count } = feedOf(dataManager, layerId)!;
  const feed = { state, source, count };
  progress('nearest', place);
  const nearest = await context.analyst.findNearestAirborne(layerId);
  if (!nearest || !isCurrent()) {
    const fallback = state === 'fallback' ? ` on the ${source ?? 'fallback'} feed` : '';
    let error = `${layer.label} is enabled${fallback}, but no airborne aircraft is loaded in the ${place} view yet`;
    if (state === 'unavailable')
      error = `${layer.label} is enabled, but ${source ?? 'its aircraft feed'} is unavailable`;
    if (!isCurrent()) error = 'Nearest-aircraft selection was cancelled';
    return stopAt('nearest', error, { location, layer, feed, count: 0 });
  }

  const { id, icao24, callsign = null, altitudeM = null, distanceKm = null } = nearest;
  const selection = handleTrackEntity({ query: icao24 ?? id, layerId }, context);
  if (!selection.ok) {
    const error = selection.error ?? 'The nearest airborne aircraft could not be selected';
    return refusal(error, { stage: 'selection', location, layer, feed, selection });
  }
  // Its record's own id is its callsign, by which no later command finds it.
  const aircraft = { id: icao24 ?? id, callsign, altitudeM, distanceKm, onGround: false };
  return { ok: true, location: place, layerId, label: selection.label, feed, aircraft };
};
