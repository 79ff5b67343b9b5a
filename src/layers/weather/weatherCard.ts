import type { LayerParams } from '../../data/dataLayer.ts';
import type { OptionChip, RowControls } from '../../data/rowControls.ts';

/** What a weather layer tells its card in the weather panel. */
export interface WeatherSummary {
  readonly label: string;
  readonly coverage: string;
  readonly detail: string;
  readonly status: string | null;
  readonly units: string;
  /** Stands for the card while it is closed. */
  readonly compact?: string;
  readonly lines?: readonly CardLine[];
  readonly settings: readonly { readonly id: string; readonly label: string; readonly chips: readonly OptionChip[] }[];
  readonly actions: readonly (OptionChip & { readonly href?: string })[];
  readonly result?: CardResult | null;
  /** Observed products. */
  readonly shownTime?: string | null;
  readonly maxGapMinutes?: number;
  /** Forecasts. */
  readonly validTime?: string;
  readonly issuedTime?: string;
}

interface CardLine {
  readonly id: string;
  readonly text: string;
  readonly muted?: boolean;
}

export interface CardResult {
  readonly id: string;
  readonly label: string;
  readonly lines: readonly CardLine[];
  readonly clear: { readonly params: LayerParams };
}

export interface WeatherRowControls extends RowControls {
  readonly readout: true;
  readonly summary: WeatherSummary;
}

/** Such as "05-01 12:30 UTC". */
export function formatWeatherTime(iso: string | null | undefined): string {
  const time = new Date(iso ?? Number.NaN).toJSON();
  return time ? `${time.slice(5, 16).replace('T', ' ')} UTC` : 'Unavailable';
}

export function minutesSince(iso: string, nowMs = Date.now()): number {
  return Math.max(0, Math.floor((nowMs - Date.parse(iso)) / 60_000));
}

export function formatFrameAge(iso: string, nowMs?: number): string {
  const minutes = minutesSince(iso, nowMs);
  return minutes < 60 ? `${minutes}m ago` : `${Math.floor(minutes / 60)}h ${minutes % 60}m ago`;
}

/** The time and age of a frame, and in history mode how it fits the clock's target. */
export function describeFrame(shown: string, target: string | null, nowMs?: number): string {
  const fit = target && (shown === target ? 'synced' : 'nearest');
  return joinTexts([formatWeatherTime(shown), formatFrameAge(shown, nowMs), fit]);
}

export function noFrameText(gapMinutes: number, targetText: string): string {
  return `No frame within ${gapMinutes < 60 ? `${gapMinutes} min` : `${gapMinutes / 60} h`} of ${targetText}`;
}

/** Leaves out what is empty or missing. */
export function joinTexts(texts: readonly (string | false | null | undefined)[], between = ' · '): string {
  return texts.filter(Boolean).join(between);
}
