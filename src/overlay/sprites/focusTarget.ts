import { Cartesian2, Cartesian3, SceneTransforms } from '@cesium/engine';
import { frameNumberOf } from '../../engine/frames.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { Listeners } from '../../lib/listeners.ts';
import { type FocusParams, mergeFocusParams } from './focusParams.ts';

/** Where the followed subject stands on the screen. There is at most one. */
export interface FocusTarget {
  /** Such as "flights". */
  readonly ownerLayer: string;
  readonly id: string | number;
  /** In window pixels, with its padding. */
  readonly screenRect: { readonly left: number; readonly top: number; readonly right: number; readonly bottom: number };
  readonly paddingPx: number;
  /** Metres. */
  readonly cameraDistance: number;
  /** -1 when unknown. */
  readonly frameNumber: number;
}

export interface FocusSubject {
  ownerLayer: string;
  id: string | number | null | undefined;
  scene: GlobeViewer['scene'] | null | undefined;
  camera: GlobeViewer['camera'] | null | undefined;
  displayPosition: Cartesian3 | null | undefined;
  widthPx?: number;
  heightPx?: number;
  params?: Partial<FocusParams>;
}

let target: FocusTarget | null = null;
const appearListeners = new Listeners<FocusTarget>('[focus] appear listener');
const windowPoint = new Cartesian2();

export function getFocusTarget(): FocusTarget | null {
  return target;
}

/** For the layer that follows a subject, whenever it knows where the subject is. Off the screen there is no target. */
export function publishFocusTargetFromCachedPosition({
  ownerLayer,
  id,
  scene,
  camera,
  displayPosition,
  widthPx = 24,
  heightPx = 24,
  params,
}: FocusSubject): FocusTarget | null {
  const known = ownerLayer && id != null && scene && camera && displayPosition;
  const point = known && SceneTransforms.worldToWindowCoordinates(scene, displayPosition, windowPoint);
  if (!known || !point || !Number.isFinite(point.x + point.y)) {
    clearFocusTarget(ownerLayer, id);
    return null;
  }
  const { paddingPx } = mergeFocusParams(params);
  const halfWidth = Math.max(1, widthPx) / 2 + paddingPx;
  const halfHeight = Math.max(1, heightPx) / 2 + paddingPx;
  const isNew = target === null;
  target = {
    ownerLayer,
    id,
    screenRect: {
      left: point.x - halfWidth,
      top: point.y - halfHeight,
      right: point.x + halfWidth,
      bottom: point.y + halfHeight,
    },
    paddingPx,
    cameraDistance: Cartesian3.distance(camera.positionWC, displayPosition),
    frameNumber: frameNumberOf(scene),
  };
  if (isNew) appearListeners.publish(target);
  return target;
}

/** Leaves another owner's target alone. */
export function clearFocusTarget(ownerLayer?: string | null, id: string | number | null = null): void {
  if (ownerLayer && target?.ownerLayer !== ownerLayer) return;
  if (id !== null && target?.id !== id) return;
  target = null;
}

/** Layers that pause their pass while there is nothing to dim resume on it. */
export function onFocusTargetAppear(listener: (target: FocusTarget) => void): () => void {
  return appearListeners.add(listener);
}
