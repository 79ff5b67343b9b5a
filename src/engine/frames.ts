import { CesiumWidget } from '@cesium/engine';
import type { GlobeViewer } from './globeViewer.ts';

/**
 * Wraps every frame of the viewer's render loop in `around`, which can then catch what the engine throws while drawing.
 * Uncaught, such an error would stop the loop permanently.
 */
export function leadFrames(viewer: GlobeViewer, around: (draw: () => void) => void): void {
  const { _onRenderError } = viewer as unknown as { _onRenderError: () => void };
  viewer.scene.renderError.removeEventListener(_onRenderError);
  viewer.scene.rethrowRenderErrors = true;
  viewer.render = () => {
    try {
      around(() => CesiumWidget.prototype.render.call(viewer));
    } catch (error) {
      console.error('[Scene] A frame was lost:', error);
    }
  };
}

/** Counts the frames of a scene; -1 when it can't be known. */
export function frameNumberOf(scene: GlobeViewer['scene']): number {
  const { frameState } = scene as unknown as { frameState?: { frameNumber: number } };
  return frameState?.frameNumber ?? -1;
}
