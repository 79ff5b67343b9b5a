/*
 * Keeps a small pool of picture runtimes in step with the shared state, and feeds the projected
 * one before each rendered frame. A refresh creates the active camera's runtime if it is wanted,
 * hides or destroys the others, swaps the label and then starts or stops the loop. Each frame
 * updates the icons' dimming, draws the picture and checks whether the loop is still needed, so
 * the loop can end itself.
 */
import { listenToScene } from '../../../../engine/sceneEvents.ts';
import type { WorldOverlayEntry } from '../../../../overlay/worldOverlayEntry.ts';
import type { CctvParts, CctvRecord } from '../cctvState.ts';
import { planeMatrixFor } from '../model/frustum.ts';
import { isVideoFeedType } from '../model/pose.ts';
import { ProjectionRuntime } from './projectionRuntime.ts';

const CCTV_PROJECTION_SOURCE_ID = 'cctv-projection';
const RENDER_HOLD = 'cctv-projection';
/** Each holds 16 MB of canvases and a texture. The last few make going back instant. */
const MAX_RUNTIMES = 3;

/** The active camera's picture in the scene, its label, and the loop that keeps it current. */
export class Projections {
  readonly #parts: CctvParts;
  /** The one used longest ago first. */
  readonly #runtimes = new Map<CctvRecord, ProjectionRuntime>();
  #labelled: CctvRecord | null = null;
  /**
   * Set exactly while the loop runs, so it also serves as the loop's on/off state.
   */
  #stopLoop: (() => void) | null = null;

  constructor(parts: CctvParts) {
    this.#parts = parts;
  }

  get runtimeCount(): number {
    return this.#runtimes.size;
  }

  runtimeOf(record: CctvRecord | null): ProjectionRuntime | undefined {
    return record ? this.#runtimes.get(record) : undefined;
  }

  /** Makes planes, videos and the label agree with the state. */
  refresh(): void {
    const { state } = this.#parts;
    const { enabled, active, projected } = state;
    // The panel shows a live camera's video even while the projection is off.
    if (enabled && active && (projected || isVideoFeedType(active.camera.feedType))) this.#ensureRuntime(active);
    // The size is read again for each entry, so only the surplus goes: with four still pictures
    // the oldest one that isn't active is destroyed, and the other three stay. Deleting from a Map
    // while walking it is allowed.
    for (const [record, runtime] of this.#runtimes) {
      runtime.setVisible(record === projected);
      // A video is never kept as a spare, since it would go on streaming and holding its lease. A
      // runtime whose video has failed counts as a still.
      const isSpare = record !== active && (runtime.video !== null || this.#runtimes.size > MAX_RUNTIMES);
      // When the layer is off or the record is gone, even the active camera's runtime is
      // destroyed.
      if (enabled && !isSpare && state.holds(record)) continue;
      runtime.destroy();
      this.#runtimes.delete(record);
    }
    this.#showLabel(projected);
    this.refreshLoop();
  }

  updatePlanePlacement(record: CctvRecord): void {
    const runtime = this.#runtimes.get(record);
    if (!runtime) return;
    const { geometry, positions } = this.#parts.coverage.frustumOf(record);
    runtime.place(planeMatrixFor(record.camera, geometry, positions.capCenter));
  }

  /** The loop runs while a picture is shown or icons are being dimmed. */
  refreshLoop(): void {
    const { state, icons, services } = this.#parts;
    const isNeeded = state.enabled && (state.projected !== null || icons.needsFocusPass);
    // Makes the call cheap enough for every frame, and pairs each hold on rendering with one
    // release.
    if (isNeeded === (this.#stopLoop !== null)) return;
    this.#stopLoop?.();
    this.#stopLoop = isNeeded
      ? listenToScene(state.viewer!.scene.preRender, RENDER_HOLD, () => this.#drawFrame())
      : null;
    if (isNeeded) services.render.holdContinuousRender(RENDER_HOLD);
    else services.render.releaseContinuousRender(RENDER_HOLD);
  }

  #drawFrame(): void {
    const { state, icons } = this.#parts;
    icons.refreshFocusStyles();
    this.runtimeOf(state.projected)?.drawProjectionFrame();
    // The dimming may just have finished, in which case this stops the loop from within its own
    // callback.
    this.refreshLoop();
  }

  #ensureRuntime(record: CctvRecord): void {
    const { state, source, coverage, presenter } = this.#parts;
    const { camera } = record;
    const runtime =
      this.#runtimes.get(record) ??
      new ProjectionRuntime({
        camera,
        source,
        parent: coverage.shapes,
        // Read when a placeholder is due, so it follows the camera's health. A message wins over
        // the status, and a status of 'ok' or 'unknown' gives 'No picture yet'.
        readStatus() {
          const { message, status } = state.healthById.get(camera.id) ?? {};
          // The camera may be well, while its picture is still on its way.
          return message || (status && !['ok', 'unknown'].includes(status) ? status : 'No picture yet');
        },
        onVideoFailure: () => presenter.notifyListeners(),
      });
    // Setting a key that is already there would keep its old place; deleting it first moves the
    // record to the end, as the one used last.
    this.#runtimes.delete(record);
    this.#runtimes.set(record, runtime);
    // A new plane has no placement yet and would otherwise sit at the Earth's centre.
    this.updatePlanePlacement(record);
  }

  #showLabel(record: CctvRecord | null): void {
    // Leaves the entry alone while the same camera is projected.
    if (record === this.#labelled) return;
    this.#labelled = record;
    const { overlay } = this.#parts.services;
    const options = { cohortLimit: 1, collisionCapacity: 0, moving: false };
    if (record) overlay.setEntries(CCTV_PROJECTION_SOURCE_ID, [createCctvProjectionOverlayEntry(record)], options);
    else overlay.clearSource(CCTV_PROJECTION_SOURCE_ID);
  }
}

function createCctvProjectionOverlayEntry(record: CctvRecord): WorldOverlayEntry {
  return {
    id: record.camera.id,
    // A function, so that the label follows the frustum when its geometry is rebuilt; it gives
    // undefined while there is no frustum.
    position: () => record.frustum?.positions.label,
    variant: 'selected',
    selected: true,
    protected: true,
    paintLane: 'selected',
    collisionGroup: 'ambient-card',
    priority: Number.MAX_SAFE_INTEGER - 1,
    title: record.camera.name,
    details: [],
    accent: '#6be8ff',
    interactive: false,
    gapPx: 6,
    verticalOnly: true,
    placement: 'above',
    edgeFade: 'keyhole',
    horizonCull: true,
    terrainOcclusion: false,
  };
}
