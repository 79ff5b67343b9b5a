import {
  CallbackProperty,
  type Cartesian2,
  Cartesian3,
  ClassificationType,
  Color,
  CustomDataSource,
  PolylineDashMaterialProperty,
  Rectangle,
  ScreenSpaceEventHandler,
  ScreenSpaceEventType,
} from '@cesium/engine';
import type { Box, LatLon } from '../../../../contract/geo.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import { claimPointer, pointerOwnerName, releasePointer } from '../../../overlay/picking/pointerOwnership.ts';
import { pickWorldFromScreen } from '../../../places/view/screenPicks.ts';
import { validateImageryBox } from './catalog/imageryBox.ts';
import { RECENT_IMAGERY_NAME } from './recentImageryState.ts';

const RECENT_IMAGERY_BOX_OWNER = 'recent-imagery-box';
const BOX_COLOUR = Color.fromCssColorString('#8be9ff');

export interface BoxToolOptions {
  viewer: GlobeViewer;
  onBox: (box: Box) => void;
  /** With a message when the user should be told. */
  onCancel?: (reason: string, message?: string, box?: Box) => void;
  onActive?: (active: boolean) => void;
  /** True when Escape had something else to undo, and the tool stays armed. */
  onEscape?: () => boolean;
}

export type RecentImageryBoxTool = ReturnType<typeof createRecentImageryBoxTool>;

/** Once armed, takes one drag over the globe, by mouse or finger, as a box. */
export function createRecentImageryBoxTool({ viewer, onBox, onCancel, onActive, onEscape }: BoxToolOptions) {
  const { scene, canvas } = viewer;
  let armed: Lifetime | null = null;
  let drag: { readonly from: LatLon; to: LatLon } | null = null;

  const groundAt = ({ x, y }: Cartesian2) =>
    pickWorldFromScreen(viewer, x / canvas.clientWidth, y / canvas.clientHeight);

  function start(): boolean {
    if (armed) return true;
    const lease = claimPointer(RECENT_IMAGERY_BOX_OWNER, RECENT_IMAGERY_NAME);
    if (!lease) {
      onCancel?.('pointer-busy', `${pointerOwnerName()} is using the pointer — close it first`);
      return false;
    }
    armed = new Lifetime();
    armed.add(() => releasePointer(lease));
    const input = new ScreenSpaceEventHandler(canvas);
    input.setInputAction(press, ScreenSpaceEventType.LEFT_DOWN);
    input.setInputAction(move, ScreenSpaceEventType.MOUSE_MOVE);
    input.setInputAction(release, ScreenSpaceEventType.LEFT_UP);
    armed.add(() => input.destroy());
    armed.listen(document, 'keydown', onKey, true);
    document.body.classList.add('zlm-imagery-box');
    armed.add(() => document.body.classList.remove('zlm-imagery-box'));
    onActive?.(true);
    return true;
  }

  function disarm(): void {
    if (!armed) return;
    armed.destroy();
    armed = null;
    drag = null;
    onActive?.(false);
  }

  function cancel(reason = 'cancel'): void {
    if (!armed) return;
    disarm();
    onCancel?.(reason);
  }

  function press({ position }: ScreenSpaceEventHandler.PositionedEvent): void {
    if (drag || !armed) return;
    const point = groundAt(position);
    if (!point) {
      onCancel?.('sky', 'Press on the ground, not the sky');
      return;
    }
    const corners = { from: point, to: point };
    drag = corners;
    viewer.camera.cancelFlight(); // a flight switches the inputs off, and on again when it ends
    const camera = scene.screenSpaceCameraController;
    const { enableInputs } = camera;
    camera.enableInputs = false;
    armed.add(() => Object.assign(camera, { enableInputs }));
    armed.add(showPreview(viewer, () => boxBetween(corners.from, corners.to)));
  }

  function move({ endPosition }: Pick<ScreenSpaceEventHandler.MotionEvent, 'endPosition'>): void {
    if (!drag) return;
    drag.to = groundAt(endPosition) ?? drag.to;
    scene.requestRender();
  }

  function release({ position }: ScreenSpaceEventHandler.PositionedEvent): void {
    if (!drag) return;
    move({ endPosition: position });
    const box = boxBetween(drag.from, drag.to);
    const verdict = validateImageryBox(box);
    disarm();
    if (verdict.ok) onBox(verdict.box);
    else onCancel?.(verdict.reason, verdict.reason === 'degenerate' ? 'Drag to size the box' : verdict.message, box);
  }

  function onKey(event: KeyboardEvent): void {
    if (event.key !== 'Escape') return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (!onEscape?.()) cancel('escape');
  }

  return { start, cancel, isActive: () => armed !== null, destroy: disarm };
}

/** The shorter way round. Across the date line west is greater than east, which is refused in so many words. */
export function boxBetween(a: LatLon, b: LatLon): Box {
  const [low, high] = [Math.min(a.lon, b.lon), Math.max(a.lon, b.lon)];
  const [west, east] = high - low > 180 ? [high, low] : [low, high];
  return { west, south: Math.min(a.lat, b.lat), east, north: Math.max(a.lat, b.lat) };
}

/** Draws the box as it grows. Returns a function that undoes it. */
function showPreview({ dataSources, scene }: GlobeViewer, currentBox: () => Box): () => void {
  const live = (read: (box: Box) => unknown) => new CallbackProperty(() => read(currentBox()), false);
  const preview = new CustomDataSource('zlm-recent-imagery-box-preview');
  preview.entities.add({
    rectangle: {
      coordinates: live(({ west, south, east, north }) => Rectangle.fromDegrees(west, south, east, north)),
      material: BOX_COLOUR.withAlpha(0.12),
      classificationType: ClassificationType.BOTH,
    },
  });
  preview.entities.add({
    polyline: {
      positions: live(({ west, south, east, north }) =>
        Cartesian3.fromDegreesArray([west, south, east, south, east, north, west, north, west, south]),
      ),
      width: 2,
      clampToGround: true,
      material: new PolylineDashMaterialProperty({ color: BOX_COLOUR.withAlpha(0.95), dashLength: 12 }),
    },
  });
  const added = dataSources.add(preview);
  return () =>
    void added.then(() => {
      if (scene.isDestroyed()) return;
      dataSources.remove(preview, true);
      scene.requestRender();
    });
}
