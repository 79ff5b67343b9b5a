import { grown, LabelGrid, type LabelRect } from './labelGrid.ts';
import { isValid, type LabelCandidate } from './labelState.ts';

/** The sides of a label are kept as bits of one number. */
const MAX_PLACEMENTS = 31;

/**
 * What a solve has placed on the screen, and a crowd of equals that wait for what is left of it. Every new label has to
 * look through the whole crowd, so its numbers lie side by side.
 */
export class LabelCrowd {
  /** Labels placed in this solve. */
  placedCount = 0;
  /** One bit per placement that is still free. */
  free = new Int32Array(0);

  readonly #grid = new LabelGrid();
  #gapPx = 0;
  #placedAnchors = new Float64Array(512);

  #waiting: readonly { readonly candidate: LabelCandidate }[] = [];
  /** Who still waits, in the given order. */
  #order = new Uint32Array(0);
  #left = 0;
  /** Left, top, right and bottom around the free placements. */
  #boxes = new Float64Array(0);
  #anchors = new Float64Array(0);
  /** Squared distance to the nearest placed anchor. */
  #spread = new Float64Array(0);

  /** Starts a solve. New labels keep `gapPx` away from each other and from what is taken. */
  clear(taken: readonly LabelRect[], gapPx: number): void {
    this.placedCount = 0;
    this.#left = 0;
    this.#gapPx = gapPx;
    this.#grid.clear();
    for (const rect of taken) this.#grid.add(rect);
  }

  hasRoom(rect: LabelRect, gapPx: number): boolean {
    return this.#grid.hasRoom(rect, gapPx);
  }

  place(candidate: LabelCandidate, rect: LabelRect): void {
    const at = 2 * this.placedCount;
    if (at === this.#placedAnchors.length) this.#placedAnchors = grown(this.#placedAnchors);
    this.#placedAnchors[at] = anchorX(candidate);
    this.#placedAnchors[at + 1] = anchorY(candidate);
    this.placedCount += 1;
    this.#grid.add(rect);
    this.#thinOut(rect);
  }

  /** Makes the first `count` of these the crowd. */
  gather(waiting: readonly { readonly candidate: LabelCandidate }[], count: number): void {
    this.#waiting = waiting;
    this.#reserve(count);
    this.#left = 0;
    for (let index = 0; index < count; index += 1) {
      if (!this.#findFreePlacements(waiting[index]!.candidate, index)) continue;
      this.#order[this.#left] = index;
      this.#left += 1;
    }
  }

  /** The one farthest from all placed labels, or -1 when none has a free place. */
  farthest(): number {
    let best = -1;
    let distance = Number.NEGATIVE_INFINITY;
    for (let at = 0; at < this.#left; at += 1) {
      const index = this.#order[at]!;
      if (this.free[index] === 0 || !(this.#spread[index]! > distance)) continue;
      best = index;
      distance = this.#spread[index]!;
    }
    return best;
  }

  /** Lets go whoever has no free place beside the latest label, and measures how far the others are from it. */
  #thinOut({ x, y, w, h }: LabelRect): void {
    const boxes = this.#boxes;
    const left = x - this.#gapPx;
    const top = y - this.#gapPx;
    const right = x + w + this.#gapPx;
    const bottom = y + h + this.#gapPx;
    const latestX = this.#placedAnchors[2 * this.placedCount - 2]!;
    const latestY = this.#placedAnchors[2 * this.placedCount - 1]!;
    let kept = 0;
    for (let at = 0; at < this.#left; at += 1) {
      const index = this.#order[at]!;
      const box = 4 * index;
      if (boxes[box]! < right && boxes[box + 2]! > left && boxes[box + 1]! < bottom && boxes[box + 3]! > top) {
        const { placements } = this.#waiting[index]!.candidate;
        for (let side = 0; side < placements.length && side < MAX_PLACEMENTS; side += 1) {
          const { rect } = placements[side]!;
          if (rect.x < right && rect.x + rect.w > left && rect.y < bottom && rect.y + rect.h > top) {
            this.free[index]! &= ~(1 << side);
          }
        }
      }
      if (this.free[index] === 0) continue;
      const distance = squaredDistance(this.#anchors[2 * index]! - latestX, this.#anchors[2 * index + 1]! - latestY);
      if (distance < this.#spread[index]!) this.#spread[index] = distance;
      this.#order[kept] = index;
      kept += 1;
    }
    this.#left = kept;
  }

  /** Notes the free places of a candidate, the box around them and its distance to the placed labels. */
  #findFreePlacements(candidate: LabelCandidate, index: number): boolean {
    const { placements } = candidate;
    let sides = 0;
    let left = Number.POSITIVE_INFINITY;
    let top = Number.POSITIVE_INFINITY;
    let right = Number.NEGATIVE_INFINITY;
    let bottom = Number.NEGATIVE_INFINITY;
    for (let side = 0; side < placements.length && side < MAX_PLACEMENTS; side += 1) {
      const { rect } = placements[side]!;
      if (!isValid(rect) || !this.hasRoom(rect, this.#gapPx)) continue;
      sides |= 1 << side;
      left = Math.min(left, rect.x);
      top = Math.min(top, rect.y);
      right = Math.max(right, rect.x + rect.w);
      bottom = Math.max(bottom, rect.y + rect.h);
    }
    this.free[index] = sides;
    if (sides === 0) return false;
    this.#boxes[4 * index] = left;
    this.#boxes[4 * index + 1] = top;
    this.#boxes[4 * index + 2] = right;
    this.#boxes[4 * index + 3] = bottom;
    const x = anchorX(candidate);
    const y = anchorY(candidate);
    this.#anchors[2 * index] = x;
    this.#anchors[2 * index + 1] = y;
    let nearest = Number.POSITIVE_INFINITY;
    for (let at = 0; at < 2 * this.placedCount; at += 2) {
      const distance = squaredDistance(x - this.#placedAnchors[at]!, y - this.#placedAnchors[at + 1]!);
      if (distance < nearest) nearest = distance;
    }
    this.#spread[index] = nearest;
    return true;
  }

  #reserve(count: number): void {
    if (count <= this.#order.length) return;
    const size = Math.max(256, 2 * count);
    this.free = new Int32Array(size);
    this.#order = new Uint32Array(size);
    this.#boxes = new Float64Array(4 * size);
    this.#anchors = new Float64Array(2 * size);
    this.#spread = new Float64Array(size);
  }
}

function anchorX({ screenX, placements }: LabelCandidate): number {
  return screenX ?? placements[0]?.leadFromX ?? Number.NaN;
}

function anchorY({ screenY, placements }: LabelCandidate): number {
  return screenY ?? placements[0]?.leadFromY ?? Number.NaN;
}

function squaredDistance(dx: number, dy: number): number {
  return dx * dx + dy * dy;
}
