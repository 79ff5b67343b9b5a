import {
  CYCLONE_COVERAGE,
  type CycloneSnapshot,
  hasCurrentGeometry,
  type StormRecord,
} from '../../../../contract/cyclones.ts';
import type { ThingDescription } from '../../../data/layerHooks.ts';
import { formatWeatherTime, joinTexts, type WeatherRowControls } from '../weatherCard.ts';
import { STORM_ACCENT } from './stormLook.ts';
import { basinOf, classificationOf } from './stormWords.ts';

export interface CycloneState {
  snapshot: CycloneSnapshot | null;
  selected: StormRecord | undefined;
  loading: boolean;
  error: string | null;
}

const LOADING = 'Loading advisories…';
const LEGEND = [
  { label: 'Advisory center / forecast track', color: STORM_ACCENT },
  { label: 'Center-track uncertainty cone', color: `${STORM_ACCENT}44` },
];

export function cycloneRowControls({ snapshot, selected, loading, error }: CycloneState): WeatherRowControls {
  const storms = snapshot?.storms ?? [];
  const count = storms.length > 0 && `${storms.length} active ${storms.length === 1 ? 'storm' : 'storms'}`;
  const withoutStorms =
    snapshot && !snapshot.unavailable ? 'No active NHC/CPHC systems' : loading ? LOADING : 'Advisories unavailable';
  const headline = selected
    ? `${titleOf(selected)} · Advisory ${selected.advisoryNumber} · issued ${formatWeatherTime(selected.issuedAt)}`
    : count || withoutStorms;
  const lines = selected ? linesOf(selected) : [];
  const missingGeometry = selected && !hasCurrentGeometry(selected) && geometryText(selected);
  const status =
    error || (snapshot?.stale && 'Cached advisory · stale source') || (loading && LOADING) || missingGeometry || null;
  const info = new Set([headline, ...lines.map(({ text }) => text), status, snapshot?.coverage ?? CYCLONE_COVERAGE]);
  return {
    readout: true,
    summary: {
      label: 'Cyclones · NHC / CPHC',
      coverage: 'Atlantic · E/C Pacific',
      compact: count ? joinTexts([count, selected && `${selected.name} selected`]) : headline,
      detail: headline,
      status,
      units: 'kt',
      lines,
      settings: [],
      actions: selected?.advisoryUrl
        ? [{ id: 'advisory', label: 'Official advisory ↗', href: selected.advisoryUrl }]
        : [],
    },
    list: {
      ariaLabel: 'Active NHC and CPHC cyclone advisories',
      items: storms.map((storm) => ({
        id: storm.id,
        lead: storm.basin,
        text: `${titleOf(storm)} · ${storm.windKt === null ? 'Wind unavailable' : `${storm.windKt} kt`}`,
        active: storm === selected,
        params: { stormId: storm.id, focus: true },
      })),
    },
    chips: [],
    legend: selected ? LEGEND : [],
    info: joinTexts([...info], '\n'),
    infoTitle:
      'Select a storm on the map, or choose a storm in the list to select it and move the camera. Click empty map space to clear the selection. NOAA NHC/CPHC advisory context. The cone describes forecast center-track uncertainty, not storm size or the full hazard area. Forecast point labels are source lead hours, not times computed from advisory issuance. Geometry follows the surface; height is not weather altitude. Consult the official advisory.',
  };
}

function titleOf(storm: StormRecord): string {
  return `${storm.name} · ${classificationOf(storm)}`;
}

export function describeStorm(storm: StormRecord): ThingDescription {
  const { name, position, windKt, pressureHpa, issuedAt } = storm;
  const facts = {
    classification: classificationOf(storm),
    basin: basinOf(storm),
    wind: windKt === null ? '' : `${windKt} kt`,
    pressure: pressureHpa === null ? '' : `${pressureHpa} hPa`,
    advisory: formatWeatherTime(issuedAt),
  };
  return { name, kind: 'storm', ...position, facts };
}

function linesOf(storm: StormRecord) {
  const measure = (value: number | null, unit: string) => (value === null ? 'Unavailable' : `${value} ${unit}`);
  return [
    { id: 'position', text: `Position as of ${formatWeatherTime(storm.positionAt)}`, muted: true },
    {
      id: 'intensity',
      text: `Maximum sustained wind: ${measure(storm.windKt, 'kt')} · Pressure: ${measure(storm.pressureHpa, 'hPa')}`,
    },
    { id: 'geometry', text: geometryText(storm), muted: true },
  ];
}

function geometryText(storm: StormRecord): string {
  if (hasCurrentGeometry(storm)) {
    const { geometryAdvisoryNumber: number, advisoryNumber } = storm;
    return number === advisoryNumber ? 'Track and cone match this advisory' : `Track and cone of advisory ${number}`;
  }
  return storm.geometryStatus === 'pending'
    ? `Track/cone awaiting advisory ${storm.advisoryNumber}`
    : 'Track/cone unavailable';
}
