import type { GlobeViewer } from '../../../../engine/globeViewer.ts';
import { listenToScene } from '../../../../engine/sceneEvents.ts';
import { debounced } from '../../../../lib/debounced.ts';
import { Lifetime } from '../../../../lib/lifetime.ts';

/** Calls back a moment after the camera has moved, and each second while it goes on. Returns a function that unsubscribes. */
export function onCameraMoved({ camera }: GlobeViewer, delayMs: number, callback: () => void): () => void {
  const on = new Lifetime();
  const restart = debounced(on, delayMs, callback);
  for (const event of [camera.changed, camera.moveEnd]) on.add(listenToScene(event, 'street-level', restart));
  return () => on.destroy();
}
