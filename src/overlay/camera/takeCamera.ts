import type { GlobeViewer } from '../../engine/globeViewer.ts';

/** After a stutter or a long sleep the camera goes on from where it was instead of leaping ahead. */
export const MAX_STEP_S = 0.25;

let stopHolder: (() => void) | undefined;

/**
 * Makes the caller the only one who moves the camera frame by frame. `stop` is called when somebody newer takes it, or
 * when the globe begins to follow something. Returns the release, to be called when the caller is done.
 */
export function takeCamera(viewer: GlobeViewer, stop: () => void): () => void {
  freeCamera();
  stopHolder = stop;
  const stopListening = viewer.trackedEntityChanged.addEventListener((entity?: object) => {
    if (entity) stop();
  });
  return () => {
    stopListening();
    if (stopHolder === stop) stopHolder = undefined;
  };
}

/** Whether the camera stays with a contact, behind it or in its cockpit. A move that nobody ordered then yields. */
export function isFollowingContact(viewer: GlobeViewer): boolean {
  return Boolean(viewer.trackedEntity || globalThis.document?.body.classList.contains('cockpit-mode'));
}

/** Stops whoever moves the camera frame by frame. */
export function freeCamera(): void {
  stopHolder?.();
}
