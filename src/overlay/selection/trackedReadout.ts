import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { listenToScene } from '../../engine/sceneEvents.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import { OVERLAY_CARD_STYLE } from '../labels/cardStyles.ts';
import { worldOverlayHost } from '../world/worldOverlay.ts';
import type { DistanceScale, WorldOverlayEntry, WorldOverlayHost } from '../worldOverlayEntry.ts';
import type { StoredContextRecord } from './entityContext.ts';
import { cachedTrackedVisualPosition, type TrackedEntity, type TrackedLabelModel } from './trackedEntity.ts';

/**
 * The one card that names the current subject: the contact that the camera follows, or, in a few layers, the thing that
 * the user selected last.
 */

export const TRACKED_OVERLAY_SOURCE_ID = 'tracked';
const TRACKED_OVERLAY_SOURCE_OPTIONS = Object.freeze({
  cohortLimit: 1,
  collisionCapacity: 0,
  moving: true,
  solveIntervalMs: 0,
  hideInCockpit: true,
});

/** In these layers a selection shows its card even when nothing is tracked. */
const TRACKED_READOUT_SELECTION_LAYERS: ReadonlySet<string> = new Set(['alpr-cameras', 'local-adsb']);

const DEFAULT_ANCHOR_RADIUS_PX = 10;
/** Contacts grow on the screen as the camera comes closer, and the card keeps clear of them. */
const DEFAULT_ANCHOR_SCALE: DistanceScale = { near: 1_000, nearValue: 3, far: 8_000_000, farValue: 0.5 };

let servedViewer: GlobeViewer | null = null;
let overlayHost: WorldOverlayHost = worldOverlayHost;
let lifetime: Lifetime | null = null;
let stopWatchingViewer: (() => void) | null = null;
let selection: StoredContextRecord | null = null;
let activeId: string | null = null;

export function initTrackedReadout(
  viewer: GlobeViewer | null | undefined,
  { host = worldOverlayHost }: { host?: WorldOverlayHost } = {},
): void {
  if (!viewer || viewer === servedViewer) return;
  if (servedViewer) destroyTrackedReadout();
  servedViewer = viewer;
  overlayHost = host;
  overlayHost.setVisible(TRACKED_OVERLAY_SOURCE_ID, true);

  stopWatchingViewer = listenToScene(viewer.trackedEntityChanged, 'tracked readout', () => {
    if (viewer.trackedEntity) selection = null;
    showSubject();
  });
  lifetime = new Lifetime();
  lifetime.listen(window, 'zlm:entity-selected', ({ detail }) => {
    if (TRACKED_READOUT_SELECTION_LAYERS.has(detail.layerId)) {
      selection = detail;
      show(detail.entity);
    } else if (selection) {
      selection = null;
      showSubject();
    }
  });
  lifetime.listen(window, 'zlm:entity-selection-cleared', ({ detail }) => {
    if (selection && selection.layerId !== detail.layerId) return;
    selection = null;
    showSubject();
  });
  lifetime.listen(window, 'zlm:awareness-subject-selected', () => {
    selection = null;
    if (!viewer.trackedEntity) show(null);
  });
  showSubject();
  console.info('[TrackedReadout] Initialized');
}

export function destroyTrackedReadout(): void {
  stopWatchingViewer?.();
  lifetime?.destroy();
  selection = null;
  show(null);
  overlayHost.setVisible(TRACKED_OVERLAY_SOURCE_ID, false);
  stopWatchingViewer = null;
  lifetime = null;
  servedViewer = null;
}

/** For layers that have changed what the card of their contact says. */
export function refreshTrackedReadout(entity: TrackedEntity | null | undefined): void {
  if (entity && entity === subject()) show(entity);
}

export function getActiveTrackedReadoutId(): string | null {
  return activeId;
}

/** Null when the entity has nothing to say, or nowhere to say it. */
function createTrackedOverlayEntry(entity: TrackedEntity | null | undefined): WorldOverlayEntry | null {
  const id = trackedIdOf(entity);
  const model = entity?.zlmLabelModel;
  const title = String(model?.title ?? '').trim();
  if (!id || !model || !title || typeof entity?.zlmDisplayPosition !== 'function') return null;
  return {
    id,
    position: () => cachedTrackedVisualPosition(entity) ?? undefined,
    variant: 'tracked',
    tracked: true,
    protected: true,
    paintLane: 'tracked',
    collisionGroup: 'ambient-card',
    priority: Number.MAX_SAFE_INTEGER,
    title,
    details: (model.details ?? []).map(String),
    accent: model.accent || OVERLAY_CARD_STYLE.accent,
    cardStyle: model.cardStyle,
    selected: model.selected === true,
    leaderStyle: model.leaderStyle,
    leaderAnimationMs: model.leaderAnimationMs,
    leaderAnimationStartedAt: model.leaderAnimationStartedAt,
    leaderDrawRatio: model.leaderDrawRatio,
    anchorRadiusPx: Number.isFinite(model.anchorRadiusPx)
      ? Math.max(0, model.anchorRadiusPx!)
      : DEFAULT_ANCHOR_RADIUS_PX,
    anchorRadiusScale: 'anchorRadiusScale' in model ? model.anchorRadiusScale : DEFAULT_ANCHOR_SCALE,
    minAnchorGapPx: 16,
    anchorGapPaddingPx: 10,
    verticalOnly: true,
    viewportMargin: 6,
    edgeFade: 'keyhole',
    horizonCull: true,
    terrainOcclusion: false,
    interactive: false,
  };
}

/** Of several lines the first is the title; of one line, what stands before the first " · ". */
export function trackedLabelModelFromText(
  text: string | null | undefined,
  accent: string = OVERLAY_CARD_STYLE.accent,
): TrackedLabelModel {
  const whole = String(text ?? '').trim();
  const lines = whole.split(/[\r\n]+/).flatMap((line) => line.trim() || []);
  if (lines.length > 1) return { title: lines[0]!, details: lines.slice(1), accent };
  const [title = '', ...rest] = whole.split(' · ');
  return { title, details: rest.length > 0 ? [rest.join(' · ')] : [], accent };
}

function subject(): TrackedEntity | null {
  return (servedViewer?.trackedEntity as TrackedEntity | undefined) ?? selection?.entity ?? null;
}

function showSubject(): void {
  show(subject());
}

function show(entity: TrackedEntity | null): void {
  const entry = createTrackedOverlayEntry(entity);
  activeId = entry?.id ?? null;
  if (!entry) {
    overlayHost.clearSource(TRACKED_OVERLAY_SOURCE_ID);
    return;
  }
  overlayHost.setEntries(TRACKED_OVERLAY_SOURCE_ID, [entry], TRACKED_OVERLAY_SOURCE_OPTIONS);
  overlayHost.setVisible(TRACKED_OVERLAY_SOURCE_ID, true);
}

function trackedIdOf(entity: TrackedEntity | null | undefined): string | null {
  const trackedId = String(entity?.zlmTrackedId ?? '').trim();
  if (trackedId) return trackedId;
  const id = String(entity?.id ?? '').trim();
  return id ? `entity:${id}` : null;
}

/** What layers are handed. */
export const trackedReadout = Object.freeze({
  refreshTrackedReadout,
  trackedLabelModelFromText,
});

export type TrackedReadout = typeof trackedReadout;
