import { KNOTS_PER_MPS } from '../../../../contract/units.ts';
import type { AircraftPresentation } from '../../../overlay/selection/tr3bRegistry.ts';
import { knownClassOf } from '../aircraftClasses.ts';
import type { Aircraft } from '../fleet/aircraft.ts';
import type { MilitaryRegistry } from '../militaryRegistry.ts';
import { analystFieldsOf, contactLabel, contextPropertiesOf, reportedMotionOf } from '../queries/description.ts';
import type { FleetTerms } from '../queries/fleetTerms.ts';
import { isRoutePlausible } from '../routePlausibility.ts';
import { flightLevelOrFeet, wholeFeet } from '../units.ts';

export interface FlightsTermsOptions {
  aircraftPresentation: AircraftPresentation;
  militaryRegistry: Pick<MilitaryRegistry, 'isMilitaryIcao'>;
}

/** What live flights say of an aircraft: its type and its route were looked up, so either may be missing or wrong. */
export function createFlightsTerms({
  aircraftPresentation: { tr3bTypeLabel, tr3bAircraftClass },
  militaryRegistry,
}: FlightsTermsOptions): FleetTerms {
  const identityOf = ({ id, record }: Aircraft) => ({
    airline: record.operator,
    typeName: tr3bTypeLabel(id, record.typeName),
    typeCode: tr3bTypeLabel(id, record.typeCode),
  });

  return {
    cardText(aircraft, { onGround, altitudeM, velocityMps, stale }) {
      const { id, record } = aircraft;
      const { airline, typeName, typeCode } = identityOf(aircraft);
      const knots = Math.round((velocityMps ?? 0) * KNOTS_PER_MPS);
      const route = routeOf(aircraft);
      const isTr3b = tr3bTypeLabel(id) !== null;
      return lines(
        [
          contactLabel(id, record),
          onGround ? 'on ground' : altitudeM === null ? 'Alt unknown' : flightLevelOrFeet(altitudeM),
          knots > 0 ? `${knots} kts` : '',
          stale ? 'STALE' : '',
        ],
        isTr3b ? [typeName] : [airline, typeName || typeCode],
        [route && `${route.origin.code} → ${route.destination.code}`],
      );
    },

    contextProperties(aircraft, description) {
      const { onGround, altitudeM } = description;
      const { typeName, typeCode } = identityOf(aircraft);
      const route = routeOf(aircraft);
      const altitude = altitudeM === null ? 'Alt unknown' : `${wholeFeet(altitudeM).toLocaleString('en-US')} ft`;
      return {
        ...contextPropertiesOf(aircraft, description),
        type: typeName || typeCode || '',
        altitude: onGround ? 'on ground' : altitude,
        route: route ? `${route.origin.code} → ${route.destination.code}` : '',
      };
    },

    describe(aircraft) {
      const route = routeOf(aircraft);
      return { ...identityOf(aircraft), ...endsOf(route), route: route && structuredClone(route) };
    },
    describeNearby({ id, record }) {
      return {
        callsign: record.callsign.trim() || null,
        aircraftClass: tr3bAircraftClass(id, record.klass),
        ...reportedMotionOf(record),
      };
    },
    describePosition(aircraft) {
      const { operator: airline, typeName, typeCode, registration } = aircraft.record;
      return { airline, typeName, typeCode, registration, ...endsOf(routeOf(aircraft)) };
    },
    describeDetection: () => ({}),
    mapAnalystRecord(aircraft) {
      const { id, record } = aircraft;
      const { origin, destination } = endsOf(routeOf(aircraft));
      return {
        ...analystFieldsOf(id, record),
        military: militaryRegistry.isMilitaryIcao(id),
        aircraftClass: tr3bAircraftClass(id, knownClassOf(record)),
        routeOrigin: origin,
        routeDestination: destination,
      };
    },
    sourceUnavailable: () => 'OpenSky snapshot unavailable',
  };
}

type Route = NonNullable<Aircraft['record']['route']>;

/** Null also when the aircraft can't be on it. */
function routeOf({ record }: Pick<Aircraft, 'record'>): Route | null {
  const { route, latitude: latDeg, longitude: lonDeg, altitudeM, verticalRateMps } = record;
  return route && isRoutePlausible({ latDeg, lonDeg, altitudeM, verticalRateMps, ...route }) ? route : null;
}

function endsOf(route: Route | null) {
  return { origin: route?.origin.code ?? null, destination: route?.destination.code ?? null };
}

/** What is empty or missing is left out. */
function lines(...rows: (string | null | undefined)[][]): string {
  const texts = rows.map((row) => row.filter(Boolean).join(' · '));
  return texts.filter(Boolean).join('\n');
}
