import {
  BoundingSphere,
  Cartesian3,
  ClassificationType,
  Color,
  Entity,
  HeightReference,
  PointGraphics,
  PolygonHierarchy,
} from '@cesium/engine';
import { hasCurrentGeometry, type StormPosition, type StormRecord } from '../../../../contract/cyclones.ts';
import { positionsOf } from '../../../engine/inDegrees.ts';
import { tacticalCard } from '../../../overlay/world/tacticalCard.ts';
import type { WorldOverlayEntry } from '../../../overlay/worldOverlayEntry.ts';
import { classificationOf } from './stormWords.ts';

export const STORM_ACCENT = '#7fe6ed';
const STORM_SELECTED_ACCENT = '#ffe19a';
const STORM_POINT_SIZES = { storm: 9, selected: 12, forecast: 5 } as const;
const STORM_CARD_PRIORITY_BASE = 1000;
const STORM_LEAD_CARD_PRIORITY_BASE = 500;
const STORM_LEAD_CARD_MAX_DISTANCE_M = 4_000_000;
const MIN_FOCUS_RADIUS_M = 500_000;

const accent = (alpha = 1) => Color.fromCssColorString(STORM_ACCENT).withAlpha(alpha);

interface Marker {
  readonly entity: Entity;
  readonly position: Cartesian3;
}

/** Everything that is drawn of one storm. */
export interface DrawnStorm {
  readonly storm: StormRecord;
  readonly centre: Marker;
  readonly forecasts: readonly (Marker & { readonly tauHours: number })[];
  /** Track, cone and outlines. */
  readonly shapes: readonly Entity[];
  readonly sphere: BoundingSphere;
}

export function drawStorm(storm: StormRecord): DrawnStorm {
  const id = `cyclone:${storm.id}`;
  const { track, cone, forecastPoints = [] } = hasCurrentGeometry(storm) ? storm : ({} as Partial<StormRecord>);
  const lines = (track?.type === 'LineString' ? [track.coordinates] : (track?.coordinates ?? [])).map(positionsOf);
  const polygons = (cone?.type === 'Polygon' ? [cone.coordinates] : (cone?.coordinates ?? [])).map((rings) =>
    rings.map(positionsOf),
  );
  const centre = marker(`${id}:center`, storm.position, centrePoint(false));
  centre.entity.name = storm.name;
  const forecasts = forecastPoints.flatMap(({ position, tauHours }, index) =>
    tauHours > 0
      ? { ...marker(`${id}:forecast:${index}`, position, point(STORM_POINT_SIZES.forecast, Color.WHITE, 1)), tauHours }
      : [],
  );
  const shapes = [
    ...lines.map((positions, index) => groundLine(`${id}:track:${index}`, positions, 2.5, accent())),
    ...polygons.flatMap((rings, index) => coneEntities(`${id}:cone:${index}`, rings)),
  ];
  const sphere = BoundingSphere.fromPoints([
    ...[centre, ...forecasts].map(({ position }) => position),
    ...lines.flat(),
    ...polygons.flat(2),
  ]);
  sphere.radius = Math.max(sphere.radius, MIN_FOCUS_RADIUS_M);
  return { storm, centre, forecasts, shapes, sphere };
}

export function centrePoint(selected: boolean): PointGraphics {
  if (selected) return point(STORM_POINT_SIZES.selected, Color.fromCssColorString(STORM_SELECTED_ACCENT), 2);
  return point(STORM_POINT_SIZES.storm, accent(), 2);
}

/** A card for each storm, and for the selected one the lead times of its forecast points. */
export function buildStormCardEntries(storms: readonly DrawnStorm[], selectedId: string | null): WorldOverlayEntry[] {
  return storms.flatMap(({ storm, centre, forecasts }) => {
    const selected = storm.id === selectedId;
    const card = {
      ...tacticalCard(selected ? STORM_POINT_SIZES.selected : STORM_POINT_SIZES.storm, selected),
      id: `storm:${storm.id}`,
      position: centre.position,
      title: storm.name,
      details: [classificationOf(storm)],
      accent: selected ? STORM_SELECTED_ACCENT : STORM_ACCENT,
      priority: selected ? Number.MAX_SAFE_INTEGER : STORM_CARD_PRIORITY_BASE + (storm.windKt ?? 0),
      maxDistance: Number.POSITIVE_INFINITY,
      interactive: true,
    };
    const leadCards = (selected ? forecasts : []).map(({ tauHours, position }) => ({
      ...tacticalCard(STORM_POINT_SIZES.forecast, false),
      id: `lead:${storm.id}:${tauHours}`,
      position,
      title: `${tauHours} h`,
      accent: STORM_ACCENT,
      priority: STORM_LEAD_CARD_PRIORITY_BASE - tauHours,
      maxDistance: STORM_LEAD_CARD_MAX_DISTANCE_M,
      distanceFadeStartRatio: 1,
      interactive: true,
    }));
    return [card, ...leadCards];
  });
}

/** From the id of a card or an entity. */
export function stormIdFromEntryId(id: string | null): string | null {
  return /^(?:storm|lead|cyclone):([^:]+)/.exec(id ?? '')?.[1] ?? null;
}

function marker(id: string, { longitude, latitude }: StormPosition, point: PointGraphics): Marker {
  const position = Cartesian3.fromDegrees(longitude, latitude);
  return { entity: new Entity({ id, position, point }), position };
}

function point(pixelSize: number, color: Color, outlineWidth: number): PointGraphics {
  return new PointGraphics({
    pixelSize,
    color,
    outlineWidth,
    outlineColor: Color.BLACK,
    heightReference: HeightReference.CLAMP_TO_GROUND,
    disableDepthTestDistance: Number.POSITIVE_INFINITY,
  });
}

function groundLine(id: string, positions: Cartesian3[], width: number, material: Color): Entity {
  return new Entity({
    id,
    polyline: { positions, width, material, clampToGround: true, classificationType: ClassificationType.BOTH },
  });
}

function coneEntities(id: string, rings: Cartesian3[][]): Entity[] {
  const hierarchy = new PolygonHierarchy(
    rings[0],
    rings.slice(1).map((hole) => new PolygonHierarchy(hole)),
  );
  return [
    new Entity({ id, polygon: { hierarchy, material: accent(0.16), classificationType: ClassificationType.BOTH } }),
    ...rings.map((ring, index) => groundLine(`${id}:outline:${index}`, ring, 1, accent(0.55))),
  ];
}
