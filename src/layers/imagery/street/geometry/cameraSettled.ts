import type { GlobeViewer } from '../../../../engine/globeViewer.ts';
import { listenToScene } from '../../../../engine/sceneEvents.ts';
import { debounced } from '../../../../lib/debounced.ts';
import { Lifetime } from '../../../../lib/lifetime.ts';

/** Calls back when the camera has come to rest, and each second while it doesn't. Returns a function that unsubscribes. */
export function onCameraSettled({ camera }: GlobeViewer, delayMs: number, callback: () => void): () => void {
  const on = new Lifetime();
  const restart = debounced(on, delayMs, callback);
  for (const event of [camera.changed, camera.moveEnd]) on.add(listenToScene(event, 'street-level', restart));
  return () => on.destroy();
}
