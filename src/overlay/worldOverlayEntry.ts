import type { Cartesian3 } from '@cesium/engine';

/** Painted in this order, whatever the order of publishing. */
export const WORLD_OVERLAY_PAINT_LANES = [
  'detection',
  'ambient-label',
  'ambient-track',
  'ambient-card',
  'thumbnail',
  'selected',
  'tracked',
] as const;
export type PaintLane = (typeof WORLD_OVERLAY_PAINT_LANES)[number];

export type OverlayVariant = 'label' | 'track' | 'card' | 'thumbnail' | 'selected' | 'tracked';

type Point = Pick<Cartesian3, 'x' | 'y' | 'z'>;

/** A value by camera distance: `nearValue` up to `near`, `farValue` from `far` on, linear between. */
export interface DistanceScale {
  near: number;
  nearValue: number;
  far: number;
  farValue: number;
}

export interface AltitudeScale {
  fullEnd: number;
  midEnd: number;
  end: number;
  midValue: number;
  endValue: number;
  smoothToMid?: boolean;
}

/** One label or card at a place in the world, as a layer publishes it. Everything but `id` and `position` may be left out. */
export interface WorldOverlayEntry {
  id: string;
  /** Earth-fixed metres, or a function read afresh every frame. */
  position: Point | (() => Point | undefined);
  /** Tested against the horizon in place of `position`. */
  cullPosition?: Point | null;
  variant?: OverlayVariant;
  title?: string;
  details?: readonly string[];
  accent?: string;
  paintLane?: PaintLane;
  /** The higher, the sooner it wins its place. */
  priority?: number;
  selected?: boolean;
  pinned?: boolean;
  protected?: boolean;
  tracked?: boolean;
  active?: boolean;
  interactive?: boolean;
  anchorDot?: boolean;
  verticalOnly?: boolean;
  stateless?: boolean;
  requireImage?: boolean;
  pinnedBypassesSafeTop?: boolean;
  collisionGroup?: string;
  zIndex?: number;
  accessibilityLabel?: string;
  activate?: (() => void) | null;
  /** Camera distances in metres. */
  minDistance?: number;
  maxDistance?: number;
  distanceFadeStartRatio?: number;
  distanceScale?: DistanceScale | null;
  altitudeScale?: AltitudeScale | null;
  /** Camera heights in metres. */
  minAltitude?: number;
  altitudeFadeStart?: number;
  altitudeFadeEnd?: number;
  edgeFade?: 'keyhole' | 'none' | false;
  horizonCull?: boolean;
  terrainOcclusion?: boolean;
  sourceAlpha?: number | (() => number);
  alpha?: number | (() => number);
  presentationScale?: number | (() => number);
  leaderProgress?: number | (() => number);
  contentAlpha?: number | (() => number);
  leaderStyle?: 'elbow' | 'straight';
  temporalAlpha?: number;
  gapPx?: number;
  leaderOffsetPx?: number;
  leaderAnimationMs?: number;
  leaderAnimationStartedAt?: number;
  leaderDrawRatio?: number;
  anchorRadiusPx?: number;
  anchorRadiusScale?: DistanceScale | null;
  minAnchorGapPx?: number;
  anchorGapPaddingPx?: number;
  minAnchorSeparationPx?: number;
  viewportMargin?: number;
  viewportPadding?: number;
  safeTopRatio?: number;
  safeTopMaxPx?: number;
  placement?: string;
  cardStyle?: string;
  image?: CanvasImageSource | { frame: CanvasImageSource | null; stamp: number } | null;
  /** Carried for the publisher and returned with hit tests. */
  metadata?: unknown;
  thumbnailWidth?: number;
  thumbnailHeight?: number;
  thumbnailPadX?: number;
  thumbnailPadTop?: number;
  thumbnailPadBottom?: number;
  thumbnailTitleGap?: number;
  thumbnailTitleHeight?: number;
  thumbnailTitleChars?: number;
  thumbnailBackground?: string;
  thumbnailTitleColor?: string;
  thumbnailTitleFont?: string;
  thumbnailLeaderColor?: string;
  thumbnailRuleColor?: string;
  thumbnailRuleHeight?: number;
  thumbnailRadius?: number;
}

export interface WorldOverlaySourceOptions {
  visible?: boolean;
  hideInCockpit?: boolean;
  alpha?: number;
  /** Most entries of one collision group offered per frame. */
  cohortLimit?: number;
  /** Most entries of the source that one collision group shows at once. */
  collisionCapacity?: number;
  maxVisible?: number;
  /** The anchors move by themselves. */
  moving?: boolean;
  solveIntervalMs?: number;
}

/** What a layer needs to publish its labels and cards under its own source id. */
export interface WorldOverlayHost {
  setEntries(sourceId: string, entries: readonly WorldOverlayEntry[], options?: WorldOverlaySourceOptions): void;
  setVisible(sourceId: string, visible: boolean): void;
  clearSource(sourceId: string): boolean;
}
