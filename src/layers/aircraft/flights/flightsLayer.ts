import { Math as CesiumMath, Color } from '@cesium/engine';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { type AircraftLayerOptions, createAircraftLayer } from '../aircraftLayer.ts';
import type { AircraftQuery } from '../contacts.ts';
import { MILITARY_COLOR } from '../drawing/fleetLook.ts';
import { modelOfClass } from '../drawing/modelSpecs.ts';
import { FLIGHTS_RULES } from './flightsRules.ts';
import { createFlightsTerms } from './flightsTerms.ts';

/** The page's accent: a purer cyan would swallow the model's shades. */
const TRACKED_COLOR = Object.freeze(Color.fromCssColorString('#6BE8FF'));
const CIVIL_FAR_COLOR = Object.freeze(Color.fromCssColorString('#DCEEFF'));

/** Civil aircraft all over the world; military ones too, in amber, while no layer of their own shows them. */
export function createFlightsLayer(options: AircraftLayerOptions) {
  const { militaryRegistry } = options;
  const { isMilitaryIcao, isMilitaryLayerActive } = militaryRegistry;
  return createAircraftLayer(
    {
      identity: { id: 'flights', name: 'Live Flights', icon: '✈️', updateInterval: 30_000 },
      rules: FLIGHTS_RULES,
      look: {
        colorOf: (id) => (isMilitaryIcao(id) ? MILITARY_COLOR : Color.WHITE),
        farColorOf: (id) => (isMilitaryIcao(id) ? MILITARY_COLOR : CIVIL_FAR_COLOR),
        trackedColor: TRACKED_COLOR,
        cardAccent: '#39d0ff',
        trailColor: '#00d4ff',
        iconScale: 1,
        modelOf: modelOfClass,
      },
      terms: createFlightsTerms(options),
      trackingParam: 'selectedFlightsTrackingId',
      getQuery: placeBelow,
      isLeftToOtherLayer: (id) => isMilitaryLayerActive() && isMilitaryIcao(id),
      onTrackedChange: militaryRegistry.setFollowedByFlights,
    },
    options,
  );
}

function placeBelow(viewer: GlobeViewer | null): AircraftQuery {
  const place = viewer?.camera.positionCartographic;
  if (!place) return {};
  return { latitude: CesiumMath.toDegrees(place.latitude), longitude: CesiumMath.toDegrees(place.longitude) };
}
