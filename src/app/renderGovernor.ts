import type { GlobeViewer } from '../engine/globeViewer.ts';

const MAX_LOGGED_REQUESTS = 16;

interface RenderRequest {
  readonly reason: string;
  /** Milliseconds since 1970. */
  readonly at: number;
}

export interface RenderGovernorDiagnostics {
  readonly installed: boolean;
  readonly mode: 'continuous' | 'idle';
  readonly holds: readonly string[];
  /** Requests made while nothing animated, oldest first. */
  readonly recentRequests: readonly RenderRequest[];
}

let governedViewer: GlobeViewer | null = null;
const holds = new Set<string>();
const requests: RenderRequest[] = [];

/**
 * Switches the viewer to rendering on demand: it draws only when a frame is requested, or while there is a hold.
 * Holds taken earlier take effect here.
 */
export function installRenderGovernor(viewer: GlobeViewer): void {
  if (!viewer?.scene) throw new TypeError('Installing the render governor requires a globe viewer');
  viewer.scene.maximumRenderTimeChange = Number.POSITIVE_INFINITY;
  governedViewer = viewer;
  applyMode();
}

/** Forgets the viewer and every hold. Does nothing for another viewer. */
export function uninstallRenderGovernor(viewer: GlobeViewer): void {
  if (!viewer || viewer !== governedViewer) return;
  governedViewer = null;
  holds.clear();
  requests.length = 0;
}

/** Draws every frame until the same key is released. A key is held once however often it is taken. */
export function holdContinuousRender(key: string): void {
  if (!key) return;
  holds.add(key);
  applyMode();
}

export function releaseContinuousRender(key: string): void {
  if (!key) return;
  holds.delete(key);
  applyMode();
}

/** Asks for one frame, saying why. */
export function governorRequestRender(reason = 'unspecified'): void {
  const scene = governedViewer?.scene;
  if (!scene) return;
  if (holds.size === 0) {
    requests.push({ reason, at: Date.now() });
    if (requests.length > MAX_LOGGED_REQUESTS) requests.shift();
  }
  scene.requestRender();
}

export function getRenderGovernorDiagnostics(): RenderGovernorDiagnostics {
  return {
    installed: governedViewer !== null,
    mode: holds.size > 0 ? 'continuous' : 'idle',
    holds: [...holds].sort(),
    recentRequests: [...requests],
  };
}

function applyMode(): void {
  const scene = governedViewer?.scene;
  const idle = holds.size === 0;
  if (!scene || scene.requestRenderMode === idle) return;
  scene.requestRenderMode = idle;
  // The state that the last animation left behind is drawn too.
  if (idle) scene.requestRender();
}

/** What layers are handed. */
export const renderGovernor = Object.freeze({
  governorRequestRender,
  holdContinuousRender,
  releaseContinuousRender,
});

export type RenderGovernor = typeof renderGovernor;
