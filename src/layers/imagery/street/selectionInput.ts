import { Cartesian2 } from '@cesium/engine';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { listenToScene } from '../../../engine/sceneEvents.ts';
import type { Lifetime } from '../../../lib/lifetime.ts';
import { scenePointAt } from '../../../overlay/styleLens.ts';
import { STREET_POSITION_PICK_ID } from './positionMarker.ts';
import { providersOn, STREET_LEVEL_LAYER_ID, type StreetState } from './streetState.ts';
import { readSequenceSummary } from './uiState.ts';

/** A pick draws the scene once more. */
const HOVER_PICK_INTERVAL_MS = 120;
const TAKES_ESCAPE = '.panel-collapsible, [role="dialog"], dialog, input, textarea, select';

/** Brings clicks to the provider whose thing was hit, shows what can be clicked, and lets Escape end a selection. */
export function installSelectionInput(state: StreetState, viewer: GlobeViewer, lifetime: Lifetime): void {
  const { clicks, picking } = state.services;
  const { scene, canvas } = viewer;
  const ownerOf = (id: string) => providersOn(state).find(({ def }) => id.startsWith(def.pickPrefix));
  const owns = (id: string | null) => id !== null && (id === STREET_POSITION_PICK_ID || ownerOf(id) !== undefined);
  /** Null while the mouse is elsewhere or drags. */
  let mouse: Cartesian2 | null = null;
  let lastPickAt = Number.NEGATIVE_INFINITY;
  let isPickDue = false;
  let showsPointer = false;

  function showPointer(show: boolean): void {
    if (show !== showsPointer) canvas.style.cursor = show ? 'pointer' : '';
    showsPointer = show;
  }

  function scheduleHoverPick(): void {
    if (isPickDue || !mouse) return;
    isPickDue = true;
    const waitMs = Math.max(0, lastPickAt + HOVER_PICK_INTERVAL_MS - performance.now());
    lifetime.timeout(() => lifetime.frame(hoverPick), waitMs);
  }

  function hoverPick(): void {
    isPickDue = false;
    lastPickAt = performance.now();
    if (mouse) showPointer(owns(picking.resolvePickId(scene.pick(scenePointAt(scene, mouse)))));
  }

  function onPointer({ type, pointerType, buttons, offsetX, offsetY }: PointerEvent): void {
    const isHovering = type !== 'pointerleave' && pointerType !== 'touch' && buttons === 0;
    mouse = isHovering ? new Cartesian2(offsetX, offsetY) : null;
    scheduleHoverPick();
  }

  function onKey(event: KeyboardEvent): void {
    const { key, defaultPrevented, target } = event;
    if (key !== 'Escape' || defaultPrevented || !readSequenceSummary(state).selectedId) return;
    if (target instanceof HTMLElement && (target.isContentEditable || target.closest(TAKES_ESCAPE))) return;
    event.preventDefault();
    for (const { instance } of state.providers.values()) instance.clearSequence?.();
  }

  lifetime.add(
    clicks.listenForGlobeClicks(viewer, {
      layerId: STREET_LEVEL_LAYER_ID,
      owns,
      onClick: ({ id }) => id && ownerOf(id)?.instance.handlePick(id),
    }),
  );
  for (const type of ['pointerdown', 'pointermove', 'pointerup', 'pointerleave'] as const) {
    lifetime.listen(canvas, type, onPointer);
  }
  lifetime.add(listenToScene(viewer.camera.moveEnd, 'street-level hover', scheduleHoverPick));
  lifetime.listen(document, 'keydown', onKey);
  lifetime.add(() => showPointer(false));
}
