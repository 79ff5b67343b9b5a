import { Cartesian3, Color } from '@cesium/engine';
import { degrees, type LonLat, radians } from '../../../../contract/geo.ts';
import { clamp } from '../../../lib/clamp.ts';
import type { Horizon } from '../../../overlay/world/horizon.ts';
import type { WorldOverlayEntry } from '../../../overlay/worldOverlayEntry.ts';
import { cutText, SITE_DISTANCE_SCALE } from '../siteCard.ts';
import { raiseStem, type Stem, type StemLook } from '../stems.ts';
import type { CableFeature, CablePacks } from './cablesSource.ts';

export const CABLE_COLOR = '#39d5ff';
const CABLE_LANDING_COLOR = '#8fffd2';
const CABLE_LABEL_STEM_PX = 66;
const CABLE_LABEL_MAX_DISTANCE_M = 9_000_000;

export interface CableStem extends Stem {
  readonly kind: 'cable' | 'landing-point';
  readonly feature: CableFeature;
  readonly reference: LonLat;
  readonly label: string;
  /** From the camera, at the last sweep. */
  distanceM: number;
}

function lookOf(css: string, lineWidth: number, lineAlpha: number, pointPx: number, pointAlpha: number): StemLook {
  const color = Color.fromCssColorString(css);
  const outline = { outlineColor: Color.BLACK.withAlpha(0.65), outlineWidth: 1 };
  return {
    lineColor: color.withAlpha(lineAlpha),
    lineWidth,
    pointColor: color.withAlpha(pointAlpha),
    pointPx,
    ...outline,
  };
}

const CABLE_LOOK = lookOf(CABLE_COLOR, 2, 0.58, 7, 0.84);
const LANDING_LOOK = { ...lookOf(CABLE_LANDING_COLOR, 2.4, 0.68, 8, 0.94), footPx: 7 };
const UNDECIDED_LOOK = { ...LANDING_LOOK, footPx: 6 };

/** One for each feature. They are told apart by their place in the pack, since ids repeat in real ones. */
export function stemsOf({ cables, landingPoints }: CablePacks): CableStem[] {
  const stemOf = (kind: CableStem['kind']) => (feature: CableFeature, index: number) => {
    const reference = cableReferencePoint(feature);
    if (!reference) return [];
    const { name, id = feature.id ?? `${kind}-${index}`, is_tbd } = feature.properties;
    const label = cutText(
      String(name ?? id)
        .replace(/\s+/g, ' ')
        .trim(),
      34,
    );
    const look = kind === 'cable' ? CABLE_LOOK : is_tbd ? UNDECIDED_LOOK : LANDING_LOOK;
    const base = Cartesian3.fromDegrees(...reference);
    return [
      {
        id: `${kind}-reference-${index}-${id}`,
        kind,
        feature,
        reference,
        label,
        look,
        base,
        tip: base.clone(),
        distanceM: 0,
      },
    ];
  };
  return [...cables.features.flatMap(stemOf('cable')), ...landingPoints.features.flatMap(stemOf('landing-point'))];
}

export function linesOf({ geometry }: CableFeature): LonLat[][] {
  if (geometry.type === 'Point') return [];
  return geometry.type === 'LineString' ? [geometry.coordinates] : geometry.coordinates;
}

function cableReferencePoint(feature: CableFeature): LonLat | null {
  const { properties, geometry } = feature;
  if (properties.coordinates) return properties.coordinates;
  if (geometry.type === 'Point') return geometry.coordinates;
  const places = linesOf(feature).flat();
  if (places.length === 0) return null;
  const mean = (of: (place: LonLat) => number) => places.reduce((sum, place) => sum + of(place), 0) / places.length;
  // Taken round the circle: the plain mean of a cable across the date line lies in Africa.
  const lon = Math.atan2(
    mean(([lon]) => Math.sin(radians(lon))),
    mean(([lon]) => Math.cos(radians(lon))),
  );
  return [degrees(lon), mean(([, lat]) => lat)];
}

/** The stems on this side of the Earth, each as tall on the screen as its limits allow. */
export function sweepStems(
  stems: readonly CableStem[],
  eye: Cartesian3,
  horizon: Horizon,
  pixelAngle: number,
): CableStem[] {
  const inSight: CableStem[] = [];
  for (const stem of stems) {
    if (!horizon.isPointVisible(stem.base)) continue;
    stem.distanceM = Cartesian3.distance(eye, stem.base);
    raiseStem(stem, clamp(Math.max(stem.distanceM, 5_000) * pixelAngle * CABLE_LABEL_STEM_PX, 700, 85_000));
    inSight.push(stem);
  }
  return inSight;
}

/** The nearest first. */
export function selectPublishedStems(inSight: readonly CableStem[], limit: number): CableStem[] {
  return inSight
    .filter(({ distanceM }) => distanceM < CABLE_LABEL_MAX_DISTANCE_M)
    .sort((a, b) => a.distanceM - b.distanceM)
    .slice(0, limit);
}

export function cableLabelEntry({ id, tip, label, kind, distanceM }: CableStem): WorldOverlayEntry {
  return {
    id,
    position: () => tip,
    variant: 'label',
    title: label,
    accent: kind === 'cable' ? CABLE_COLOR : CABLE_LANDING_COLOR,
    priority: 1_000 - Math.round(distanceM / 50_000),
    maxDistance: CABLE_LABEL_MAX_DISTANCE_M,
    distanceScale: SITE_DISTANCE_SCALE,
    gapPx: 14,
    verticalOnly: true,
    placement: 'above',
  };
}
