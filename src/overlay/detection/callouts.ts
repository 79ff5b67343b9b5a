import { keyholeLabelAlphaFromGeometry } from '../keyhole.ts';
import type { CohortRank } from '../labels/candidateHeap.ts';
import type { LabelCandidate, LabelPlacement } from '../labels/labelArbiter.ts';
import { measureTrackLabel, rectIntersectsAny } from '../labels/labelKit.ts';
import type { OverlayFrameContext } from '../world/paintLanes.ts';

/** An object on the screen that competes for a callout. Filled anew in every frame. */
export interface Sighting extends CohortRank {
  layerId: string;
  sourceId: string | number;
  x: number;
  y: number;
  halfWidth: number;
  halfHeight: number;
  color: string;
  sonarFactor: number;
  primary: string;
  micro: string;
}

export interface CalloutPlacement extends LabelPlacement {
  leadFromX: number;
  leadFromY: number;
  leadToX: number;
  leadToY: number;
  /** At the middle of the card. */
  keyholeAlpha: number;
}

/** In order of preference, with the side of the bracket on which the card stands. */
const CORNERS = [
  { corner: 'NE', toRight: 1, down: -1 },
  { corner: 'NW', toRight: -1, down: -1 },
  { corner: 'SE', toRight: 1, down: 1 },
  { corner: 'SW', toRight: -1, down: 1 },
] as const;
const GAP_X_PX = 8;
const GAP_Y_PX = 12;
const MARGIN_PX = 4;

export function labelCandidateKey(layerId: string, sourceId: string | number): string {
  return `${layerId}:${sourceId}`;
}

/** The card of one object, with the places that it may take. It is kept for as long as the card competes or shows. */
export class Callout implements LabelCandidate {
  readonly key: string;
  readonly layerId: string;
  readonly sourceId: string | number;
  readonly placements: CalloutPlacement[] = [];
  priority = 0;
  screenX = 0;
  screenY = 0;
  centerDistance = 0;
  keyholeAlpha = 0;
  color = '';
  sonarFactor = 1;
  primary = '';
  micro = '';
  /** Where the texts stand within the card. */
  size = measureTrackLabel('', '', 0);

  readonly #corners: CalloutPlacement[] = CORNERS.map(({ corner }) => ({
    corner,
    rect: { x: 0, y: 0, w: 0, h: 0 },
    leadFromX: 0,
    leadFromY: 0,
    leadToX: 0,
    leadToY: 0,
    keyholeAlpha: 0,
  }));

  constructor(layerId: string, sourceId: string | number) {
    this.key = labelCandidateKey(layerId, sourceId);
    this.layerId = layerId;
    this.sourceId = sourceId;
  }

  /** Moves to where the object is now. False when the card fits nowhere. */
  follow(sighting: Sighting, frame: OverlayFrameContext, digitWidthPx: number): boolean {
    const { primary, micro } = sighting;
    if (primary !== this.primary || micro !== this.micro) this.size = measureTrackLabel(primary, micro, digitWidthPx);
    this.primary = primary;
    this.micro = micro;
    this.priority = sighting.cohortPriority;
    this.screenX = sighting.x;
    this.screenY = sighting.y;
    this.color = sighting.color;
    this.sonarFactor = sighting.sonarFactor;
    this.#place(sighting, frame);
    return this.placements.length > 0;
  }

  #place({ x, y, halfWidth, halfHeight }: Sighting, { width, height, keyhole, uiRects }: OverlayFrameContext): void {
    const { w, h } = this.size;
    this.placements.length = 0;
    this.keyholeAlpha = 0;
    this.centerDistance = Number.POSITIVE_INFINITY;
    for (let side = 0; side < CORNERS.length; side += 1) {
      const { toRight, down } = CORNERS[side]!;
      const placement = this.#corners[side]!;
      const { rect } = placement;
      placement.leadFromX = x + toRight * halfWidth;
      placement.leadFromY = y + down * halfHeight;
      placement.leadToX = placement.leadFromX + toRight * GAP_X_PX;
      placement.leadToY = placement.leadFromY + down * GAP_Y_PX;
      rect.x = placement.leadToX - (toRight < 0 ? w : 0);
      rect.y = placement.leadToY - (down < 0 ? h : 0);
      rect.w = w;
      rect.h = h;
      const centerX = rect.x + w / 2;
      const centerY = rect.y + h / 2;
      placement.keyholeAlpha = keyholeLabelAlphaFromGeometry(centerX, centerY, keyhole);

      const room = Math.min(rect.x, rect.y, width - rect.x - w, height - rect.y - h);
      if (room < MARGIN_PX || placement.keyholeAlpha <= 0 || rectIntersectsAny(rect, uiRects)) continue;
      this.placements.push(placement);
      this.keyholeAlpha = Math.max(this.keyholeAlpha, placement.keyholeAlpha);
      const distance = Math.sqrt((centerX - keyhole.centerX) ** 2 + (centerY - keyhole.centerY) ** 2);
      this.centerDistance = Math.min(this.centerDistance, distance);
    }
  }
}
