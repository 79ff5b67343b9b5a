import { Color } from '@cesium/engine';
import type { LayerServices } from '../../../data/layerServices.ts';
import { createAircraftLayer } from '../aircraftLayer.ts';
import type { AircraftSnapshotSource } from '../contacts.ts';
import { MILITARY_COLOR } from '../drawing/fleetLook.ts';
import { modelOfClass } from '../drawing/modelSpecs.ts';
import type { MilitaryRegistry } from '../militaryRegistry.ts';
import { FLIGHTS_RULES } from './flightsRules.ts';

export interface FlightsLayerOptions extends LayerServices {
  source: AircraftSnapshotSource;
  militaryRegistry: MilitaryRegistry;
  now?: () => number;
}

const CIVIL_FAR_COLOR = Object.freeze(Color.fromCssColorString('#DCEEFF'));

/** Civil aircraft all over the world; military ones too, in amber, while no layer of their own shows them. */
export function createFlightsLayer(options: FlightsLayerOptions) {
  const { isMilitaryIcao } = options.militaryRegistry;
  return createAircraftLayer({
    ...options,
    rules: FLIGHTS_RULES,
    identity: { id: 'flights', name: 'Live Flights', icon: '✈️', updateInterval: 30_000 },
    look: {
      colorOf: (id) => (isMilitaryIcao(id) ? MILITARY_COLOR : Color.WHITE),
      farColorOf: (id) => (isMilitaryIcao(id) ? MILITARY_COLOR : CIVIL_FAR_COLOR),
      trackedColor: Color.CYAN,
      cardAccent: '#39d0ff',
      trailColor: '#00d4ff',
      iconScale: 1,
      modelOf: modelOfClass,
    },
  });
}
