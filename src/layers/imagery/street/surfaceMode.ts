import type { MapStackController } from '../../../app/mapStacks/mapStackController.ts';
import { cameraNadir } from '../../../engine/inDegrees.ts';
import { onCameraMoved } from './geometry/cameraMoved.ts';
import { groundHeightUnderCamera } from './geometry/view.ts';
import type { SurfaceMode } from './streetProvider.ts';
import type { StreetState } from './streetState.ts';

const STREET_FOLLOW_MAP_STACK = 'photoreal';
/** Two limits, so that a camera near one doesn't have everything drawn again and again. */
const SURFACE_TERRAIN_BELOW_M = 1400;
const SURFACE_DRAPED_ABOVE_M = 1800;
const SURFACE_PREPARE_BELOW_M = 6000;
const SURFACE_DEBOUNCE_MS = 150;

function chooseSurfaceMode(current: SurfaceMode, heightM: number): SurfaceMode {
  const isLow = current === 'terrain' ? heightM <= SURFACE_DRAPED_ABOVE_M : heightM < SURFACE_TERRAIN_BELOW_M;
  return isLow ? 'terrain' : 'draped';
}

/**
 * Follows the map and the camera's height. Lines draped on 3D tiles climb over every tree and roof, so close above
 * these they get heights of their own.
 */
export function createSurfaceWatch(state: StreetState, on: { mapChange(): void; modeChange(): void }) {
  let controller: MapStackController | null = null;
  let unsubscribe: (() => void) | undefined;
  let stopWatching: (() => void) | undefined;
  const isPhotoreal = () => controller?.getActiveId() === STREET_FOLLOW_MAP_STACK;

  function updateSurfaceMode(): void {
    const { viewer, groundCaster } = state;
    let mode: SurfaceMode = 'draped';
    if (viewer && state.enabled && isPhotoreal()) {
      const { lon, lat } = cameraNadir(viewer.camera);
      const heightM = viewer.camera.positionCartographic.height - groundHeightUnderCamera(viewer, groundCaster);
      if (heightM < SURFACE_PREPARE_BELOW_M && groundCaster.groundAt(lon, lat) === null) {
        void groundCaster.prepare([[lon, lat]]).then((isReady) => isReady && updateSurfaceMode());
      }
      mode = chooseSurfaceMode(state.surface, heightM);
    }
    if (mode === state.surface) return;
    state.surface = mode;
    state.meshSampler.setEnabled(mode === 'terrain');
    on.modeChange();
  }

  function onMapChange(): void {
    state.street.followAvailable = isPhotoreal();
    on.mapChange();
    updateSurfaceMode();
  }

  return {
    attach(next: MapStackController | null): void {
      unsubscribe?.();
      controller = next;
      unsubscribe = next?.subscribe(onMapChange);
      onMapChange();
    },
    /** Call it when the layer was switched on or off. */
    sync(): void {
      stopWatching?.();
      const { viewer, enabled } = state;
      stopWatching = viewer && enabled ? onCameraMoved(viewer, SURFACE_DEBOUNCE_MS, updateSurfaceMode) : undefined;
      updateSurfaceMode();
    },
  };
}
