import {
  BoundingSphere,
  EasingFunction,
  HeadingPitchRange,
  ScreenSpaceEventHandler,
  ScreenSpaceEventType,
} from '@cesium/engine';
import { haversineKm, radians } from '../../../../contract/geo.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { listenToScene } from '../../../engine/sceneEvents.ts';
import { attempt } from '../../../lib/attempt.ts';
import type { Lifetime } from '../../../lib/lifetime.ts';
import { flyToFreeView } from '../../../overlay/camera/freeView.ts';
import { freeCamera } from '../../../overlay/camera/takeCamera.ts';
import { isClickGesture } from '../../../overlay/picking/clickGesture.ts';
import { scenePointAt } from '../../../overlay/styleLens.ts';
import { nearest } from '../nearest.ts';
import { GIZMO_ID_PREFIX } from './calibration/gizmo.ts';
import { CCTV_CARD_SOURCE_ID } from './cards/ambientCards.ts';
import { CCTV_LAYER_ID, type CctvParts, type CctvRecord, isCockpitMode } from './cctvState.ts';
import {
  CCTV_ACTIVATION_RESULT,
  CCTV_FOCUS_RESULT,
  CCTV_WORLD_CLICK_FOCUS_DURATION_SEC,
  type CctvActivationResult,
  type CctvFocusResult,
} from './focusRequests.ts';
import { viewContextKey } from './model/pose.ts';

const HOVER_PICK_INTERVAL_MS = 120;
const SHAPE_ID = /^cctv-(.+)-(?:ray-(?:tl|tr|br|bl)|cap|plane)$/;

/** Which camera is active: by click, by the panel, or by hopping. */
export class Selection {
  readonly #parts: CctvParts;
  #lastHopAt = 0;
  #lastViewContext = '';

  constructor(parts: CctvParts) {
    this.#parts = parts;
  }

  /** Clicks and hovers count for as long as the lifetime lasts. */
  start(viewer: GlobeViewer, shown: Lifetime): void {
    const { state, services } = this.#parts;
    const stopClicks = services.clicks.listenForGlobeClicks(viewer, {
      layerId: CCTV_LAYER_ID,
      cardSources: [CCTV_CARD_SOURCE_ID],
      owns: (id) => id.startsWith(GIZMO_ID_PREFIX) || this.recordOf(id),
      onClick: ({ id, gesture }) => {
        const cameraId = isClickGesture(gesture) && this.recordOf(id)?.camera.id;
        if (!cameraId || this.setActiveCamera(cameraId) !== CCTV_ACTIVATION_RESULT.ACTIVATED) return;
        services.navigation.order('camera', () => this.focusCamera(cameraId, CCTV_WORLD_CLICK_FOCUS_DURATION_SEC));
      },
      onGroundClick: ({ gesture }) => {
        if (isClickGesture(gesture) && !state.calibrationMode && state.active) this.#changeActive(null);
      },
    });
    shown.add(stopClicks);
    this.#watchHover(viewer, shown);
  }

  setActiveCamera(id: string | null | undefined): CctvActivationResult {
    const { state } = this.#parts;
    const record = state.recordById.get(id ?? '');
    if (!record) return CCTV_ACTIVATION_RESULT.NOT_FOUND;
    if (record === state.active && state.activeChosen) return CCTV_ACTIVATION_RESULT.UNCHANGED;
    this.#changeActive(record);
    return CCTV_ACTIVATION_RESULT.ACTIVATED;
  }

  /** The layer shows its nearest camera until the user chooses one. */
  beginAtNearest(): void {
    const { state } = this.#parts;
    const record = this.recordOf(this.nearestCameraIdToViewer()) ?? null;
    if (record !== state.active) this.#showWholeRange(state.active);
    Object.assign(state, { active: record, autoHopSuspended: false });
  }

  nearestCameraIdToViewer(): string | null {
    const { records, viewpoint } = this.#parts.state;
    const [record] = nearest(records, 1, ({ camera }) =>
      haversineKm(viewpoint.lat, viewpoint.lon, camera.lat, camera.lon),
    );
    return record?.camera.id ?? null;
  }

  /** The camera so many places on in the catalog. */
  cameraIdAfter(step: number): string | null {
    const { records, active } = this.#parts.state;
    return records[cctvCycleIndex(active ? records.indexOf(active) : -1, step, records.length)]?.camera.id ?? null;
  }

  /** Flies behind the camera, looking the way it looks. */
  focusCamera(id: string, durationSec = 2.2): CctvFocusResult {
    const { viewer, recordById } = this.#parts.state;
    const record = recordById.get(id);
    if (!viewer || !record) return CCTV_FOCUS_RESULT.NO_ACTIVE_CAMERA;
    if (isCockpitMode()) {
      console.debug('[Data:CCTV] focus ignored while cockpit owns the camera');
      return CCTV_FOCUS_RESULT.COCKPIT_ACTIVE;
    }
    if (viewer.trackedEntity) {
      console.debug('[Data:CCTV] focus ignored while a tracked entity owns the camera');
      return CCTV_FOCUS_RESULT.TRACKING_HOLDS_VIEW;
    }
    freeCamera();
    const { geometry, positions } = this.#parts.coverage.frustumOf(record);
    const { rangeM, halfW, halfH } = geometry;
    // The picture stands ahead of the mount and is what people want to see.
    flyToFreeView(viewer, new BoundingSphere(positions.capCenter, Math.hypot(halfW, halfH)), {
      offset: new HeadingPitchRange(
        radians(record.camera.headingDeg),
        radians(-22),
        rangeM + Math.max(280, 1.18 * rangeM),
      ),
      duration: Math.max(0.2, durationSec || 0),
      easingFunction: EasingFunction.CUBIC_IN_OUT,
    });
    return CCTV_FOCUS_RESULT.FOCUSED;
  }

  /** To the nearest camera after the user has moved elsewhere, else to the next. The view stays. */
  maybeAutoHop(nowMs: number): void {
    const { autoHop, autoHopSuspended, autoHopSec, enabled, records, active, viewpoint } = this.#parts.state;
    if (!autoHop || autoHopSuspended || !enabled || records.length < 2) return;
    if (nowMs - this.#lastHopAt < autoHopSec * 1000) return;
    const context = viewContextKey(viewpoint);
    const nearestId = context === this.#lastViewContext ? null : this.nearestCameraIdToViewer();
    this.#lastViewContext = context;
    this.#lastHopAt = nowMs;
    this.setActiveCamera(nearestId && nearestId !== active?.camera.id ? nearestId : this.cameraIdAfter(1));
  }

  #changeActive(record: CctvRecord | null): void {
    const { state, ground, coverage, projections, cards, calibrations, presenter } = this.#parts;
    const previous = state.active;
    state.active = record;
    state.activeChosen = record !== null;
    state.autoHopSuspended = record === null;
    this.#showWholeRange(previous);
    if (record) {
      ground.runActivationObstructionProbe(record);
      ground.updateRecordGeometry(record);
      void ground.resolveFootprintGround(record);
      projections.runtimeOf(record)?.refreshProjectionImage();
    }
    coverage.refreshCoverageStyles();
    cards.refreshAmbientCards();
    calibrations.refreshGizmo();
    presenter.notifyListeners();
  }

  /** Only the active camera's view ends at the first obstacle. */
  #showWholeRange(record: CctvRecord | null): void {
    if (!record?.probeClampRangeM) return;
    record.probeClampRangeM = null;
    this.#parts.coverage.applyFrustumGeometry(record);
  }

  #watchHover({ scene, camera }: GlobeViewer, shown: Lifetime): void {
    const { state, services, cards } = this.#parts;
    let isMoving = false;
    let lastPickAt = 0;
    for (const event of [camera.moveStart, camera.moveEnd]) {
      const noteMove = () => {
        isMoving = event === camera.moveStart;
      };
      shown.add(listenToScene(event, 'cctv-hover', noteMove));
    }
    const handler = new ScreenSpaceEventHandler(scene.canvas);
    handler.setInputAction(({ endPosition }: ScreenSpaceEventHandler.MotionEvent) => {
      if (isMoving || state.calibrationMode || performance.now() - lastPickAt < HOVER_PICK_INTERVAL_MS) return;
      lastPickAt = performance.now();
      // When the engine can't pick just now, nothing is under the pointer.
      const picked = attempt(() => scene.pick(scenePointAt(scene, endPosition)));
      cards.hover(this.recordOf(services.picking.resolvePickId(picked)) ?? null);
    }, ScreenSpaceEventType.MOUSE_MOVE);
    shown.add(() => handler.destroy());
  }

  /** By the id of its icon, its card, one of its lines, or its picture. */
  recordOf(pickId: string | null): CctvRecord | undefined {
    const { recordById } = this.#parts.state;
    return pickId ? (recordById.get(pickId) ?? recordById.get(SHAPE_ID.exec(pickId)?.[1] ?? '')) : undefined;
  }
}

/** From no index, a step forwards leads to the first and a step back to the last. -1 for an empty list. */
function cctvCycleIndex(index: number, step: number, count: number): number {
  if (count <= 0) return -1;
  const whole = Number.isFinite(step) ? Math.trunc(step) : 1;
  if (index < 0) return whole < 0 ? count - 1 : 0;
  return (((index + whole) % count) + count) % count;
}
