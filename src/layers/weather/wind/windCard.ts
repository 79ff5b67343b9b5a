import type { WindModel } from '../../../../contract/wind.ts';
import type { LegendEntry, OptionChip } from '../../../data/rowControls.ts';
import {
  type CardResult,
  formatWeatherTime,
  joinTexts,
  type WeatherRowControls,
  type WeatherSummary,
} from '../weatherCard.ts';
import {
  WIND_SPEED_UNITS,
  type WindFieldKind,
  type WindOverlay,
  type WindSnapshot,
  type WindSpeedUnits,
} from './windField.ts';
import { WIND_FIELD_PALETTES } from './windPalettes.ts';
import { FIELD_LABELS, type WindReading } from './windReading.ts';

export interface WindParams {
  model: WindModel;
  overlay: WindOverlay;
  units: WindSpeedUnits;
  paused: boolean;
}

/** All that the wind's card is made from. */
export interface WindState extends WindParams {
  snapshot: WindSnapshot | null;
  reading: WindReading | null;
  loading: boolean;
  preparing: boolean;
  isTooLow: boolean;
  error: string | null;
  imageError: string | null;
  isOnCanvas: boolean;
  reducedMotion: boolean;
  isInHistory: boolean;
}

export const TOO_LOW_TEXT = 'Zoom out to see the wind';

/** Such as "2024-09-01 18:00 UTC". */
export function formatForecastTime(iso: string | undefined): string {
  const time = formatWeatherTime(iso);
  return time === 'Unavailable' ? time : `${iso!.slice(0, 5)}${time}`;
}

export function windRowControls(state: WindState): WeatherRowControls & { summary: { reading: WindReading | null } } {
  const { snapshot, overlay, reading, loading, preparing, error, imageError } = state;
  const kind = overlay === 'none' ? 'speed' : overlay;
  const lacksField = !loading && kind !== 'speed' && snapshot !== null && snapshot.scalar?.kind !== kind;
  const fieldError = lacksField ? 'Selected field unavailable' : imageError;
  const hasColors = !fieldError && (overlay !== 'none' || state.isOnCanvas);
  const units = kind === 'speed' ? state.units : WIND_FIELD_PALETTES[kind].units;
  const forecast = `${state.model === 'ifs' ? 'ECMWF IFS' : 'GFS'} forecast`;
  const valid = formatForecastTime(snapshot?.cycle.validIso);
  const settings = settingsOf(
    state,
    (hasColors && kind === 'speed') || state.isOnCanvas || reading?.speed !== undefined,
  );
  const read = {
    id: 'read-wind',
    label: 'Read wind at map center',
    title: 'Read the forecast at the center of the map without changing selection',
    params: { inspect: true },
    disabled: loading || !snapshot,
  };
  const statuses = [
    loading && 'Loading forecast',
    preparing && 'Preparing flow',
    error,
    imageError,
    fieldError,
    state.isTooLow && TOO_LOW_TEXT,
    snapshot?.stale && 'Cached forecast · stale',
  ];
  const info = [
    `${forecast} · ${FIELD_LABELS[overlay]} (${units})`,
    state.isInHistory && 'Forecast · does not follow history',
    joinTexts([`Valid: ${valid}`, loading ? 'loading' : preparing && 'preparing']),
    joinTexts([`Issued: ${formatForecastTime(snapshot?.cycle.runIso)}`, snapshot?.stale && 'STALE']),
    error,
    fieldError && `${fieldError} · wind remains visible`,
  ];
  const chipsOf = (group: string) => settings.find(({ id }) => id === group)?.chips ?? [];
  return {
    readout: true,
    summary: {
      label: FIELD_LABELS[overlay],
      coverage: 'Global · 1° grid',
      validTime: snapshot?.cycle.validIso,
      issuedTime: snapshot?.cycle.runIso,
      detail: `${forecast} · ${valid}`,
      status: statuses.find(Boolean) || null,
      units,
      reading,
      result: reading && readingCard(reading, state),
      settings,
      actions: [read],
    },
    chips: [...['model', 'motion', 'field', 'units'].flatMap(chipsOf), read],
    legend: hasColors ? legendOf(kind, kind === 'speed' ? WIND_SPEED_UNITS[state.units] : 1) : [],
    info: joinTexts(info, '\n'),
    infoTitle:
      'Surface wind at 10 m. Approximately 1° global grid. Curves follow the 10 m wind field, lifted 12 km for visibility; display height is not weather altitude. View lighting is for readability. Animation shows flow through one fixed forecast; it does not advance time. Color fields drape the globe basemap or the active photorealistic 3D Tiles.',
  };
}

function settingsOf(state: WindState, hasSpeeds: boolean): WeatherSummary['settings'] {
  const { paused, reducedMotion } = state;
  const chip = (name: 'model' | 'overlay' | 'units', value: string, label: string, title: string): OptionChip => ({
    id: `${name}-${value}`,
    label,
    title,
    active: state[name] === value,
    params: { [name]: value },
  });
  const models = [
    chip('model', 'gfs', 'GFS', 'NOAA GFS surface forecast'),
    chip('model', 'ifs', 'ECMWF', 'ECMWF IFS surface forecast'),
  ];
  const fields = [
    chip('overlay', 'none', 'None', 'Wind trails with no field shading'),
    chip('overlay', 'speed', 'Speed', 'How hard the surface wind is blowing'),
    chip('overlay', 'pressure', 'Pressure', 'Sea-level air pressure: broad highs and lows'),
    chip('overlay', 'temperature', 'Temperature', 'Air temperature two meters above the surface'),
  ];
  const units = Object.keys(WIND_SPEED_UNITS).map((unit) => chip('units', unit, unit, 'Wind speed units'));
  const motion = {
    id: 'motion',
    label: reducedMotion ? 'Reduced motion' : paused ? 'Resume' : 'Pause',
    title: 'Pause visual flow; forecast time does not advance with animation',
    active: paused || reducedMotion,
    disabled: reducedMotion,
    params: { paused: !paused },
  };
  return [
    { id: 'model', label: 'MODEL', chips: models },
    { id: 'field', label: 'FIELD', chips: fields },
    ...(hasSpeeds ? [{ id: 'units', label: 'UNITS', chips: units }] : []),
    { id: 'motion', label: 'MOTION', chips: [motion] },
  ];
}

function legendOf(kind: WindFieldKind, factor: number): LegendEntry[] {
  const { min, max, stops } = WIND_FIELD_PALETTES[kind];
  const last = stops.length - 1;
  return stops.map((color, index) => ({
    color,
    label: `${Math.round((min + ((max - min) * index) / last) * factor)}${index === last ? '+' : ''}`,
  }));
}

function readingCard(
  { coordinates, wind, scalarLabel, scalarValue, explanation }: WindReading,
  { model, snapshot }: WindState,
): CardResult {
  return {
    id: 'reading',
    label: `WIND AT ${coordinates.replace(' · ', ' ')}`,
    lines: [
      { id: 'wind', text: wind },
      {
        id: 'meta',
        text: `${model === 'ifs' ? 'ECMWF' : 'GFS'} · valid ${formatWeatherTime(snapshot?.cycle.validIso)}`,
        muted: true,
      },
      ...(scalarValue ? [{ id: 'scalar', text: `${scalarLabel} · ${scalarValue}` }] : []),
      { id: 'explanation', text: explanation, muted: true },
    ],
    clear: { params: { inspect: false } },
  };
}
