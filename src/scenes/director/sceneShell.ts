import type { CameraPose } from '../../engine/cameraPose.ts';
import type { VisualDraft } from '../document/normalizeProject.ts';
import type { ShotVisual } from '../document/sceneProject.ts';

/** What scenes ask of the page's controls. */
export interface SceneShell {
  getCameraState(): CameraPose | null;
  subscribeCameraHandoff(listener: () => void): () => void;
  clearSearchedLocation(): void;
  setRecordingMode(on: boolean, settings?: { hidePanels: boolean; hudMode: string; safeFrame: string }): void;
  showToast(text: string, durationMs?: number): void;
  getVisualState(): VisualDraft;
  applyVisualState(visual: ShotVisual, options: { isCurrent(): boolean }): Promise<unknown>;
  getContextModeState(): { readonly mode?: string | null; readonly entering?: string | null };
  setContextMode(mode: 'off'): Promise<{ readonly ok: boolean; readonly error?: string | null }>;
}
