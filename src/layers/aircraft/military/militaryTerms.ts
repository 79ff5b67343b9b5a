import { KNOTS_PER_MPS } from '../../../../contract/units.ts';
import type { AircraftPresentation } from '../../../overlay/selection/tr3bRegistry.ts';
import { knownClassOf } from '../aircraftClasses.ts';
import type { Aircraft } from '../fleet/aircraft.ts';
import { analystFieldsOf, contactLabel, contextPropertiesOf, reportedMotionOf } from '../queries/description.ts';
import type { FleetTerms } from '../queries/fleetTerms.ts';
import { wholeFeet } from '../units.ts';

/** What military flights say of an aircraft: the feed tells type and operator, never a route, and not always a height. */
export function createMilitaryTerms({
  aircraftPresentation: { tr3bTypeLabel, tr3bAircraftClass },
}: {
  aircraftPresentation: AircraftPresentation;
}): FleetTerms {
  const typeOf = ({ id, record }: Aircraft) => tr3bTypeLabel(id, record.typeCode);

  return {
    cardText(aircraft, { altitudeM, velocityMps, stale }) {
      const { id, record } = aircraft;
      const knots = Math.round((velocityMps ?? 0) * KNOTS_PER_MPS);
      return [
        `${contactLabel(id, record)}${stale ? ' · STALE' : ''}`,
        `${typeOf(aircraft) || 'Type unknown'} · ${record.registration || 'Reg unknown'}`,
        `${record.operator || 'Operator unknown'} · ${formatAltitude(altitudeM)}${knots > 0 ? ` · ${knots} kt` : ''}`,
      ].join('\n');
    },

    contextProperties: (aircraft, description) => ({
      ...contextPropertiesOf(aircraft, description),
      type: typeOf(aircraft) ?? '',
      altitude: description.onGround ? 'on ground' : formatAltitude(description.altitudeM),
    }),

    describe: () => ({}),
    describeNearby(aircraft) {
      const { id, record } = aircraft;
      return {
        aircraftClass: tr3bAircraftClass(id, record.klass),
        track: reportedMotionOf(record).track,
        type: typeOf(aircraft),
        registration: record.registration,
        operator: record.operator,
        altitudeFt: record.isAltitudeKnown ? wholeFeet(record.altitudeM) : null,
      };
    },
    describePosition: () => ({}),
    describeDetection: (aircraft) => ({
      tier: 'military',
      klass: typeOf(aircraft) || 'MIL',
    }),
    mapAnalystRecord: ({ id, record }) => ({
      ...analystFieldsOf(id, record),
      military: true,
      aircraftClass: tr3bAircraftClass(id, knownClassOf(record)),
      routeOrigin: null,
      routeDestination: null,
    }),
    sourceUnavailable: (source) => `${source} snapshot unavailable`,
  };
}

function formatAltitude(altitudeM: number | null): string {
  return altitudeM === null ? 'Alt unknown' : `${wholeFeet(altitudeM)} ft`;
}
