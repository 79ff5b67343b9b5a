import type { LatLon } from '../../../../contract/geo.ts';
import type { WeatherManifest, WeatherProductName } from '../../../../contract/weather.ts';
import type { OptionChip } from '../../../data/rowControls.ts';
import {
  describeFrame,
  formatFrameAge,
  formatWeatherTime,
  joinTexts,
  type WeatherRowControls,
} from '../weatherCard.ts';
import { type InfraredMode, isCloudProduct } from './frameDownload.ts';
import { PRODUCT_TRAITS } from './productTexts.ts';

export interface ImageryParams {
  product: WeatherProductName;
  opacity: 'strong' | 'light';
  infrared: InfraredMode;
}

/** All that the card of radar, clouds or lightning is made from. */
export interface ImageryState extends ImageryParams {
  manifest: WeatherManifest | null;
  shownTime: string | null;
  /** The clock's; null while it follows the latest frames. */
  target: string | null;
  noFrame: string | null;
  loading: boolean;
  delayed: boolean;
  error: string | null;
  hostError: string | null;
  centre: LatLon | null;
  reducedMotion: boolean;
  nowMs: number;
}

export function imageryRowControls(state: ImageryState): WeatherRowControls {
  const { product, manifest, shownTime, target, noFrame, hostError, error, nowMs } = state;
  const traits = PRODUCT_TRAITS[product];
  const isOutside = isOutsideCoverage(state);
  const settings = settingsOf(state);
  const coverageChip = {
    id: 'coverage',
    label: traits.coverageAction,
    params: { focus: true },
    disabled: !manifest,
  };
  const statuses = [
    noFrame,
    hostError,
    error,
    state.delayed && 'Source observations delayed',
    manifest?.stale && 'Stale source',
    state.loading && 'Loading next frame…',
    isOutside && 'Map center outside coverage',
  ];
  const info = [
    traits.heading,
    observationLines(state),
    noFrame,
    manifest?.stale && 'STALE · cached source metadata',
    error,
    traits.note,
    isOutside && 'Map center is outside source coverage',
    state.reducedMotion && 'Reduced motion · history playback unavailable',
  ];
  const withoutFrame = noFrame ? 'Observation unavailable' : 'Waiting for observation';
  return {
    readout: true,
    summary: {
      label: traits.label,
      coverage: traits.coverage,
      shownTime,
      maxGapMinutes: traits.historyWindowMs / 60_000,
      detail: shownTime
        ? `${target ? 'History' : 'Observed'} · ${describeFrame(shownTime, target, nowMs)}`
        : withoutFrame,
      status: statuses.find(Boolean) || null,
      units: traits.units,
      settings,
      actions: [coverageChip],
    },
    chips: [...settings.flatMap(({ chips }) => chips), coverageChip],
    legend: traits.legend,
    info: hostError ?? joinTexts(info, '\n'),
    infoTitle: traits.explanation,
  };
}

function settingsOf(params: ImageryParams) {
  const chip = <Name extends keyof ImageryParams>(
    name: Name,
    value: ImageryParams[Name],
    label: string,
    title: string,
  ): OptionChip => ({
    id: name === 'opacity' ? `opacity-${value}` : value,
    label,
    title,
    active: params[name] === value,
    params: { [name]: value },
  });
  const opacityTitle = 'Image opacity; does not alter the observed values';
  const opacity = {
    id: 'opacity',
    label: 'OPACITY',
    chips: [chip('opacity', 'light', 'Soft', opacityTitle), chip('opacity', 'strong', 'Vivid', opacityTitle)],
  };
  if (!isCloudProduct(params.product)) return [opacity];
  const regions = [
    chip('product', 'clouds-regional', 'N. America', 'GOES regional clouds; approximately 5-minute updates'),
    chip('product', 'clouds', 'Global', 'Hourly global mosaic; usually 2–3 hours delayed'),
  ];
  const images = [
    chip(
      'infrared',
      'filtered',
      'Clouds only',
      'Dim everything but the bright, cold cloud tops; a brightness filter, not a cloud mask',
    ),
    chip('infrared', 'full', 'Full', 'The complete infrared image at the chosen opacity'),
  ];
  return [{ id: 'region', label: 'REGION', chips: regions }, { id: 'image', label: 'IMAGE', chips: images }, opacity];
}

function observationLines({ shownTime, target, manifest, loading, nowMs }: ImageryState): string {
  if (!shownTime) return joinTexts(['Observation: unavailable', loading && 'loading']);
  const number = (manifest?.times.indexOf(shownTime) ?? -1) + 1;
  const place = target && number > 0 && `frame ${number}/${manifest?.times.length}`;
  const age = joinTexts([formatFrameAge(shownTime, nowMs), place, loading && 'loading']);
  return `${target ? 'History' : 'Latest observation'}: ${formatWeatherTime(shownTime)}\n${age}`;
}

export function isOutsideCoverage({
  centre,
  manifest,
  product,
}: Pick<ImageryState, 'centre' | 'manifest' | 'product'>): boolean {
  if (!centre || !manifest) return false;
  const [{ lat, lon }, { west, south, east, north }] = [centre, manifest.bounds];
  const { coveredArea } = PRODUCT_TRAITS[product];
  const isInGap = coveredArea !== undefined && lon > coveredArea.east && lon < coveredArea.west;
  return isInGap || lon < west || lon > east || lat < south || lat > north;
}
