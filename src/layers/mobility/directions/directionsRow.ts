/** What the layer's row in the data panel shows: its chips, the list of turns and the status line. */
import type { LatLon } from '../../../../contract/geo.ts';
import type { LayerStats } from '../../../data/dataLayer.ts';
import type { OptionChip, RowControls, RowList, RowListItem } from '../../../data/rowControls.ts';
import type { RouteMode, RouteRecord } from './routeSource.ts';
import { formatRouteDistance, formatRouteDuration, ROUTE_MODES } from './routeTexts.ts';

export type RouteEnd = 'a' | 'b';

export interface DirectionsSnapshot {
  mode: RouteMode;
  /** The end that the next click on the globe places. */
  armed: RouteEnd | null;
  a: LatLon | null;
  b: LatLon | null;
  status: 'idle' | 'routing' | 'ready' | 'error';
  error: string | null;
  route: RouteRecord | null;
  lastUpdate: number | null;
  selectedStep: number | null;
  /** Null unless the camera flies the route. */
  flightStep: number | null;
  /** The last arming was refused, because another tool held the pointer. */
  pointerBlocked: boolean;
}

export function directionsRowControls(snapshot: DirectionsSnapshot): RowControls {
  const { a, b, route } = snapshot;
  const isRouting = snapshot.status === 'routing';
  const isFlying = snapshot.flightStep !== null;
  const chips: OptionChip[] = [
    ...Object.entries(ROUTE_MODES).map(([mode, word]) => ({
      id: `mode-${mode}`,
      label: word.toUpperCase(),
      title: `${word} — reroute for ${word.toLowerCase()}`,
      active: mode === snapshot.mode,
      params: { mode },
    })),
    endChip(snapshot, 'a', 'start'),
    endChip(snapshot, 'b', 'destination'),
    { id: 'swap', label: '⇄', title: 'Swap A and B', disabled: !a || !b || isRouting, params: { swap: true } },
    {
      id: 'fly',
      label: isRouting ? 'FLY ···' : isFlying ? 'FLYING' : 'FLY',
      title: isFlying ? 'End the flight' : route ? 'Fly the camera along the route' : 'Place A and B first',
      disabled: !route || isRouting,
      busy: isRouting || isFlying,
      active: isFlying,
      params: { fly: !isFlying },
    },
    {
      id: 'clear',
      label: 'CLEAR',
      title: 'Remove the route and both markers',
      disabled: !a && !b && !route,
      params: { clear: true },
    },
  ];
  return {
    chips: chips.map((chip) => ({ ...chip, state: chip.busy ? 'loading' : chip.active ? 'active' : 'idle' })),
    legend: [],
    list: directionsStepList(snapshot),
  };
}

export function directionsStats(snapshot: DirectionsSnapshot): LayerStats {
  const { route, status, armed, lastUpdate } = snapshot;
  const common = { source: 'OSM routing', lastUpdate, count: 0, error: null };
  const count = route?.steps.length ?? 0;
  if (snapshot.pointerBlocked) {
    return {
      ...common,
      count,
      status: 'empty',
      error: 'Another map tool is using clicks — close it, then SET A again',
    };
  }
  if (status === 'routing') return { ...common, loading: true, loadingLabel: 'Routing…' };
  if (status === 'error') return { ...common, status: 'empty', error: snapshot.error };
  if (route) {
    const parts = [formatRouteDistance(route.distanceM), formatRouteDuration(route.durationS), ROUTE_MODES[route.mode]];
    const coverage = [...parts, ...(route.stepsTruncated ? [`first ${count} turns`] : [])].join(' · ');
    return { ...common, count, coverage, loadingLabel: coverage };
  }
  const coverage = armed
    ? `Click the globe to place ${armed.toUpperCase()}`
    : `SET ${snapshot.a ? 'B' : 'A'}, then click the globe`;
  return { ...common, status: 'idle', coverage, loadingLabel: coverage };
}

function endChip(snapshot: DirectionsSnapshot, end: RouteEnd, meaning: string): OptionChip {
  const letter = end.toUpperCase();
  const active = snapshot.armed === end;
  return {
    id: `set-${end}`,
    label: active ? 'CLICK MAP' : snapshot[end] ? `${letter} ✓` : `SET ${letter}`,
    title: active
      ? `Click a spot on the globe to place ${letter} (click again to cancel)`
      : `Then click the globe to place the ${meaning}`,
    active,
    params: { arm: active ? null : end },
  };
}

function directionsStepList({ route, flightStep, selectedStep }: DirectionsSnapshot): RowList | undefined {
  if (!route?.steps.length) return undefined;
  const items: RowListItem[] = route.steps.map(({ distanceM, instruction }, step) => ({
    id: `step-${step}`,
    lead: formatRouteDistance(distanceM) || '—',
    text: instruction,
    active: step === (flightStep ?? selectedStep),
    current: step === flightStep,
    params: { step },
  }));
  if (route.stepsTruncated) {
    const text = `Only the first ${items.length} turns of this route are shown`;
    items.push({ id: 'step-truncated', lead: '', text, disabled: true });
  }
  return { ariaLabel: 'Turn-by-turn directions', items };
}
