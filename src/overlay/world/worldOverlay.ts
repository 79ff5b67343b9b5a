import type { GlobeViewer } from '../../engine/globeViewer.ts';
import type { LabelRect } from '../labels/labelGrid.ts';
import type {
  PaintLane,
  WorldOverlayEntry,
  WorldOverlayHost,
  WorldOverlaySourceOptions,
} from '../worldOverlayEntry.ts';
import { Arrangement } from './arrangement.ts';
import {
  findHit,
  isOnShow,
  type OverlayHit,
  type OverlayHitFilter,
  type OverlayPaintRect,
  paintRectOf,
} from './hitTest.ts';
import { OverlaySource } from './overlaySource.ts';
import { type ContactSonar, OverlayStage } from './overlayStage.ts';
import {
  type CustomLane,
  createCustomLane,
  type LanePainter,
  type PaintLaneHandle,
  type PaintLaneOptions,
} from './paintLanes.ts';
import { requireSourceId } from './settledEntry.ts';

/**
 * The world overlay carries the labels and cards of all layers on one canvas over the globe. A layer publishes entries
 * under its own source id, at any time; after each frame of the globe the overlay finds their places and paints them.
 * One page has one overlay, so its state lies here.
 */

const sources = new Map<string, OverlaySource>();
const lanes = new Map<string, CustomLane>();
let arrangement = new Arrangement();
let stage: OverlayStage | null = null;
/** How far a fingertip may miss a card. */
const FINGERTIP_PX = 12;

/** Taken off its globe: whatever layers still publish while they end is ignored. */
let destroyed = false;

export type { OverlayHit, OverlayHitFilter, OverlayPaintRect } from './hitTest.ts';

export type { OverlayFrameContext, PaintLaneHandle } from './paintLanes.ts';

export interface WorldOverlayOptions {
  sonar?: ContactSonar;
}

/** Lays the overlay over the globe. What was published before shows now. */
export function initWorldOverlay(viewer: GlobeViewer, { sonar }: WorldOverlayOptions = {}): void {
  if (!viewer?.scene?.postRender) {
    throw new TypeError('WorldOverlay requires a globe viewer with a post-render event');
  }
  if (stage?.viewer === viewer) return;
  if (stage) destroyWorldOverlay();
  destroyed = false;
  stage = new OverlayStage({ viewer, sources, lanes, arrangement, sonar: sonar ?? null });
}

export function destroyWorldOverlay(): void {
  if (stage) destroyed = true;
  stage?.destroy();
  stage = null;
  sources.clear();
  for (const lane of lanes.values()) lane.active = false;
  lanes.clear();
  arrangement = new Arrangement();
}

/** Replaces everything the source has on the overlay. */
export function setOverlayEntries(
  sourceId: string,
  entries: readonly WorldOverlayEntry[],
  options?: WorldOverlaySourceOptions,
): void {
  if (destroyed) return;
  if (!Array.isArray(entries)) throw new TypeError('WorldOverlay entries must be an array');
  const source = sourceOf(sourceId);
  if (options) source.configure(options);
  source.replace(entries);
  stage?.requestFrame();
}

/** Adds one entry, or replaces the one of the same id. */
export function upsertOverlayEntry(sourceId: string, entry: WorldOverlayEntry): void {
  if (destroyed) return;
  sourceOf(sourceId).upsert(entry);
  stage?.requestFrame();
}

/** False when there was no such entry. */
export function removeOverlayEntry(sourceId: string, entryId: string): boolean {
  const removed = !destroyed && Boolean(sources.get(requireSourceId(sourceId))?.remove(entryId));
  if (removed) stage?.requestFrame();
  return removed;
}

/** Removes all entries and keeps the source's options; false when nothing was ever published under this id. */
export function clearOverlaySource(sourceId: string): boolean {
  const source = destroyed ? undefined : sources.get(requireSourceId(sourceId));
  if (!source) return false;
  source.clear();
  stage?.requestFrame();
  return true;
}

export function setOverlaySourceVisible(sourceId: string, visible: boolean): void {
  if (destroyed) return;
  const source = sourceOf(sourceId);
  const before = source.options.visible;
  source.configure({ visible });
  if (source.options.visible !== before) stage?.requestFrame();
}

function sourceOf(sourceId: string): OverlaySource {
  const id = requireSourceId(sourceId);
  let source = sources.get(id);
  if (!source) {
    source = new OverlaySource(id, (entry, before) => arrangement.notePublished(entry, before));
    sources.set(id, source);
  }
  return source;
}

/** Draws with a painter of the layer's own, in one of the seven lanes. */
export function registerWorldOverlayPaintLane(
  lane: PaintLane,
  painter: LanePainter,
  options?: PaintLaneOptions,
): PaintLaneHandle {
  const custom = createCustomLane(lane, painter, options);
  const isRegistered = () => lanes.get(custom.id) === custom;
  const requestPaint = () => stage?.requestFrame({ solve: false });
  if (!destroyed) {
    lanes.delete(custom.id);
    lanes.set(custom.id, custom);
    requestPaint();
  }
  return {
    get surface() {
      return (isRegistered() && stage?.surfaceOf(custom)) || null;
    },
    setActive(active) {
      if (!isRegistered() || custom.active === active) return;
      custom.active = active === true;
      requestPaint();
    },
    requestPaint() {
      if (isRegistered()) requestPaint();
    },
    unregister() {
      if (!isRegistered()) return;
      lanes.delete(custom.id);
      requestPaint();
    },
  };
}

/** Labels and brackets leave these places of the canvas free, in addition to the page's panels. */
export function keepOverlayClear(ownerId: string, places: readonly LabelRect[]): void {
  stage?.occluders.keepClear(ownerId, places);
}

/** What covers the canvas: the page's panels, and what was kept clear. */
export function getOverlayObstacles(): readonly LabelRect[] {
  return stage?.occluders.rects ?? [];
}

/** The interactive card on top at a point of the globe's canvas. */
export function hitTestWorldOverlay(x: number, y: number, filter: OverlayHitFilter = {}): OverlayHit | null {
  if (!stage || !Number.isFinite(x) || !Number.isFinite(y)) return null;
  const reachPx = filter.reachPx ?? (stage.usesFingers ? FINGERTIP_PX : 0);
  return findHit(arrangement, x, y, { ...filter, reachPx });
}

/** Where an entry was painted last; null while it isn't on show. */
export function getOverlayPaintRect(sourceId: string, entryId: string): OverlayPaintRect | null {
  const label = stage ? sources.get(sourceId)?.labels.get(entryId) : undefined;
  return label && isOnShow(label, arrangement) ? paintRectOf(label) : null;
}

export function getWorldOverlayDiagnostics() {
  const entriesBySource = Object.fromEntries([...sources.values()].map(({ id, labels }) => [id, labels.size]));
  const paintedBySource: Record<string, number> = {};
  let hitRectCount = 0;
  for (const label of arrangement.shown.slice(0, arrangement.count)) {
    if (!isOnShow(label, arrangement)) continue;
    paintedBySource[label.layerId] = (paintedBySource[label.layerId] ?? 0) + 1;
    if (label.entry.interactive) hitRectCount += 1;
  }
  const { candidateCount, projectedCount, selectedCount, fadingCount, solveRevision, solveMs } = arrangement;
  return {
    sourceCount: sources.size,
    entryCount: Object.values(entriesBySource).reduce((sum, count) => sum + count, 0),
    entriesBySource,
    candidateCount,
    projectedCount,
    selectedCount,
    fadingCount,
    paintedCount: stage?.paintedCount ?? 0,
    paintedBySource,
    hitRectCount,
    projectionMs: stage?.projectionMs ?? 0,
    solveMs,
    paintMs: stage?.paintMs ?? 0,
    solveRevision,
  };
}

/** What a layer is handed to publish under its own source id. */
export const worldOverlayHost: WorldOverlayHost = Object.freeze({
  setEntries: setOverlayEntries,
  setVisible: setOverlaySourceVisible,
  clearSource: clearOverlaySource,
});
