import { Cartesian2, Cartographic, ScreenSpaceEventHandler, ScreenSpaceEventType } from '@cesium/engine';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { latLonOf } from '../../engine/inDegrees.ts';
import type { Lifetime } from '../../lib/lifetime.ts';
import { scenePointAt } from '../../overlay/styleLens.ts';
import { pickWorldFromScreen } from '../../places/view/screenPicks.ts';
import type { MarkPoint } from '../annotations/annotation.ts';
import { isGroundHeight } from '../annotations/markGeometry.ts';

const { LEFT_CLICK, LEFT_DOUBLE_CLICK, MOUSE_MOVE } = ScreenSpaceEventType;
const DOUBLE_TAP_MS = 400;
/** A second click so near the first is the other half of a double one, and no vertex. */
const SAME_SPOT_PX = { mouse: 3, touch: 24 } as const;

export interface DrawPointerActions {
  add(point: MarkPoint): void;
  /** The point is picked only when it is asked for, which takes a render pass. */
  move(pick: () => MarkPoint | null): void;
  finish(): void;
}

/** Takes the globe's clicks and taps until the lifetime ends. */
export function bindDrawPointer(
  viewer: GlobeViewer,
  lifetime: Lifetime,
  { add, move, finish }: DrawPointerActions,
): void {
  const { canvas, screenSpaceEventHandler: stock } = viewer;
  for (const type of [LEFT_CLICK, LEFT_DOUBLE_CLICK]) {
    const action = stock.getInputAction(type);
    stock.removeInputAction(type);
    if (action) lifetime.add(() => stock.setInputAction(action, type));
  }

  let press = { isTouch: false, at: 0 };
  let last: { position: Cartesian2; at: number } | null = null;
  const notePress = ({ pointerType, timeStamp }: PointerEvent) => {
    press = { isTouch: pointerType === 'touch', at: timeStamp };
  };
  lifetime.listen(canvas, 'pointerdown', notePress, { capture: true });

  const handler = new ScreenSpaceEventHandler(canvas);
  lifetime.add(() => handler.destroy());
  handler.setInputAction(({ position }: ScreenSpaceEventHandler.PositionedEvent) => {
    const reachPx = SAME_SPOT_PX[press.isTouch ? 'touch' : 'mouse'];
    const isSecond =
      last && press.at - last.at < DOUBLE_TAP_MS && Cartesian2.distance(last.position, position) <= reachPx;
    last = { position: position.clone(), at: press.at };
    // Not every browser makes a double click of two taps.
    if (isSecond && press.isTouch) finish();
    const point = isSecond ? null : pickGround(viewer, position);
    if (point) add(point);
  }, LEFT_CLICK);
  handler.setInputAction(
    ({ endPosition }: ScreenSpaceEventHandler.MotionEvent) => move(() => pickGround(viewer, endPosition)),
    MOUSE_MOVE,
  );
  handler.setInputAction(finish, LEFT_DOUBLE_CLICK);
}

/** Until finer tiles have arrived the drawn ground may lie kilometres too low, and the ellipsoid is nearer the truth. */
function pickGround(viewer: GlobeViewer, position: Cartesian2): MarkPoint | null {
  const { canvas, camera, scene } = viewer;
  const picked = pickWorldFromScreen(viewer, position.x / canvas.clientWidth, position.y / canvas.clientHeight);
  if (!picked || isGroundHeight(picked.height)) return picked;
  const onEllipsoid = camera.pickEllipsoid(scenePointAt(scene, position));
  return onEllipsoid ? { ...latLonOf(Cartographic.fromCartesian(onEllipsoid)), height: 0 } : null;
}

export interface DrawKeyActions {
  /** These two say whether there was anything to do. */
  finish(): boolean;
  undo(): boolean;
  cancel(): void;
}

export function bindDrawKeys(
  labelField: HTMLElement,
  lifetime: Lifetime,
  { finish, undo, cancel }: DrawKeyActions,
): void {
  const onKey = (event: KeyboardEvent) => {
    // A film hides the tool, and its Escape stops the film.
    if (document.body.classList.contains('scene-playback-mode')) return;
    const source = event.target instanceof HTMLElement ? event.target : document.body;
    const isInLabel = source === labelField;
    if (!isInLabel && (source.isContentEditable || source.closest('input, textarea, dialog'))) return;
    if (event.key === 'Escape') {
      event.preventDefault();
      event.stopImmediatePropagation();
      cancel();
    }
    const isOnGlobe = source.matches('body, canvas');
    if (event.key === 'Enter' && (isInLabel || isOnGlobe) && finish()) event.preventDefault();
    if (event.key === 'Backspace' && !isInLabel && undo()) event.preventDefault();
  };
  lifetime.listen(document, 'keydown', onKey, { capture: true });
}
