import { Cartesian3, Color, Entity, PolygonHierarchy } from '@cesium/engine';
import type { PerimeterRecord } from '../../../../contract/fires.ts';
import type { LatLon } from '../../../../contract/geo.ts';
import { ringAreaKm2 } from '../../../../contract/rings.ts';
import type { ThingDescription } from '../../../data/layerHooks.ts';
import { positionsOf } from '../../../engine/inDegrees.ts';
import type { WorldOverlayEntry } from '../../../overlay/worldOverlayEntry.ts';

export const PERIMETER_ENTITY_PREFIX = 'fire-perimeter:';

export type Incident = Omit<PerimeterRecord, 'polygons'> & { readonly anchor: LatLon };

export const CONTAINMENT_LEGEND = [
  {
    label: 'Not contained or unknown',
    color: '#ff3b30',
    blurb: 'Colour shows reported containment. Perimeters are simplified to about 100 m.',
  },
  { label: 'Under 50% contained', color: '#ff7a00' },
  { label: '50–99% contained', color: '#ffb300' },
  { label: 'Fully contained', color: '#8bc34a' },
];

export function containmentColor(percent = 0): string {
  return CONTAINMENT_LEGEND[percent >= 100 ? 3 : percent >= 50 ? 2 : percent > 0 ? 1 : 0]!.color;
}

/** The mean of the points of the largest outline. */
export function perimeterAnchor(polygons: PerimeterRecord['polygons']): LatLon {
  const largest = polygons.map(([outline]) => outline!).reduce((a, b) => (ringAreaKm2(b) > ringAreaKm2(a) ? b : a));
  const mean = (axis: 0 | 1) => largest.slice(1).reduce((sum, point) => sum + point[axis], 0) / (largest.length - 1);
  return { lon: mean(0), lat: mean(1) };
}

export function describeIncident({ anchor, ...incident }: Incident): ThingDescription {
  const { name, acres, containedPct, state, county, cause, behavior, personnel } = incident;
  const contained = containedPct == null ? '' : `${Math.round(containedPct)}%`;
  const facts = { acres: acres == null ? '' : whole(acres), contained, state, county, cause, behavior, personnel };
  return { name: name || 'Unnamed wildfire', kind: 'wildfire', latitude: anchor.lat, longitude: anchor.lon, facts };
}

export function perimeterEntities({ stableId, polygons, containedPct }: PerimeterRecord): Entity[] {
  const color = Color.fromCssColorString(containmentColor(containedPct));
  return polygons.map((rings, index) => {
    const [outline, ...holes] = rings.map(positionsOf);
    return new Entity({
      id: `${PERIMETER_ENTITY_PREFIX}${stableId}:${index}`,
      polygon: {
        hierarchy: new PolygonHierarchy(
          outline,
          holes.map((hole) => new PolygonHierarchy(hole)),
        ),
        material: color.withAlpha(0.25),
      },
      polyline: { positions: outline, width: 2, material: color.withAlpha(0.9), clampToGround: true },
    });
  });
}

export function buildPerimeterCard(
  incident: Incident,
  nowMs: number,
  { link, isInciwebDown, heightM = 0 }: { link: string | null; isInciwebDown: boolean; heightM?: number },
): WorldOverlayEntry {
  const {
    stableId,
    name,
    acres,
    containedPct,
    state,
    category,
    complexName,
    cause,
    behavior,
    complexity,
    personnel,
    county,
    anchor,
  } = incident;
  const title = `FIRE · ${name || 'Unnamed incident'}`;
  const cost = formatCost(incident.costToDate);
  const since = (what: string, time = Number.NaN) => {
    const age = formatIncidentAge(nowMs - time);
    return age && `${what} ${age} ago`;
  };
  const lines = [
    [
      acres != null && `${whole(acres)} ac`,
      containedPct == null ? 'containment unknown' : `${Math.round(containedPct)}% contained`,
      state || category,
    ],
    [complexName && `part of ${titleCase(complexName)}`],
    [cause && `${cause} cause`, behavior, complexity],
    [personnel != null && `${whole(personnel)} personnel`, county && `${county} County`, cost && `${cost} to date`],
    [since('discovered', incident.discoveredTime), since('updated', incident.updatedTime)],
    [link ? 'InciWeb ↗ · click card to open' : isInciwebDown && 'InciWeb unavailable'],
  ];
  return {
    id: `fire-perimeter-card:${stableId}`,
    position: Cartesian3.fromDegrees(anchor.lon, anchor.lat, heightM),
    title,
    details: lines.map((parts) => parts.filter(Boolean).join(' · ')).filter(Boolean),
    accent: containmentColor(containedPct),
    selected: true,
    interactive: link !== null,
    accessibilityLabel: link ? `Open ${title} on InciWeb` : undefined,
    priority: Number.MAX_SAFE_INTEGER,
    gapPx: 15,
    verticalOnly: true,
    placement: 'above',
  };
}

/** Such as $1.2K or $15M; null below a thousand. */
export function formatCost(dollars = 0): string | null {
  if (!(dollars >= 1000)) return null;
  const [unit, letter] = dollars >= 999.5e6 ? [1e9, 'B'] : dollars >= 999.5e3 ? [1e6, 'M'] : [1e3, 'K'];
  const amount = dollars / unit;
  return `$${amount >= 10 ? Math.round(amount) : Math.round(amount * 10) / 10}${letter}`;
}

function formatIncidentAge(ms: number): string | null {
  if (!(ms >= 0)) return null;
  const hours = Math.floor(ms / 3_600_000);
  return hours < 1
    ? `${Math.max(1, Math.floor(ms / 60_000))}m`
    : hours < 24
      ? `${hours}h`
      : `${Math.floor(hours / 24)}d`;
}

const whole = (value: number) => Math.round(value).toLocaleString('en-US');
const titleCase = (text: string) => text.toLowerCase().replace(/\b[a-z]/g, (letter) => letter.toUpperCase());
