import { Matrix4 } from '@cesium/engine';
import { FOLLOWED_LAYERS } from '../../app/followedLayers.ts';
import type { Kept, MoveOptions, Navigation, NavigationTicket } from '../../app/navigation.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { freeCamera } from '../../overlay/camera/takeCamera.ts';
import type { ChangeOrigin, RestoreCancellation } from '../dataLayer.ts';
import type { DataManager } from '../manager/dataManager.ts';
import { createProductState, type StateListener } from './productState.ts';

/** A layer that can follow one of its objects with the camera. */
interface FollowingLayer {
  /** Drops a follow that waits for its object. */
  cancelPendingTrackingRestore?(cancellation: RestoreCancellation): void;
  /** What it follows now. */
  getTrackedInfo?(): unknown;
  stopTracking?(options: { origin: ChangeOrigin }): unknown;
}

/** Whoever may hold the camera, by layer id. */
export interface TrackingLayers {
  readonly flights?: FollowingLayer;
  readonly military?: FollowingLayer;
  readonly satellites?: FollowingLayer;
  readonly 'ais-live-vessels'?: { clearSelection?(): unknown };
  readonly 'military-awareness'?: {
    /** Answers whether it had a subject. */
    releaseCameraOwnership?(options: { preserveVesselSelection: boolean; origin: ChangeOrigin }): unknown;
  };
  readonly 'rocket-launches'?: { releaseCameraOwnership?(): unknown };
}

export interface NavigationCoordinatorOptions {
  readonly viewer: GlobeViewer;
  readonly tracking?: TrackingLayers;
  readonly searchInput?: HTMLInputElement | null;
  /** Ends the camera verb that is moving the camera. */
  readonly interruptCameraMotion?: (reason: string) => unknown;
  readonly isCockpitActive?: () => boolean;
  /** Removes the mark of the last search. */
  readonly clearLocation?: () => void;
  /** True when a pending shared follow was cleared. */
  readonly cancelShareSelection?: () => boolean;
  readonly getDataManager?: () => DataManager | null | undefined;
  readonly stopOrbit?: () => void;
  readonly showToast?: (text: string) => void;
  /** Ends a running tilt or turn to the north. */
  readonly cancelOrientation?: () => void;
  /** Ends the check that lifts the camera out of the ground after a flight. */
  readonly cancelClearanceLift?: (viewer: GlobeViewer) => void;
}

export interface StampOptions {
  cancelPendingSelection?: boolean;
  clearSearchedLocation?: boolean;
}

interface ReleaseOptions {
  preserveVesselSelection?: boolean;
  preserveCameraFlight?: boolean;
  trackingOrigin?: ChangeOrigin;
}

/**
 * Decides who owns the camera: the policy behind `navigation`. Every ordered move stamps a new generation; whoever
 * waited for an answer compares the generation it was given before it touches the camera.
 */
export class NavigationCoordinator implements Navigation {
  /** The search that the search box shows as running. */
  activeLocationSearchGeneration: number | null = null;

  readonly #options: NavigationCoordinatorOptions;
  readonly #tracking: TrackingLayers;
  #generation = 0;
  readonly #cameraHandoffs = createProductState(() => ({ generation: this.#generation }));
  #disposed = false;

  constructor(options: NavigationCoordinatorOptions) {
    this.#options = options;
    this.#tracking = options.tracking ?? {};
  }

  /** Takes the camera, and cancels older moves and pending restores. */
  stampNavigation({ cancelPendingSelection = true, clearSearchedLocation = true }: StampOptions = {}): number {
    const { viewer, cancelClearanceLift, cancelOrientation, clearLocation } = this.#options;
    cancelClearanceLift?.(viewer);
    cancelOrientation?.();
    this.#generation += 1;
    const generation = this.#generation;
    this.#cameraHandoffs.publish();
    if (clearSearchedLocation) clearLocation?.();
    if (cancelPendingSelection && !this.#cancelPendingFollows()) this.#forgetIdleFollows();
    if (this.activeLocationSearchGeneration !== null) {
      this.settleLocationSearchUi(this.activeLocationSearchGeneration);
    }
    return generation;
  }

  /** Frees the camera from every layer and motion; true when Global Context had a subject. */
  releaseFollowCamera({
    preserveVesselSelection = true,
    preserveCameraFlight = false,
    trackingOrigin: origin = 'tool',
  }: ReleaseOptions = {}): boolean {
    const { viewer, interruptCameraMotion, stopOrbit } = this.#options;
    const layers = this.#tracking;
    const hadSubject = attemptOrWarn(() =>
      layers['military-awareness']?.releaseCameraOwnership?.({ preserveVesselSelection, origin }),
    );
    if (hadSubject === undefined) {
      attemptOrWarn(() => layers.flights?.stopTracking?.({ origin }));
      attemptOrWarn(() => layers.military?.stopTracking?.({ origin }));
      if (!preserveVesselSelection) attemptOrWarn(() => layers['ais-live-vessels']?.clearSelection?.());
    }
    attemptOrWarn(() => layers.satellites?.stopTracking?.({ origin }));
    attemptOrWarn(() => layers['rocket-launches']?.releaseCameraOwnership?.());

    viewer.trackedEntity = undefined;
    interruptCameraMotion?.('explicit-navigation');
    stopOrbit?.();
    freeCamera();
    if (!preserveCameraFlight) viewer.camera.cancelFlight();
    attemptOrWarn(() => viewer.camera.lookAtTransform(Matrix4.IDENTITY));
    return hadSubject === true;
  }

  order<T>(noun: string, move: () => T, { keep }: MoveOptions = {}): T | false {
    if (!this.#mayNavigate(noun)) return false;
    this.stampNavigation({
      cancelPendingSelection: keep !== 'view' && keep !== 'pending',
      clearSearchedLocation: keep !== 'view',
    });
    this.#release(keep);
    return move();
  }

  reserve(noun: string, { keep }: MoveOptions = {}): NavigationTicket | null {
    if (!this.#mayNavigate(noun)) return null;
    const generation = this.stampNavigation({ cancelPendingSelection: false, clearSearchedLocation: false });
    // A follow that began while the answer is awaited would win the camera.
    const keepsFollows = keep === 'pending' || this.#cancelPendingFollows();
    const isCurrent = () => generation === this.#generation;
    return {
      generation,
      isCurrent,
      claim: () => {
        if (!isCurrent() || !this.#mayNavigate('location')) return false;
        this.#options.clearLocation?.();
        if (!keepsFollows) this.#forgetIdleFollows();
        this.releaseFollowCamera();
        return true;
      },
    };
  }

  /** Resets the search box when it shows this search. A text that led nowhere can stay, to be corrected. */
  settleLocationSearchUi(generation: number, { keepsText = false } = {}): void {
    if (generation !== this.activeLocationSearchGeneration) return;
    this.activeLocationSearchGeneration = null;
    const { searchInput } = this.#options;
    if (!searchInput) return;
    searchInput.classList.remove('searching');
    if (keepsText) return;
    searchInput.classList.remove('expanded');
    searchInput.value = '';
    searchInput.blur();
  }

  /** Told of every later stamp, and once more at the end. */
  subscribeCameraHandoff(listener: StateListener<{ generation: number }, unknown>): () => void {
    return this.#cameraHandoffs.subscribe(listener, { emitCurrent: false });
  }

  /** From here on every guarded move is refused. */
  stop(): void {
    if (this.#disposed) return;
    this.#options.cancelClearanceLift?.(this.#options.viewer);
    this.#disposed = true;
    this.#cameraHandoffs.publish();
    this.#cameraHandoffs.destroy();
  }

  destroy(): void {
    this.stop();
    this.stampNavigation();
  }

  #mayNavigate(noun: string): boolean {
    if (this.#disposed) return false;
    const isCockpitActive = this.#options.isCockpitActive?.() === true;
    if (isCockpitActive) this.#options.showToast?.(`Exit cockpit to fly to a ${noun}`);
    return !isCockpitActive;
  }

  #release(keep: Kept | undefined): void {
    const { viewer, interruptCameraMotion, stopOrbit } = this.#options;
    if (keep === 'view') {
      interruptCameraMotion?.('camera-orientation');
      stopOrbit?.();
      viewer.camera.cancelFlight();
    } else if (keep === 'pending' || keep === 'followed') freeCamera();
    else {
      this.releaseFollowCamera({
        preserveCameraFlight: keep === 'flight',
        trackingOrigin: keep === 'wish' ? 'programmatic' : 'tool',
      });
    }
  }

  /** True when a shared one was cleared. */
  #cancelPendingFollows(): boolean {
    const cleared = this.#options.cancelShareSelection?.() === true;
    for (const { layerId } of FOLLOWED_LAYERS) {
      attemptOrWarn(() =>
        this.#tracking[layerId]?.cancelPendingTrackingRestore?.({
          origin: 'tool',
          reason: 'superseded-by-explicit-navigation',
        }),
      );
    }
    return cleared;
  }

  /** A follow that is kept but never began would otherwise come back at the next visit, or after a context mode. */
  #forgetIdleFollows(): void {
    for (const { layerId, optionKey } of FOLLOWED_LAYERS) {
      if (!attemptOrWarn(() => this.#tracking[layerId]?.getTrackedInfo?.()))
        this.#options.getDataManager?.()?.setLayerParams(layerId, { [optionKey]: null }, { origin: 'tool' });
    }
  }
}

/** A failing layer must not keep the others from letting go of the camera. */
function attemptOrWarn<T>(action: () => T): T | undefined {
  try {
    return action();
  } catch (error) {
    console.warn('[Navigation] A layer failed to release the camera:', error);
    return undefined;
  }
}
