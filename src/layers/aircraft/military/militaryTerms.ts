import { KNOTS_PER_MPS } from '../../../../contract/units.ts';
import { formatFlightLevel } from '../../../overlay/labels/labelKit.ts';
import type { AircraftPresentation } from '../../../overlay/selection/tr3bRegistry.ts';
import type { Aircraft, AircraftRecord } from '../fleet/aircraft.ts';
import { analystFieldsOf, contactLabel, contextPropertiesOf } from '../queries/description.ts';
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
        `${record.operator || 'Operator unknown'} · ${formatAltitude(record, altitudeM)}${knots > 0 ? ` · ${knots} kt` : ''}`,
      ].join('\n');
    },

    contextProperties: (aircraft, description) => ({
      ...contextPropertiesOf(aircraft, description),
      type: typeOf(aircraft) ?? '',
      altitude: description.onGround ? 'on ground' : formatAltitude(aircraft.record, description.altitudeM),
    }),

    describe: ({ record }) => (record.isAltitudeKnown ? {} : { altitudeM: record.renderAltitudeM }),
    describeNearby(aircraft) {
      const { id, record } = aircraft;
      return {
        aircraftClass: tr3bAircraftClass(id, record.klass),
        track: record.courseDeg,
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
      metric: aircraft.record.isAltitudeKnown ? formatFlightLevel(aircraft.record.altitudeM) : '',
    }),
    mapAnalystRecord: ({ id, record }) => ({
      ...analystFieldsOf(id, record),
      military: true,
      aircraftClass: tr3bAircraftClass(id, record.klass),
      routeOrigin: null,
      routeDestination: null,
    }),
    sourceUnavailable: (source) => `${source} snapshot unavailable`,
  };
}

function formatAltitude({ isAltitudeKnown }: AircraftRecord, shownM: number): string {
  return isAltitudeKnown ? `${wholeFeet(shownM)} ft` : 'Alt unknown';
}
