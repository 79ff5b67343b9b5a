import type { LatLon } from '../../../../contract/geo.ts';
import { type FireDetection, normalizeFirmsSatellite } from './fireDetections.ts';
import type { FireCell } from './fireIndex.ts';

export interface CardText {
  readonly title: string;
  readonly details: string[];
}

function formatFrp(mw: number): string {
  return mw.toFixed(mw >= 10 ? 0 : 1);
}

/** Empty for a time that lies ahead. */
export function formatAge(ms: number): string {
  const hours = ms / 3_600_000;
  if (!(hours >= 0)) return '';
  return hours < 1 ? '<1h' : hours < 48 ? `${Math.round(hours)}h` : `${Math.round(hours / 24)}d`;
}

export function formatAgoMinutes(ms: number): string {
  const minutes = Math.floor(ms / 60_000);
  if (!(minutes >= 0)) return 'just now';
  return minutes < 1 ? '<1m ago' : minutes < 90 ? `${minutes}m ago` : `${Math.round(minutes / 60)}h ago`;
}

export function confidenceBucket(confidence: number): string {
  return confidence >= 0.75 ? 'high' : confidence >= 0.45 ? 'nominal' : 'low';
}

function formatLatLon({ lat, lon }: LatLon): string {
  return `${Math.abs(lat).toFixed(3)}°${lat < 0 ? 'S' : 'N'} ${Math.abs(lon).toFixed(3)}°${lon < 0 ? 'W' : 'E'}`;
}

export const fireLabel = ({ frp }: FireDetection) => `Fire · FRP ${formatFrp(frp)} MW`;

/** Empty when the time is unknown. */
export const ageOf = (acqMs: number, nowMs: number) => (acqMs > 0 ? formatAge(nowMs - acqMs) : '');

export function selectedFireText(fire: FireDetection, nowMs: number): CardText {
  const [age, satellite] = [ageOf(fire.acqMs, nowMs), normalizeFirmsSatellite(fire.satellite)];
  const seenBy = satellite ? `${fire.sensor || 'VIIRS'} ${satellite}` : fire.sensor || 'sensor n/a';
  return {
    title: `FIRE · ${formatFrp(fire.frp)} MW`,
    details: [
      line(`${confidenceBucket(fire.confidence)} conf`, age && `${age} ago`, seenBy),
      line(formatLatLon(fire), fire.night ? 'NIGHT' : ''),
    ],
  };
}

export function fireText({ frp, confidence, acqMs, satellite, sensor }: FireDetection, nowMs: number): CardText {
  return {
    title: `▲ ${formatFrp(frp)} MW`,
    details: [line(confidenceBucket(confidence), ageOf(acqMs, nowMs), normalizeFirmsSatellite(satellite) || sensor)],
  };
}

export function cellText({ count, maxFrp, newestAcqMs }: FireCell, nowMs: number): CardText {
  const age = ageOf(newestAcqMs, nowMs);
  return {
    title: `${count} ${count === 1 ? 'FIRE' : 'FIRES'}`,
    details: [line(`max ${formatFrp(maxFrp)} MW`, age && `new ${age}`)],
  };
}

const line = (...parts: string[]) => parts.filter(Boolean).join(' · ');
