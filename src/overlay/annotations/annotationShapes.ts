import {
  CallbackProperty,
  type Camera,
  Cartesian3,
  Color,
  Ellipsoid,
  type Entity,
  type MaterialProperty,
  PolygonHierarchy,
  PolylineArrowMaterialProperty,
  PolylineDashMaterialProperty,
  PolylineGlowMaterialProperty,
  type Property,
} from '@cesium/engine';
import type { LonLat } from '../../../contract/geo.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { positionsOf } from '../../engine/inDegrees.ts';
import { clamp } from '../../lib/clamp.ts';
import {
  ANNOTATION_CLASSIFICATION,
  ANNOTATION_HEIGHT_REFERENCE,
  type AnnotationTint,
  annotationColor,
  fill,
  tint,
} from './annotationStyle.ts';
import { DiscMaterialProperty } from './discMaterial.ts';
import { FlowMaterialProperty } from './flowMaterial.ts';
import { estimateFootprintBaseHeight, expandFootprint, thinRing } from './footprint.ts';

interface Place {
  /** Degrees. */
  readonly lon: number;
  readonly lat: number;
  /** Metres. */
  readonly height?: number | null;
}

/** An annotation as the globe draws it. Which shape it takes depends on what it has. */
export interface DrawnAnnotation extends AnnotationTint {
  /** "route", "arrow", "label", or any other kind of mark. */
  readonly type: string;
  readonly anchor: Place;
  /** The outline of an area or a building. */
  readonly ring?: readonly LonLat[] | null;
  /** All parts of an area, each with its outer ring first and its holes after it. */
  readonly polygons?: readonly (readonly (readonly LonLat[])[])[] | null;
  /** "building" has it drawn as a volume. */
  readonly footprintKind?: string | null;
  /** Metres. */
  readonly buildingHeight?: number | null;
  /** Whether the outline was made up. */
  readonly synthesized?: boolean;
  readonly path?: readonly Place[] | null;
  /** An arrow's head. */
  readonly to?: Place | null;
}

type Shape = Entity.ConstructorOptions;

const BUILDING = { usualHeightM: 25, leastHeightM: 18, above: 24, below: 3, outlinePoints: 14 } as const;
/** A mark's ring grows with the camera's height, so that it keeps its size on the screen. */
const RING = { perCameraMetre: 0.03, leastM: 14, mostM: 170, unknownCameraM: 1000 } as const;

/** What the engine is to draw for an annotation. `standing` are shapes that are no ground to stand on. */
export function annotationShapes(spec: DrawnAnnotation, viewer: GlobeViewer, standing: object[]): Shape[] {
  const ring = realPlaces(spec.ring);
  if (ring.length >= 3) {
    return spec.footprintKind === 'building' ? buildingShapes(spec, ring, viewer, standing) : areaShapes(spec, ring);
  }
  if (isRoute(spec)) {
    const line = realPlaces(spec.path.map(toLonLat));
    const material = new FlowMaterialProperty(annotationColor(spec.color), () => clamp(spec.alpha ?? 1, 0, 1));
    return line.length < 2 ? [] : [groundLine(line, 9, material)];
  }
  const anchor = toLonLat(spec.anchor);
  if (!isRealPlace(anchor)) return [];
  if (spec.type === 'arrow' && spec.to && isRealPlace(toLonLat(spec.to))) {
    return [groundLine([anchor, toLonLat(spec.to)], 16, new PolylineArrowMaterialProperty(tint(spec, 0.95)))];
  }
  return markShapes(spec, anchor, viewer);
}

export function isBuilding(spec: DrawnAnnotation): boolean {
  return spec.footprintKind === 'building' && realPlaces(spec.ring).length >= 3;
}

export function isRoute(spec: DrawnAnnotation): spec is DrawnAnnotation & { path: readonly Place[] } {
  const isArea = (spec.ring?.length ?? 0) >= 3;
  return !isArea && spec.type === 'route' && (spec.path?.length ?? 0) >= 2;
}

/** From where to where a building's volume reaches, over the ground as it is drawn now. */
export function buildingReach(spec: DrawnAnnotation, { scene }: GlobeViewer, standing: object[]) {
  const heightM = spec.buildingHeight || BUILDING.usualHeightM;
  const anchorM = spec.anchor.height;
  const baseM =
    estimateFootprintBaseHeight(scene, realPlaces(spec.ring), standing) ??
    (Number.isFinite(anchorM) ? anchorM! - heightM : 0);
  return {
    height: baseM - BUILDING.below,
    extrudedHeight: baseM + Math.max(BUILDING.leastHeightM, heightM) + BUILDING.above,
  };
}

function buildingShapes(
  spec: DrawnAnnotation,
  ring: readonly LonLat[],
  viewer: GlobeViewer,
  standing: object[],
): Shape[] {
  const outline = expandFootprint(ring);
  const volume = { ...buildingReach(spec, viewer, standing), classificationType: ANNOTATION_CLASSIFICATION };
  return [
    { polygon: { ...volume, hierarchy: hierarchy([outline]), material: fill(spec, 0.45) } },
    {
      polygon: {
        ...volume,
        hierarchy: hierarchy([thinRing(outline, BUILDING.outlinePoints)]),
        fill: false,
        outline: true,
        outlineColor: tint(spec, 0.32, { pulsing: true }),
      },
    },
    groundLine(outline, 3, new PolylineGlowMaterialProperty({ glowPower: 0.25, color: tint(spec, 0.7) })),
  ];
}

function areaShapes(spec: DrawnAnnotation, ring: readonly LonLat[]): Shape[] {
  const polygons = spec.polygons?.length ? spec.polygons : [[ring]];
  return polygons.flatMap((polygon) => {
    const [outer, ...holes] = polygon.map(realPlaces);
    if (!outer || outer.length < 3) return [];
    const rings = [outer, ...holes.filter((hole) => hole.length >= 3)];
    const area: Shape = {
      polygon: {
        hierarchy: hierarchy(rings),
        material: fill(spec, spec.synthesized ? 0.1 : 0.2),
        classificationType: ANNOTATION_CLASSIFICATION,
      },
    };
    return [area, ...rings.map((line) => groundLine(closed(line), 6, areaLine(spec)))];
  });
}

function areaLine(spec: DrawnAnnotation): MaterialProperty {
  return spec.synthesized
    ? new PolylineDashMaterialProperty({ color: tint(spec, 0.95), dashLength: 24 })
    : new PolylineGlowMaterialProperty({ glowPower: 0.35, color: tint(spec, 1) });
}

function markShapes(spec: DrawnAnnotation, [lon, lat]: LonLat, { camera }: GlobeViewer): Shape[] {
  const position = Cartesian3.fromDegrees(lon, lat, finite(spec.anchor.height) ?? 0);
  const isLabel = spec.type === 'label';
  const radiusM = () => {
    const cameraM = finite(camera.positionCartographic?.height) ?? RING.unknownCameraM;
    return clamp(RING.perCameraMetre * cameraM, RING.leastM, RING.mostM);
  };
  const ring: Shape = {
    position,
    ellipse: {
      semiMajorAxis: RING.mostM,
      semiMinorAxis: RING.mostM,
      material: new DiscMaterialProperty(tint(spec, 0.38, { pulsing: true }), () => radiusM() / RING.mostM),
      classificationType: ANNOTATION_CLASSIFICATION,
    },
  };
  const dot: Shape = {
    position,
    point: {
      pixelSize: isLabel ? 8 : 14,
      color: tint(spec, 1),
      outlineColor: tint(spec, 0.95, { base: Color.WHITE }),
      outlineWidth: 3,
      heightReference: ANNOTATION_HEIGHT_REFERENCE,
      disableDepthTestDistance: upToHorizon(camera),
    },
  };
  return isLabel ? [dot] : [ring, dot];
}

function groundLine(line: readonly LonLat[], width: number, material: MaterialProperty): Shape {
  return {
    polyline: {
      positions: positionsOf(line),
      width,
      material,
      clampToGround: true,
      classificationType: ANNOTATION_CLASSIFICATION,
    },
  };
}

function hierarchy([outer, ...holes]: readonly (readonly LonLat[])[]): PolygonHierarchy {
  return new PolygonHierarchy(
    positionsOf(outer!),
    holes.map((hole) => new PolygonHierarchy(positionsOf(hole))),
  );
}

function toLonLat({ lon, lat }: Place): LonLat {
  return [lon, lat];
}

function closed(ring: readonly LonLat[]): readonly LonLat[] {
  const [first, last] = [ring[0]!, ring.at(-1)!];
  return first[0] === last[0] && first[1] === last[1] ? ring : [...ring, first];
}

function realPlaces(line: readonly LonLat[] | null | undefined): readonly LonLat[] {
  return line?.filter(isRealPlace) ?? [];
}

function isRealPlace([lon, lat]: LonLat): boolean {
  return Number.isFinite(lon) && Number.isFinite(lat);
}

function finite(value: number | null | undefined): number | undefined {
  return Number.isFinite(value) ? value! : undefined;
}

/** For a point's `disableDepthTestDistance`: it shows in front of hills and houses, but not of the whole Earth. */
export function upToHorizon(camera: Camera): Property {
  return new CallbackProperty(() => {
    const above = Math.max(0, camera.positionCartographic.height);
    return Math.sqrt(above * (2 * Ellipsoid.WGS84.maximumRadius + above));
  }, false);
}
