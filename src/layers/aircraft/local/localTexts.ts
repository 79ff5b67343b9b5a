import { METRES_PER_FOOT } from '../../../../contract/units.ts';
import type { EntityContextRecord } from '../../../overlay/selection/entityContext.ts';
import type { TrackedLabelModel } from '../../../overlay/selection/trackedEntity.ts';
import { AIRCRAFT_CLASS_NAMES } from '../aircraftClasses.ts';
import { isRoutePlausible } from '../routePlausibility.ts';
import { LOCAL_ADSB_COLOR, LOCAL_ADSB_ID, LOCAL_ADSB_NAME, type LocalAircraft } from './localAircraft.ts';
import type { LocalAircraftRecord } from './localRecords.ts';

const BAND_NAMES = { '1090': '1090 MHz', '978': '978 MHz UAT' };
const SOURCE_NAMES = { webusb: 'browser SDR', feed: 'decoder feed' };

export const labelOf = ({ callsign, icao }: LocalAircraftRecord) => callsign ?? icao.toUpperCase();

/** The card of the selected aircraft. */
export function localAircraftLabelModel(aircraft: LocalAircraft, now: number): TrackedLabelModel {
  const { record, metadata, klass } = aircraft;
  const { altitudeFt, groundSpeedKt, trackDeg, verticalRateFpm, messageCount } = record;
  const ageS = Math.max(0, Math.floor((now - record.lastPositionAt) / 1000));
  const details = [
    `ICAO ${record.icao.toUpperCase()} · ${record.callsign ?? 'NO CALLSIGN'}`,
    hasEvidence(aircraft) ? line(AIRCRAFT_CLASS_NAMES[klass], record.category) : '',
    line(metadata?.airline, metadata?.typeName ?? metadata?.typeCode),
    routeText(aircraft),
    line(
      `ALT ${altitudeFt === null ? '—' : grouped(altitudeFt)} FT`,
      `GS ${groundSpeedKt === null ? '—' : Math.round(groundSpeedKt)} KT`,
      `TRK ${trackDeg === null ? '—' : `${Math.round(trackDeg)}°`}`,
    ),
    verticalRateFpm === null ? 'V/S —' : `V/S ${verticalRateFpm > 0 ? '+' : ''}${grouped(verticalRateFpm)} FPM`,
    `POSITION ${ageS} S AGO · ${messageCount} ${messageCount === 1 ? 'MSG' : 'MSGS'}`,
    line(
      'Heard by your receiver',
      record.bands.map((band) => BAND_NAMES[band]).join(' + '),
      record.sources.map((source) => SOURCE_NAMES[source]).join(' + '),
    ),
  ];
  return { title: labelOf(record), details: details.filter(Boolean), accent: LOCAL_ADSB_COLOR };
}

/** What panels and the agent learn of it. */
export function localAircraftContext(aircraft: LocalAircraft): EntityContextRecord {
  const { id, record, metadata, lat, lon } = aircraft;
  const { icao, callsign, category, altitudeFt, groundSpeedKt, trackDeg, verticalRateFpm, bands, sources } = record;
  const byFeed = sources.includes('webusb') ? 'Your RTL-SDR receiver and decoder feed' : 'Your decoder feed';
  return {
    id,
    layerId: LOCAL_ADSB_ID,
    layerName: LOCAL_ADSB_NAME,
    source: sources.includes('feed') ? byFeed : 'Your RTL-SDR receiver',
    label: labelOf(record),
    latitude: lat,
    longitude: lon,
    properties: {
      icao,
      callsign,
      category,
      aircraftClass: hasEvidence(aircraft) ? aircraft.klass : null,
      typeCode: metadata?.typeCode ?? null,
      altitudeFt,
      groundSpeedKt,
      trackDeg,
      verticalRateFpm,
      lastPositionAt: record.lastPositionAt,
      messageCount: record.messageCount,
      receiverSource: record.source,
      bands,
      sources,
    },
  };
}

/** Without it the class is only the default icon's. */
function hasEvidence({ record, metadata }: LocalAircraft): boolean {
  return Boolean(metadata?.typeCode) || /^(A[1-7]|B1)$/.test(record.category ?? '');
}

function routeText({ record: { callsign, altitudeFt, verticalRateFpm }, metadata, lat, lon }: LocalAircraft): string {
  const route = metadata?.route;
  if (route?.callsign !== callsign || !route.origin.code || !route.destination.code) return '';
  const fits = isRoutePlausible({
    ...route,
    latDeg: lat,
    lonDeg: lon,
    altitudeM: altitudeFt && altitudeFt * METRES_PER_FOOT,
    verticalRateMps: verticalRateFpm && (verticalRateFpm * METRES_PER_FOOT) / 60,
  });
  return fits ? `${route.origin.code} → ${route.destination.code}` : '';
}

const line = (...parts: (string | null | undefined)[]) => parts.filter(Boolean).join(' · ');

const grouped = (value: number) => (Math.round(value) || 0).toLocaleString('en-US');
