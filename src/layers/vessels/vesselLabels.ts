import type { Cartesian3 } from '@cesium/engine';
import type { WorldOverlayEntry } from '../../overlay/worldOverlayEntry.ts';
import { aisShipTypeName, vesselTypeAccent } from './vesselLook.ts';
import type { VesselRecord } from './vesselStore.ts';

/** What the cards and the HUD say about a vessel. */

const SELECTED_PRIORITY = 100_000;
const HUD_ELEMENT_ID = 'hud-ais-vessel';

export function buildVesselCard(record: VesselRecord, position: Cartesian3): WorldOverlayEntry {
  const facts = [
    vesselTypeShort(record),
    record.speed !== null && formatSpeed(record.speed),
    formatDegrees(record, '°'),
  ];
  const line = facts.filter(Boolean).join(' · ');
  return {
    id: record.mmsi,
    position,
    gapPx: 10,
    accent: vesselTypeAccent(record.type),
    title: trimHudValue(displayVesselName(record), 26),
    details: line ? [line] : [],
    selected: false,
    priority: labelPriority(record),
  };
}

export function buildSelectedVesselCard(record: VesselRecord, position: Cartesian3): WorldOverlayEntry {
  const { mmsi, speed, destination, missedRefreshes } = record;
  return {
    ...buildVesselCard(record, position),
    gapPx: 12,
    title: trimHudValue(displayVesselName(record), 32),
    details: [
      `${vesselTypeShort(record) || 'VESSEL'} · ${formatSpeed(speed)} · ${formatDegrees(record, '°') || '--°'}`,
      ...(destination ? [`→ ${trimHudValue(destination, 24)}`] : []),
      `MMSI ${mmsi} · ${formatPositionTime(record)}${missedRefreshes > 0 ? ' · STALE' : ''}`,
    ],
    selected: true,
    priority: SELECTED_PRIORITY,
  };
}

/** Null resets the line. */
export function updateSelectedVesselHud(record: VesselRecord | null): void {
  const element = globalThis.document?.getElementById(HUD_ELEMENT_ID);
  if (!element) return;
  element.classList.toggle('active', record !== null);
  element.textContent = record ? vesselHudText(record) : 'AIS: --';
}

/** The more a card has to say, the sooner it wins its place. */
export function labelPriority(record: VesselRecord): number {
  const { speed, heading, course, type } = record;
  const pace = Math.min(400, 20 * Math.max(0, speed ?? 0));
  return (hasUsefulName(record) ? 1000 : 0) + pace + ((heading ?? course) === null ? 0 : 80) + (type ? 40 : 0);
}

export function displayVesselName({ name, mmsi }: VesselRecord): string {
  return name && name !== 'VESSEL' && name !== mmsi ? name : `MMSI ${mmsi}`;
}

function hasUsefulName({ name, mmsi }: VesselRecord): boolean {
  return name !== '' && name !== 'VESSEL' && name !== mmsi && !/^MMSI\s*\d+$/i.test(name);
}

function vesselHudText(record: VesselRecord): string {
  const { name, type, speed, mmsi, missedRefreshes } = record;
  const heading = formatDegrees(record, 'DEG') || '--DEG';
  return [
    `AIS: ${trimHudValue(name, 32)}`,
    `${trimHudValue(aisShipTypeName(type) || 'VESSEL', 24)}  SPD: ${formatSpeed(speed)}  HDG: ${heading}`,
    `MMSI: ${mmsi}  ${formatPositionTime(record)}${missedRefreshes > 0 ? '  · STALE' : ''}`,
  ].join('\n');
}

function trimHudValue(value: string, max: number): string {
  const text = value.trim() || '--';
  return text.length > max ? `${text.slice(0, max - 3)}...` : text;
}

function vesselTypeShort({ type }: VesselRecord): string {
  return aisShipTypeName(type).toUpperCase().slice(0, 14);
}

function formatSpeed(knots: number | null): string {
  return `${knots?.toFixed(1) ?? '--'}KT`;
}

/** Empty when neither heading nor course is known. */
function formatDegrees({ heading, course }: VesselRecord, unit: string): string {
  const value = heading ?? course;
  return value === null ? '' : `${Math.round(value)}${unit}`;
}

function formatPositionTime({ lastPositionEpoch }: VesselRecord): string {
  if (lastPositionEpoch === null) return 'POS: LIVE';
  return `POS: ${new Date(lastPositionEpoch * 1000).toISOString().slice(11, 19)}Z`;
}
