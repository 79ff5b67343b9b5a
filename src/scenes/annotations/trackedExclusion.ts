import { Cartesian2, Cartesian3, type NearFarScalar } from '@cesium/engine';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import type { WindowProjector } from '../../engine/windowProjector.ts';
import { clamp } from '../../lib/clamp.ts';
import type { LabelRect } from '../../overlay/labels/labelGrid.ts';
import { cachedTrackedDisplayPosition, type TrackedEntity } from '../../overlay/selection/trackedEntity.ts';
import { getActiveTrackedReadoutId, TRACKED_OVERLAY_SOURCE_ID } from '../../overlay/selection/trackedReadout.ts';
import { getOverlayPaintRect } from '../../overlay/world/worldOverlay.ts';

const MARGIN_PX = 8;
const DEFAULT_SYMBOL_PX = 28;
const scratch = new Cartesian2();

/** The box around the card and the symbol of what is tracked, which marks keep clear of. */
export function trackedExclusionBox(viewer: GlobeViewer, projector: WindowProjector): LabelRect | null {
  const id = getActiveTrackedReadoutId();
  const card = id ? getOverlayPaintRect(TRACKED_OVERLAY_SOURCE_ID, id) : null;
  const symbol = symbolBox(viewer, projector);
  const a = card ?? symbol;
  const b = symbol ?? card;
  if (!a || !b) return null;
  const x = Math.min(a.x, b.x) - MARGIN_PX;
  const y = Math.min(a.y, b.y) - MARGIN_PX;
  return { x, y, w: Math.max(a.x + a.w, b.x + b.w) + MARGIN_PX - x, h: Math.max(a.y + a.h, b.y + b.h) + MARGIN_PX - y };
}

function symbolBox({ trackedEntity, camera, clock }: GlobeViewer, projector: WindowProjector): LabelRect | null {
  const position = cachedTrackedDisplayPosition(trackedEntity as TrackedEntity | undefined);
  const centre = position && projector.project(position, scratch);
  if (!centre) return null;
  const { billboard } = trackedEntity!;
  const time = clock.currentTime;
  const scale = scaleAt(billboard?.scaleByDistance?.getValue(time), Cartesian3.distance(camera.positionWC, position));
  const w = (billboard?.width?.getValue(time) ?? DEFAULT_SYMBOL_PX) * scale;
  const h = (billboard?.height?.getValue(time) ?? DEFAULT_SYMBOL_PX) * scale;
  return { x: centre.x - w / 2, y: centre.y - h / 2, w, h };
}

function scaleAt(scalar: NearFarScalar | undefined, distanceM: number): number {
  if (!scalar) return 1;
  const { near, far, nearValue, farValue } = scalar;
  return nearValue + (farValue - nearValue) * clamp((distanceM - near) / (far - near), 0, 1);
}
