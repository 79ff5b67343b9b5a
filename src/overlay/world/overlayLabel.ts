import { clamp } from '../../lib/clamp.ts';
import { smoothstep } from '../../lib/smoothstep.ts';
import { type KeyholeGeometry, keyholeLabelAlphaFromGeometry } from '../keyhole.ts';
import { type CohortRank, overlayCohortHash } from '../labels/candidateHeap.ts';
import type { LabelArbiter } from '../labels/labelArbiter.ts';
import type { LabelRect } from '../labels/labelGrid.ts';
import type { LabelCandidate, LabelPlacement } from '../labels/labelState.ts';
import type { StyleLens } from '../styleLens.ts';
import type { AltitudeScale, DistanceScale } from '../worldOverlayEntry.ts';
import { type CardLayout, measureCard, type TextWidths } from './cardLayout.ts';
import type { Horizon, Point } from './horizon.ts';
import type { SettledEntry } from './settledEntry.ts';

/** Smaller text can't be read on the map, so distance shrinks it no further. */
const MIN_READABLE_SCALE = 0.85;

/** Beyond the padding around the view. */
const EDGE_FADE_PX = 24;

export type Side = 'above' | 'below' | 'right' | 'left';

export interface OverlayPlacement extends LabelPlacement {
  corner: Side;
  /** The card alone; `rect` also holds its leader, which nothing may touch either. */
  box: LabelRect;
}

/** What a label asks of the source it came from. */
export interface LabelSource {
  readonly isShown: boolean;
  readonly options: { readonly alpha: number; readonly visible: boolean };
  /** By entry id. */
  readonly labels: ReadonlyMap<string, OverlayLabel>;
}

/** What a frame looks at, and how. Sizes in CSS pixels of the globe's canvas. */
export interface OverlayView {
  width: number;
  height: number;
  /** From the world to clip space, column by column. */
  matrix: ArrayLike<number>;
  lens: StyleLens;
  camera: Point;
  cameraHeightM: number;
  horizon: Horizon;
  keyhole: KeyholeGeometry;
  widths: TextWidths;
  /** Grows when texts have to be measured anew. */
  fontRevision: number;
}

/**
 * An entry on its way to the screen. Kept from frame to frame, and from one publication to the next, so that a frame
 * makes no new objects and a label keeps its place when its text changes.
 */
export class OverlayLabel implements LabelCandidate, CohortRank {
  readonly key: string;
  readonly layerId: string;
  readonly sourceId: string;
  readonly source: LabelSource;
  entry: SettledEntry;

  readonly cohortBand = 0;
  readonly cohortHash: number;
  readonly cohortSourceId: string;

  // Numbers start as fractions: a field that starts at 0 is stored as a whole number, and each later fraction would cost
  // the browser a new object.

  /** The anchor on the screen. */
  screenX = 0.5;
  screenY = 0.5;
  /** Everything that dims the label, but its fades in time and the keyhole. */
  alpha = 0.5;
  /** Below 1 it is about to leave the view, or to go behind the horizon. */
  clearance = 0.5;
  scale = 0.5;
  distanceM = 0.5;
  leaderProgress = 0.5;
  contentAlpha = 0.5;

  layout: CardLayout | null = null;
  #layoutEntry: SettledEntry | null = null;
  #layoutFonts = -1;
  /** How far the leader starts from the anchor. */
  leaderOffset = 0.5;
  placements: OverlayPlacement[] = [];
  keyholeAlpha = 0.5;
  centerDistance = 0.5;

  // What follows is kept by the arrangement.
  /** Where it is painted, and how strongly. */
  placement: OverlayPlacement | null = null;
  paintAlpha = 0.5;
  /** How strongly it was painted in the end. */
  paintedAlpha = 0.5;
  /** The side it was shown on last. */
  side: Side | null = null;
  phase: 'arriving' | 'staying' | 'leaving' = 'arriving';
  /** Falls to 0 as another label comes too close, and rises again in time. */
  presence = 1;
  arbiter: LabelArbiter<OverlayLabel> | null = null;
  /** The frames in which it was looked at and shown last. */
  locatedIn = -1;
  isLocated = false;
  shownIn = -1;

  constructor(entry: SettledEntry, source: LabelSource) {
    this.key = entry.key;
    this.layerId = entry.source;
    this.sourceId = entry.id;
    this.source = source;
    this.entry = entry;
    this.cohortHash = overlayCohortHash(entry.source, entry.id);
    this.cohortSourceId = entry.id;
  }

  get priority(): number {
    return this.entry.priority;
  }

  get cohortPriority(): number {
    return this.entry.priority;
  }

  get stateless(): boolean {
    return this.entry.stateless;
  }

  /** Finds the anchor on the screen; false when nothing of the label would show. */
  locate(view: OverlayView): boolean {
    const { entry, source } = this;
    if (!hasPicture(entry)) return false;
    const position = typeof entry.position === 'function' ? entry.position() : entry.position;
    if (!position) return false;
    const { x, y, z } = position;
    const m = view.matrix;
    const w = m[3]! * x + m[7]! * y + m[11]! * z + m[15]!;
    if (!(w > 0)) return false;
    const right = (m[0]! * x + m[4]! * y + m[8]! * z + m[12]!) / w;
    const up = (m[1]! * x + m[5]! * y + m[9]! * z + m[13]!) / w;
    const half = 0.5 * view.lens.shrinkAt(right, up);
    const screenX = (0.5 + right * half) * view.width;
    const screenY = (0.5 - up * half) * view.height;
    const outside = Math.max(-screenX, screenX - view.width, -screenY, screenY - view.height);
    const inView = clamp(1 - (outside - entry.viewportPadding) / EDGE_FADE_PX, 0, 1);
    if (!(inView > 0)) return false;
    if (entry.safeTopRatio > 0 && !(entry.pinned && entry.pinnedBypassesSafeTop)) {
      if (screenY < Math.min(entry.safeTopMaxPx, view.height * entry.safeTopRatio)) return false;
    }
    const clearance = entry.horizonCull ? inView * view.horizon.clearance(entry.cullPosition ?? position) : inView;
    if (clearance === 0) return false;

    const distanceM = length(x - view.camera.x, y - view.camera.y, z - view.camera.z);
    let alpha = clearance * distanceFade(entry, distanceM) * altitudeFade(entry, view.cameraHeightM);
    alpha *= source.options.alpha * current(entry.sourceAlpha, 1) * entry.temporalAlpha;
    let scale = entry.distanceScale ? distanceScaleAt(entry.distanceScale, distanceM) : 1;
    if (entry.altitudeScale) scale *= altitudeScaleAt(entry.altitudeScale, view.cameraHeightM);
    if (scale > 0 && entry.variant !== 'thumbnail') scale = Math.max(scale, MIN_READABLE_SCALE);
    scale *= current(entry.presentationScale, Number.POSITIVE_INFINITY);
    if (!(alpha > 0) || !(scale > 0)) return false;

    this.screenX = screenX;
    this.screenY = screenY;
    this.clearance = clearance;
    this.alpha = alpha;
    this.scale = scale;
    this.distanceM = distanceM;
    this.leaderProgress = current(entry.leaderProgress, 1);
    this.contentAlpha = current(entry.contentAlpha, 1);
    return true;
  }

  /** Measures the box and lists the places where it may go. */
  arrange(view: OverlayView): void {
    const { entry, screenX, screenY, scale } = this;
    if (this.#layoutEntry !== entry || this.#layoutFonts !== view.fontRevision) {
      this.layout = measureCard(entry, view.widths);
      this.#layoutEntry = entry;
      this.#layoutFonts = view.fontRevision;
    }
    const w = this.layout!.w * scale;
    const h = this.layout!.h * scale;
    let gap = entry.gapPx;
    this.leaderOffset = entry.leaderOffsetPx;
    if (entry.anchorRadiusPx > 0) {
      const radius =
        entry.anchorRadiusPx * (entry.anchorRadiusScale ? distanceScaleAt(entry.anchorRadiusScale, this.distanceM) : 1);
      gap = radius + Math.max(entry.minAnchorGapPx, radius + entry.anchorGapPaddingPx);
      this.leaderOffset = radius;
    }

    const fitsAbove = screenY - gap - h >= 4;
    const sides = sidesToTry(entry.placement, entry.verticalOnly, fitsAbove);
    while (this.placements.length < sides.length) {
      this.placements.push({ corner: 'above', rect: emptyRect(), box: emptyRect() });
    }
    this.placements.length = sides.length;
    const margin = entry.viewportMargin;
    const farRight = Math.max(margin, view.width - w - margin);
    const farDown = Math.max(margin, view.height - h - margin);
    let nearest = Number.POSITIVE_INFINITY;
    for (let index = 0; index < sides.length; index += 1) {
      const side = sides[index]!;
      const placement = this.placements[index]!;
      const { rect, box } = placement;
      placement.corner = side;
      const x = side === 'right' ? screenX + gap : side === 'left' ? screenX - gap - w : screenX - w / 2;
      const y = side === 'above' ? screenY - gap - h : side === 'below' ? screenY + gap : screenY - h / 2;
      box.x = Math.round(clamp(x, margin, farRight));
      box.y = Math.round(clamp(y, margin, farDown));
      box.w = w;
      box.h = h;
      const lead = gap - this.leaderOffset;
      rect.x = side === 'right' ? box.x - lead : box.x;
      rect.y = side === 'below' ? box.y - lead : box.y;
      rect.w = side === 'right' || side === 'left' ? w + lead : w;
      rect.h = side === 'above' || side === 'below' ? h + lead : h;
      const centerX = box.x + w / 2;
      const centerY = box.y + h / 2;
      const distance = length(centerX - view.keyhole.centerX, centerY - view.keyhole.centerY, 0);
      if (distance >= nearest) continue;
      nearest = distance;
      this.keyholeAlpha = keyholeAlphaAt(entry, centerX, centerY, view.keyhole);
    }
    this.centerDistance = nearest;
  }
}

/** A card that waits for its picture isn't shown yet, unless it is pinned. */
function hasPicture({ requireImage, pinned, image }: SettledEntry): boolean {
  if (!requireImage || pinned) return true;
  return image !== null && (!('stamp' in image) || (image.stamp > 0 && Boolean(image.frame)));
}

/** What was chosen shows wherever it is; all else fades with the keyhole's edge. */
export function keyholeAlphaAt(entry: SettledEntry, x: number, y: number, keyhole: KeyholeGeometry): number {
  return entry.edgeFade === 'none' || entry.isProtected ? 1 : keyholeLabelAlphaFromGeometry(x, y, keyhole);
}

/** `Math.hypot` leaves garbage with every call. */
function length(x: number, y: number, z: number): number {
  return Math.sqrt(x * x + y * y + z * z);
}

function emptyRect(): LabelRect {
  return { x: 0.5, y: 0.5, w: 0.5, h: 0.5 };
}

const ALL_SIDES: Readonly<Record<Side, readonly Side[]>> = {
  above: ['above', 'below', 'right', 'left'],
  below: ['below', 'above', 'right', 'left'],
  right: ['right', 'above', 'below', 'left'],
  left: ['left', 'above', 'below', 'right'],
};
const VERTICAL_SIDES: Readonly<Record<'above' | 'below', readonly Side[]>> = {
  above: ['above', 'below'],
  below: ['below', 'above'],
};

function sidesToTry(preferred: string, verticalOnly: boolean, fitsAbove: boolean): readonly Side[] {
  if (verticalOnly) {
    if (preferred === 'above' || preferred === 'below') return VERTICAL_SIDES[preferred];
    return fitsAbove ? VERTICAL_SIDES.above : VERTICAL_SIDES.below;
  }
  if (preferred === 'above' || preferred === 'below' || preferred === 'right' || preferred === 'left') {
    return ALL_SIDES[preferred];
  }
  return fitsAbove ? ALL_SIDES.above : ALL_SIDES.below;
}

/** The value now: 0 at least, `most` at most, and 1 for what is no number. */
function current(value: number | (() => number), most: number): number {
  if (typeof value !== 'function') return value;
  const now = value();
  return Number.isFinite(now) ? clamp(now, 0, most) : 1;
}

/** Full up to the start of the fade, gone from the largest distance on. */
export function distanceFade(
  { minDistance, maxDistance, distanceFadeStartRatio }: SettledEntry,
  distanceM: number,
): number {
  if (!(distanceM >= minDistance)) return 0;
  if (maxDistance === Number.POSITIVE_INFINITY) return 1;
  const end = Math.max(minDistance, maxDistance);
  if (distanceM >= end) return 0;
  const start = minDistance + (end - minDistance) * distanceFadeStartRatio;
  return distanceM <= start ? 1 : 1 - (distanceM - start) / (end - start);
}

/** Hides what is meant for a high camera from a low one, and fades the rest out as the camera rises. */
export function altitudeFade(
  { minAltitude, altitudeFadeStart, altitudeFadeEnd }: SettledEntry,
  cameraHeightM: number,
): number {
  if (!Number.isFinite(cameraHeightM)) return 1;
  if (cameraHeightM < minAltitude) return 0;
  if (altitudeFadeEnd === Number.POSITIVE_INFINITY) return 1;
  if (cameraHeightM >= altitudeFadeEnd) return 0;
  const start = Math.min(altitudeFadeStart, altitudeFadeEnd);
  return cameraHeightM <= start ? 1 : 1 - (cameraHeightM - start) / (altitudeFadeEnd - start);
}

function distanceScaleAt({ near, nearValue, far, farValue }: DistanceScale, distanceM: number): number {
  if (distanceM <= near || far <= near) return nearValue;
  if (distanceM >= far) return farValue;
  return nearValue + ((distanceM - near) / (far - near)) * (farValue - nearValue);
}

export function altitudeScaleAt(scale: AltitudeScale, cameraHeightM: number): number {
  const { fullEnd, midEnd, end, midValue, endValue, smoothToMid } = scale;
  if (!(cameraHeightM > fullEnd)) return 1;
  if (cameraHeightM >= end) return endValue;
  if (cameraHeightM > midEnd) {
    return midValue + ((cameraHeightM - midEnd) / Math.max(1, end - midEnd)) * (endValue - midValue);
  }
  const way = clamp((cameraHeightM - fullEnd) / Math.max(1, midEnd - fullEnd), 0, 1);
  return 1 + (midValue - 1) * (smoothToMid ? smoothstep(way) : way);
}
