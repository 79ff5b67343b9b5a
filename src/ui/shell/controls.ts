import { Cartesian3, EasingFunction, Math as EngineMath } from '@cesium/engine';
import type { StateListener } from '../../data/links/productState.ts';
import type { PublishedSettings } from '../../data/links/shareLinkManager.ts';
import type { InitialShareRestoreResult } from '../../data/links/shareRestoreCoordinator.ts';
import type { DataManager } from '../../data/manager/dataManager.ts';
import { type CameraPose, readCameraPose } from '../../engine/cameraPose.ts';
import type { RecordingMode } from '../recording/recordingMode.ts';
import type { GlobeResetResult } from './globeReset.ts';
import type { CollapseOptions } from './panelChrome/panelChrome.ts';
import {
  type ShareChange,
  type ShellParts,
  type ShellServices,
  type ToolActionResult,
  toggleCleanView,
} from './shellParts.ts';
import { SHELL_STEPS, SHELL_TEARDOWN } from './shellSteps.ts';
import type { SubjectOperations } from './shellSubject.ts';
import { SHELL_SUBJECTS } from './subjects.ts';

const MIN_FLIGHT_S = 0.2;

export interface Controls extends SubjectOperations {}

/**
 * The page's controls as one object. `shellSteps.ts` builds and destroys the controllers; this class
 * holds the operations that the rest of the page may call, including those that each subject adds.
 */
// biome-ignore lint/suspicious/noUnsafeDeclarationMerging: the constructor takes over the subjects' operations
export class Controls {
  readonly #parts: ShellParts;
  #disposing: Promise<void> | null = null;

  constructor(services: ShellServices) {
    this.#parts = { ...services } as ShellParts; // the steps fill in the rest
    try {
      for (const step of SHELL_STEPS) step(this.#parts);
      for (const subject of SHELL_SUBJECTS) Object.assign(this, subject.operations?.(this.#parts));
    } catch (error) {
      this.dispose().catch((cause) => console.error('[Init] Some controls could not be taken down:', cause));
      throw error;
    }
  }

  /** Whether the page was opened with a view that is being restored. */
  get hasShareState(): boolean {
    return this.#parts.restore.hasShareState;
  }

  get initialRestorePromise(): Promise<InitialShareRestoreResult> {
    return this.#parts.restore.initialRestorePromise;
  }

  /** Call once every layer is registered. */
  attachDataManager(dataManager: DataManager): void {
    const parts = this.#parts;
    parts.bindings.attachDataManager(dataManager, () => {
      for (const subject of SHELL_SUBJECTS) subject.connect?.(parts, dataManager);
    });
  }

  subscribeShareState(
    listener: StateListener<PublishedSettings, ShareChange>,
    options?: { emitCurrent?: boolean },
  ): () => void {
    return this.#parts.shareState.subscribe(listener, options);
  }

  subscribeCameraHandoff(listener: StateListener<{ generation: number }, unknown>): () => void {
    return this.#parts.navigation.subscribeCameraHandoff(listener);
  }

  /** Of the map that is shown now. */
  get mapLabel(): string | null {
    return this.#parts.mapStackController?.getActiveStack()?.label ?? null;
  }

  async setMapStack(id: string): Promise<ToolActionResult> {
    const { mapStackController: controller, mapStackControls } = this.#parts;
    if (!controller) return { ok: false, error: 'Map stack controller unavailable' };
    const stacks = controller.getStacks();
    const stack = stacks.find((candidate) => candidate.id === id);
    if (!stack) return { ok: false, error: `Unknown map stack: ${id}`, available: stacks.map((each) => each.id) };
    if (!stack.available) {
      return {
        ok: false,
        error: stack.requiresIon
          ? `${stack.label} requires a Cesium ion token`
          : (stack.unavailableReason ?? `${stack.label} is unavailable`),
        activeStack: controller.getActiveId(),
      };
    }
    await mapStackControls.select(id).catch(() => {}); // told below
    const { activeId, lastError } = controller.getState();
    const ok = activeId === id;
    return { ok, activeStack: activeId, error: ok ? null : (lastError ?? 'Map stack did not switch') };
  }

  setCleanView(value?: unknown): ToolActionResult {
    this.toggleCleanView(value);
    return { ok: true, cleanView: isCleanView() };
  }

  /** Hides everything but the globe, or brings it back. */
  toggleCleanView(value?: unknown): void {
    toggleCleanView(this.#parts, value);
  }

  setPanelCollapsed(panelId: string, collapsed: boolean, options?: CollapseOptions): void {
    this.#parts.panels.setPanelCollapsed(panelId, collapsed, options);
  }

  showToast(text: string, durationMs?: number): void {
    this.#parts.feedback.showToast(text, durationMs);
  }

  setRecordingMode(...settings: Parameters<RecordingMode['setRecordingMode']>): void {
    this.#parts.recording.setRecordingMode(...settings);
  }

  getControlState(): Record<string, unknown> {
    const { mapStackController, aircraftDisplay, recording } = this.#parts;
    return {
      mapStack: mapStackController?.getActiveId() ?? null,
      models3d: aircraftDisplay.state,
      recording: recording.recording,
      cleanView: isCleanView(),
      ...Object.assign({}, ...SHELL_SUBJECTS.map((subject) => subject.controlState?.(this.#parts))),
    };
  }

  /** Null while the camera has no place on Earth. */
  getCameraState(): CameraPose | null {
    return readCameraPose(this.#parts.viewer.camera);
  }

  applyCameraState(state: Partial<CameraPose> | null | undefined, durationS = 2.8): void {
    if (!state || !isFiniteNumber(state.lat) || !isFiniteNumber(state.lon)) return;
    const angle = (degrees: number | undefined, otherwise: number) =>
      EngineMath.toRadians(isFiniteNumber(degrees) ? degrees : otherwise);
    this.#parts.viewer.camera.flyTo({
      destination: Cartesian3.fromDegrees(state.lon, state.lat, isFiniteNumber(state.alt) ? state.alt : 0),
      orientation: { heading: angle(state.heading, 0), pitch: angle(state.pitch, -35), roll: angle(state.roll, 0) },
      duration: Math.max(MIN_FLIGHT_S, durationS || 0),
      easingFunction: EasingFunction.CUBIC_IN_OUT,
    });
  }

  beginLocationNavigation(): boolean {
    this.#parts.navigation.stampNavigation();
    this.#parts.cockpitView.exit({ restoreTracking: false });
    return this.#parts.navigation.releaseFollowCamera({ preserveVesselSelection: false });
  }

  resetToGlobeView(): Promise<GlobeResetResult> {
    return this.#parts.globeReset.resetToGlobeView();
  }

  getDiagnostics() {
    return {
      controls: this.getControlState(),
      camera: this.getCameraState(),
      restore: this.#parts.restore.getDiagnostics(),
    };
  }

  /** Takes everything down, whatever fails on the way; the first failures are reported together at the end. */
  dispose(): Promise<void> {
    this.#disposing ??= takeDown(this.#parts);
    return this.#disposing;
  }
}

async function takeDown(parts: ShellParts): Promise<void> {
  const errors: unknown[] = [];
  for (const step of SHELL_TEARDOWN) {
    try {
      const pending = step(parts);
      if (pending instanceof Promise) await pending; // the rest goes at once, while the page still stands
    } catch (error) {
      errors.push(error);
    }
  }
  if (errors.length > 0) throw new AggregateError(errors, 'Some controls could not be taken down');
}

function isCleanView(): boolean {
  return document.body.classList.contains('ui-clean-view');
}

function isFiniteNumber(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value);
}
