import { clamp } from '../../lib/clamp.ts';
import { OVERLAY_CARD_STYLE } from '../labels/cardStyles.ts';
import {
  type AltitudeScale,
  type DistanceScale,
  type OverlayVariant,
  type PaintLane,
  WORLD_OVERLAY_PAINT_LANES,
  type WorldOverlayEntry,
} from '../worldOverlayEntry.ts';
import type { Point } from './horizon.ts';

type KeptAsGiven = 'paintLane' | 'cardStyle' | Extract<keyof WorldOverlayEntry, `thumbnail${string}`>;

/** An entry with every field settled, so that painting asks no questions. */
export interface SettledEntry
  extends Readonly<Required<Omit<WorldOverlayEntry, KeptAsGiven | 'alpha'>>>,
    Readonly<Pick<WorldOverlayEntry, KeptAsGiven>> {
  /** The source that published it. */
  readonly source: string;
  readonly key: string;
  /** Its lane's place in the paint order. */
  readonly lane: number;
  /** Shown without asking the arbiter. */
  readonly isProtected: boolean;
  /** The title as a thumbnail writes it. */
  readonly thumbnailTitle: string;
}

const COLLISION_GROUPS: Readonly<Record<OverlayVariant, string>> = {
  label: 'ambient-label',
  track: 'ambient-track',
  tracked: 'ambient-track',
  card: 'ambient-card',
  thumbnail: 'ambient-card',
  selected: 'ambient-card',
};

/** Names an entry across all sources. */
function overlayKey(sourceId: string, entryId: string): string {
  return `${sourceId}\0${entryId}`;
}

export function requireSourceId(sourceId: unknown): string {
  const id = typeof sourceId === 'string' ? sourceId.trim() : '';
  if (!id) throw new TypeError('WorldOverlay sourceId must be a non-empty string');
  return id;
}

/** Checks what a layer publishes, once, and fills in what it left out. */
export function normalizeOverlayEntry(sourceId: string, given: WorldOverlayEntry): SettledEntry {
  const source = requireSourceId(sourceId);
  if (typeof given !== 'object' || given === null) throw new TypeError('WorldOverlay entry must be an object');
  const id = typeof given.id === 'string' ? given.id.trim() : '';
  if (!id) throw new TypeError('WorldOverlay entry.id must be a non-empty string');
  if (typeof given.position !== 'function' && !isPoint(given.position)) {
    throw new TypeError(`WorldOverlay entry ${source}:${id} requires a Cartesian position or getter`);
  }
  const variant = given.variant ?? 'label';
  if (!Object.hasOwn(COLLISION_GROUPS, variant)) throw new TypeError(`Unsupported WorldOverlay variant: ${variant}`);

  const title = String(given.title ?? '');
  const lane = paintLaneForOverlayEntry(given);
  return {
    id,
    source,
    key: overlayKey(source, id),
    lane,
    isProtected: Boolean(
      given.selected ||
        given.pinned ||
        given.protected ||
        given.tracked ||
        variant === 'tracked' ||
        lane >= SELECTED_LANE,
    ),
    position: given.position,
    cullPosition: isPoint(given.cullPosition) ? { ...pointOf(given.cullPosition) } : null,
    variant,
    title,
    thumbnailTitle: variant === 'thumbnail' ? cutTitle(title.toUpperCase(), given.thumbnailTitleChars) : '',
    details: Array.isArray(given.details) ? given.details.map(String) : [],
    accent: given.accent || OVERLAY_CARD_STYLE.accent,
    paintLane: given.paintLane,
    priority: number(given.priority, 0),
    selected: given.selected === true,
    pinned: given.pinned === true,
    protected: given.protected === true,
    tracked: given.tracked === true || variant === 'tracked',
    active: given.active === true,
    interactive: given.interactive === true,
    anchorDot: given.anchorDot === true,
    verticalOnly: given.verticalOnly === true,
    stateless: given.stateless === true,
    requireImage: given.requireImage === true,
    pinnedBypassesSafeTop: given.pinnedBypassesSafeTop === true,
    collisionGroup: given.collisionGroup ? String(given.collisionGroup) : COLLISION_GROUPS[variant],
    zIndex: number(given.zIndex, 10 * lane),
    accessibilityLabel: String(given.accessibilityLabel ?? '').trim(),
    activate: typeof given.activate === 'function' ? given.activate : null,
    minDistance: length(given.minDistance, 0),
    maxDistance: length(given.maxDistance, Number.POSITIVE_INFINITY),
    distanceFadeStartRatio: share(given.distanceFadeStartRatio, 0.7),
    distanceScale: normalizeDistanceScale(given.distanceScale),
    altitudeScale: normalizeAltitudeScale(given.altitudeScale),
    minAltitude: number(given.minAltitude, Number.NEGATIVE_INFINITY),
    altitudeFadeStart: number(given.altitudeFadeStart, Number.POSITIVE_INFINITY),
    altitudeFadeEnd: number(given.altitudeFadeEnd, Number.POSITIVE_INFINITY),
    edgeFade: given.edgeFade === false || given.edgeFade === 'none' ? 'none' : 'keyhole',
    horizonCull: given.horizonCull !== false,
    terrainOcclusion: given.terrainOcclusion === true,
    sourceAlpha: dynamic(given.sourceAlpha ?? given.alpha, (value) => share(value, 1)),
    temporalAlpha: share(given.temporalAlpha, 1),
    presentationScale: dynamic(given.presentationScale, (value) => Math.max(0, number(value, 1) || 1)),
    leaderProgress: dynamic(given.leaderProgress, (value) => share(value, 1)),
    contentAlpha: dynamic(given.contentAlpha, (value) => share(value, 1)),
    leaderStyle: given.leaderStyle === 'elbow' ? 'elbow' : 'straight',
    gapPx: length(given.gapPx, 12),
    leaderOffsetPx: length(given.leaderOffsetPx, 0),
    leaderAnimationMs: length(given.leaderAnimationMs, 0),
    leaderAnimationStartedAt: number(given.leaderAnimationStartedAt, 0),
    leaderDrawRatio: clamp(number(given.leaderDrawRatio, 0.68), 0.1, 0.9),
    anchorRadiusPx: length(given.anchorRadiusPx, 0),
    anchorRadiusScale: normalizeDistanceScale(given.anchorRadiusScale),
    minAnchorGapPx: length(given.minAnchorGapPx, 0),
    anchorGapPaddingPx: length(given.anchorGapPaddingPx, 0),
    minAnchorSeparationPx: length(given.minAnchorSeparationPx, 0),
    viewportMargin: length(given.viewportMargin, 4),
    viewportPadding: length(given.viewportPadding, 64),
    safeTopRatio: length(given.safeTopRatio, 0),
    safeTopMaxPx: length(given.safeTopMaxPx, Number.POSITIVE_INFINITY),
    placement: String(given.placement ?? 'auto'),
    cardStyle: given.cardStyle,
    image: given.image ?? null,
    metadata: given.metadata ?? null,
    thumbnailWidth: given.thumbnailWidth,
    thumbnailHeight: given.thumbnailHeight,
    thumbnailPadX: given.thumbnailPadX,
    thumbnailPadTop: given.thumbnailPadTop,
    thumbnailPadBottom: given.thumbnailPadBottom,
    thumbnailTitleGap: given.thumbnailTitleGap,
    thumbnailTitleHeight: given.thumbnailTitleHeight,
    thumbnailTitleChars: given.thumbnailTitleChars,
    thumbnailBackground: given.thumbnailBackground,
    thumbnailTitleColor: given.thumbnailTitleColor,
    thumbnailTitleFont: given.thumbnailTitleFont,
    thumbnailLeaderColor: given.thumbnailLeaderColor,
    thumbnailRuleColor: given.thumbnailRuleColor,
    thumbnailRuleHeight: given.thumbnailRuleHeight,
    thumbnailRadius: given.thumbnailRadius,
  };
}

const SELECTED_LANE = WORLD_OVERLAY_PAINT_LANES.indexOf('selected');

/** The place of the entry's lane in the paint order. */
function paintLaneForOverlayEntry({
  paintLane,
  variant,
  tracked,
  selected,
}: Pick<WorldOverlayEntry, 'paintLane' | 'variant' | 'tracked' | 'selected'>): number {
  const named = paintLane ? WORLD_OVERLAY_PAINT_LANES.indexOf(paintLane) : -1;
  if (named >= 0) return named;
  let lane: PaintLane = 'ambient-label';
  if (tracked || variant === 'tracked') lane = 'tracked';
  else if (selected || variant === 'selected') lane = 'selected';
  else if (variant === 'thumbnail') lane = 'thumbnail';
  else if (variant === 'card') lane = 'ambient-card';
  else if (variant === 'track') lane = 'ambient-track';
  return WORLD_OVERLAY_PAINT_LANES.indexOf(lane);
}

function isPoint(value: unknown): value is Point {
  const { x, y, z } = (value ?? {}) as Partial<Point>;
  return Number.isFinite(x) && Number.isFinite(y) && Number.isFinite(z);
}

function pointOf({ x, y, z }: Point): Point {
  return { x, y, z };
}

function number(value: unknown, fallback: number): number {
  return value !== undefined && Number.isFinite(Number(value)) ? Number(value) : fallback;
}

function length(value: unknown, fallback: number): number {
  return Math.max(0, number(value, fallback));
}

function share(value: unknown, fallback: number): number {
  return clamp(number(value, fallback), 0, 1);
}

/** A function is asked every frame, anything else is settled now. */
function dynamic(value: number | (() => number) | undefined, settle: (value: unknown) => number) {
  return typeof value === 'function' ? value : settle(value);
}

function cutTitle(title: string, chars: number | undefined): string {
  const most = Math.floor(Number(chars));
  return most > 0 ? title.slice(0, most) : title;
}

function normalizeDistanceScale(scale: DistanceScale | null | undefined): DistanceScale | null {
  if (!scale || ![scale.near, scale.nearValue, scale.far, scale.farValue].every(Number.isFinite)) return null;
  const near = Math.max(0, scale.near);
  return {
    near,
    nearValue: Math.max(0, scale.nearValue),
    far: Math.max(near, scale.far),
    farValue: Math.max(0, scale.farValue),
  };
}

function normalizeAltitudeScale(scale: AltitudeScale | null | undefined): AltitudeScale | null {
  if (!scale) return null;
  const { fullEnd, midEnd, end, midValue, endValue, smoothToMid } = scale;
  if (![fullEnd, midEnd, end, midValue, endValue].every(Number.isFinite)) return null;
  const from = Math.max(0, fullEnd);
  const middle = Math.max(from, midEnd);
  return {
    fullEnd: from,
    midEnd: middle,
    end: Math.max(middle, end),
    midValue: Math.max(0, midValue),
    endValue: Math.max(0, endValue),
    smoothToMid: smoothToMid === true,
  };
}
