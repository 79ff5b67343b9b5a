import { Cartesian2, Cartesian3, SceneTransforms } from '@cesium/engine';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { clamp } from '../../lib/clamp.ts';
import type { DistanceScale } from '../worldOverlayEntry.ts';
import { type FocusParams, mergeFocusParams } from './focusParams.ts';
import { type FocusTarget, getFocusTarget } from './focusTarget.ts';

/**
 * Dims the sprites that lie over the followed subject without being in front of it, and eases them back. Runs for every
 * sprite in every frame, so the answers are written into one shared record.
 */

/** Read it before the next call. */
export interface FocusResult {
  /** To multiply the sprite's alpha by. */
  factor: number;
  /** Worth writing. */
  changed: boolean;
  transitioning: boolean;
  /** Not back at full strength: the layer goes on with its passes. */
  active: boolean;
  /** Where the factor is heading. */
  desired: number;
}

export interface SpriteFocusInput {
  screenPosition: { readonly x: number; readonly y: number } | null | undefined;
  cameraDistance: number;
  nowMs: number;
  target?: FocusTarget | null;
  /** Half the sprite's size, in both directions. */
  spriteHalfWidthPx?: number;
}

/** Only sprites that are dimmed, or on their way, have one. */
interface SpriteState {
  factor: number;
  desired: number;
  transitionFrom: number;
  transitionStartMs: number;
  wasFarther: boolean;
}

const states = new WeakMap<object, SpriteState>();
const result: FocusResult = { factor: 1, changed: false, transitioning: false, active: false, desired: 1 };
const windowPoint = new Cartesian2();

export function advanceSpriteFocus(
  sprite: object,
  { screenPosition, cameraDistance, nowMs, target = getFocusTarget(), spriteHalfWidthPx = 0 }: SpriteFocusInput,
): FocusResult {
  const params = mergeFocusParams();
  return advance(sprite, screenPosition, cameraDistance, nowMs, target, params, spriteHalfWidthPx, spriteHalfWidthPx);
}

/** The same for a place in the world. Costs nothing while there is neither a target nor anything left to ease. */
export function advanceProjectedSpriteFocus(
  sprite: object,
  worldPosition: Cartesian3,
  scene: GlobeViewer['scene'],
  camera: GlobeViewer['camera'],
  nowMs: number,
  target: FocusTarget | null = getFocusTarget(),
  params?: Partial<FocusParams>,
  halfWidthPx = 0,
  halfHeightPx = halfWidthPx,
): FocusResult {
  if (!target && !states.has(sprite)) return neutral();
  const point = target ? SceneTransforms.worldToWindowCoordinates(scene, worldPosition, windowPoint) : null;
  const distance = Cartesian3.distance(camera.positionWC, worldPosition);
  return advance(sprite, point, distance, nowMs, target, mergeFocusParams(params), halfWidthPx, halfHeightPx);
}

function advance(
  sprite: object,
  screenPosition: SpriteFocusInput['screenPosition'],
  cameraDistance: number,
  nowMs: number,
  target: FocusTarget | null,
  params: FocusParams,
  halfWidthPx: number,
  halfHeightPx: number,
): FocusResult {
  const before = states.get(sprite);
  const desired = focusTargetEmphasis(
    screenPosition,
    cameraDistance,
    target,
    params,
    before !== undefined && before.desired < 1,
    halfWidthPx,
    halfHeightPx,
    before?.wasFarther ?? false,
  );
  if (!before && desired === 1) return neutral();

  const state = before ?? { factor: 1, desired: 1, transitionFrom: 1, transitionStartMs: nowMs, wasFarther: false };
  if (!before) states.set(sprite, state);
  if (desired !== state.desired) {
    const elapsedMs = nowMs - state.transitionStartMs;
    state.transitionFrom = smoothFocusEmphasis(state.transitionFrom, state.desired, elapsedMs, params);
    state.transitionStartMs = nowMs;
    state.desired = desired;
  }
  const { writeEpsilon, nearerBehavior, dimFloor } = params;
  const eased = smoothFocusEmphasis(state.transitionFrom, desired, nowMs - state.transitionStartMs, params);
  const arrived = Math.abs(eased - desired) <= writeEpsilon;
  const factor = arrived ? desired : eased;
  result.factor = factor;
  // The last steps of an easing are tiny. They are compared with what was written last, and the end is always written.
  result.changed = arrived ? factor !== state.factor : Math.abs(factor - state.factor) > writeEpsilon;
  result.transitioning = !arrived;
  result.active = Math.abs(factor - 1) > writeEpsilon;
  result.desired = desired;

  if (result.changed) state.factor = factor;
  state.wasFarther = nearerBehavior !== 'dim' && Math.abs(desired - dimFloor) <= writeEpsilon;
  if (arrived && desired === 1) states.delete(sprite);
  return result;
}

function neutral(): FocusResult {
  result.factor = 1;
  result.changed = false;
  result.transitioning = false;
  result.active = false;
  result.desired = 1;
  return result;
}

/** The factor that a sprite should have in the end: 1, unless it lies over the target and isn't in front of it. */
function focusTargetEmphasis(
  screenPosition: SpriteFocusInput['screenPosition'],
  cameraDistance: number,
  target: FocusTarget | null,
  params: FocusParams,
  wasDimmed: boolean,
  halfWidthPx: number,
  halfHeightPx: number,
  wasFarther: boolean,
): number {
  if (!target?.screenRect || !screenPosition || !Number.isFinite(screenPosition.x + screenPosition.y)) return 1;
  const { paddingPx, hysteresisPx, dimFloor, nearerBehavior, distanceHysteresisRatio } = params;
  const { left, right, top, bottom } = target.screenRect;
  const margin = paddingPx - target.paddingPx + (wasDimmed ? hysteresisPx : 0);
  const { x, y } = screenPosition;
  const outside =
    x < left - margin - halfWidthPx ||
    x > right + margin + halfWidthPx ||
    y < top - margin - halfHeightPx ||
    y > bottom + margin + halfHeightPx;
  if (outside) return 1;
  if (nearerBehavior === 'dim') return dimFloor;
  const threshold = target.cameraDistance * (1 + (wasFarther ? -distanceHysteresisRatio : distanceHysteresisRatio));
  if (!(cameraDistance < threshold)) return dimFloor;
  return nearerBehavior === 'allow' ? 1 : dimFloor + (1 - dimFloor) / 2;
}

/** Quick at first, then settling. Takes its time on the way back. */
export function smoothFocusEmphasis(
  from: number,
  to: number,
  elapsedMs: number,
  params?: Partial<FocusParams>,
): number {
  const { dimFloor, attackMs, releaseMs } = mergeFocusParams(params);
  const start = Number.isFinite(from) ? clamp(from, dimFloor, 1) : 1;
  const end = Number.isFinite(to) ? clamp(to, dimFloor, 1) : 1;
  const durationMs = end < start ? attackMs : releaseMs;
  if (start === end || durationMs === 0) return end;
  const left = 1 - clamp(elapsedMs / durationMs, 0, 1);
  return clamp(end - (end - start) * left ** 3, dimFloor, 1);
}

/** Whether a layer has to look at its sprites at all; `activeCount` are those still dimmed or easing. */
export function focusPassIsNeeded(target: FocusTarget | null, activeCount: number): boolean {
  return target !== null || activeCount > 0;
}

export function focusAlphaNeedsWrite(current: number | null | undefined, next: number, params?: Partial<FocusParams>) {
  return !Number.isFinite(current) || Math.abs(current! - next) > mergeFocusParams(params).writeEpsilon;
}

/** For a sprite that goes away. */
export function forgetSpriteFocus(sprite: object): void {
  states.delete(sprite);
}

/** How the engine scales billboards by distance. */
export function nearFarScalarValueAtDistance(nearFar: DistanceScale | null | undefined, distance: number): number {
  if (!nearFar || !Number.isFinite(distance)) return 1;
  const near = nearFar.near ** 2;
  const far = nearFar.far ** 2;
  if (!(far > near)) return 1;
  const t = clamp((distance ** 2 - near) / (far - near), 0, 1) ** 0.2;
  return nearFar.nearValue + (nearFar.farValue - nearFar.nearValue) * t;
}
