import { type CameraPose, readCameraPose } from '../../engine/cameraPose.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';

/** After a stutter or a long sleep the camera goes on from where it was instead of leaping ahead. */
export const MAX_STEP_S = 0.25;

let stopHolder: (() => void) | undefined;
let isFilmPlaying = false;
let keptPose: CameraPose | null = null;

/**
 * Makes the caller the only one who moves the camera frame by frame, or keeps it tied to a place. `stop` is called when
 * somebody newer takes it, or when the globe begins to follow something. Returns the release, to be called when the
 * caller is done.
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

/** Whether the camera stays with a contact, behind it or in its cockpit. */
export function isFollowingContact(viewer: GlobeViewer): boolean {
  return Boolean(viewer.trackedEntity || globalThis.document?.body.classList.contains('cockpit-mode'));
}

/** A film has the camera from its first shot to its last, also while a shot stands still. */
export function setFilmPlaying(isPlaying: boolean): void {
  isFilmPlaying = isPlaying;
}

/** Whether a move that nobody ordered may happen now. */
export function mayMoveUnasked(viewer: GlobeViewer): boolean {
  return !isFilmPlaying && !isFollowingContact(viewer);
}

/** Stops whoever has taken the camera. */
export function freeCamera(): void {
  stopHolder?.();
}

/** For a replay, whose views mean nothing without it: links show the present one until the returned function is called. */
export function keepLinkedPose({ camera }: GlobeViewer): () => void {
  const pose = readCameraPose(camera);
  keptPose = pose;
  return () => {
    if (keptPose === pose) keptPose = null;
  };
}

/** The view that a link leads to. Null while the camera has no place on Earth. */
export function readLinkedPose({ camera }: GlobeViewer): CameraPose | null {
  return keptPose ?? readCameraPose(camera);
}
