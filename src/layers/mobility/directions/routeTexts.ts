import type { RouteStep } from '../../../../contract/places.ts';
import type { RouteMode } from './routeSource.ts';

export const ROUTE_MODES: Readonly<Record<RouteMode, string>> = { car: 'Drive', foot: 'Walk', bike: 'Bike' };

export function formatRouteDistance(metres: number): string {
  if (!(metres >= 0 && Number.isFinite(metres))) return '';
  if (metres < 100) return `${Math.round(metres)} m`;
  if (metres < 1_000) return `${Math.round(metres / 10) * 10} m`;
  return `${metres < 10_000 ? (metres / 1000).toFixed(1) : Math.round(metres / 1000)} km`;
}

export function formatRouteDuration(seconds: number): string {
  if (!(seconds >= 0 && Number.isFinite(seconds))) return '';
  if (seconds < 60) return `${Math.round(seconds)} s`;
  const minutes = Math.round(seconds / 60);
  if (minutes < 60) return `${minutes} min`;
  return `${Math.floor(minutes / 60)} h${minutes % 60 ? ` ${minutes % 60} min` : ''}`;
}

/** The lines of a turn's card. */
export function directionsStepCardText(steps: readonly RouteStep[], index: number): string[] {
  const { instruction, distanceM, durationS } = steps[index]!;
  const next = steps[index + 1];
  const stretch =
    distanceM > 0 || durationS > 0
      ? ` · then ${formatRouteDistance(distanceM)} · ${formatRouteDuration(durationS)}`
      : '';
  return [
    instruction,
    `Step ${index + 1} of ${steps.length}${stretch}`,
    ...(next ? [`Then: ${next.instruction}`] : []),
  ];
}

export function pointerBlockedMessage(owner: string | null, name: string | null, end: 'a' | 'b'): string {
  const hint = owner === 'draw' ? 'press Escape twice to leave Draw' : `turn ${name} off`;
  return `${name} is active — ${hint}, then set ${end.toUpperCase()}`;
}
