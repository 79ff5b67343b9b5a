import type { GlobeViewer } from '../../../../engine/globeViewer.ts';
import { listenToScene } from '../../../../engine/sceneEvents.ts';

/** Calls back when the camera has reported no change for a while. Returns a function that unsubscribes. */
export function onCameraSettled({ camera }: GlobeViewer, delayMs: number, callback: () => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const restart = () => {
    clearTimeout(timer);
    timer = setTimeout(callback, delayMs);
  };
  const removals = [camera.changed, camera.moveEnd].map((event) => listenToScene(event, 'street-level', restart));
  return () => {
    clearTimeout(timer);
    for (const remove of removals) remove();
  };
}
