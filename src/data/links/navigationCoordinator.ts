import { Matrix4 } from '@cesium/engine';
import {
  beginDeferredNavigation,
  reassertNavigationHandoff,
  runExplicitNavigation,
} from '../../app/navigationAuthority.ts';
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

/** Whoever may hold the camera. */
export interface TrackingLayers {
  readonly flightsLayer?: FollowingLayer;
  readonly militaryFlightsLayer?: FollowingLayer;
  readonly satellitesLayer?: FollowingLayer;
  readonly aisLiveVesselsLayer?: { clearSelection?(): unknown };
  readonly militaryAwarenessLayer?: {
    /** Answers whether it had a subject. */
    releaseCameraOwnership?(options: { preserveVesselSelection: boolean; origin: ChangeOrigin }): unknown;
  };
  readonly rocketLaunchesLayer?: { releaseCameraOwnership?(): unknown };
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

export interface ReleaseOptions {
  preserveVesselSelection?: boolean;
  preserveCameraFlight?: boolean;
  trackingOrigin?: ChangeOrigin;
}

/**
 * Decides who owns the camera. Every explicit move stamps a new generation; whoever waited for an answer compares the
 * generation it was given before it touches the camera.
 */
export class NavigationCoordinator {
  navigationGeneration = 0;
  /** The search that the search box shows as running. */
  activeLocationSearchGeneration: number | null = null;

  readonly #options: NavigationCoordinatorOptions;
  readonly #tracking: TrackingLayers;
  readonly #cameraHandoffs = createProductState(() => ({ generation: this.navigationGeneration }));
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
    this.navigationGeneration += 1;
    const generation = this.navigationGeneration;
    this.#cameraHandoffs.publish();
    if (clearSearchedLocation) clearLocation?.();
    if (cancelPendingSelection) this.#cancelPendingSelection();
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
    const { flightsLayer, militaryFlightsLayer, satellitesLayer, aisLiveVesselsLayer } = this.#tracking;
    const { militaryAwarenessLayer, rocketLaunchesLayer } = this.#tracking;
    const hadSubject = attempt(() =>
      militaryAwarenessLayer?.releaseCameraOwnership?.({ preserveVesselSelection, origin }),
    );
    if (hadSubject === undefined) {
      attempt(() => flightsLayer?.stopTracking?.({ origin }));
      attempt(() => militaryFlightsLayer?.stopTracking?.({ origin }));
      if (!preserveVesselSelection) attempt(() => aisLiveVesselsLayer?.clearSelection?.());
    }
    attempt(() => satellitesLayer?.stopTracking?.({ origin }));
    attempt(() => rocketLaunchesLayer?.releaseCameraOwnership?.());

    viewer.trackedEntity = undefined;
    interruptCameraMotion?.('explicit-navigation');
    stopOrbit?.();
    freeCamera();
    if (!preserveCameraFlight) viewer.camera.cancelFlight();
    attempt(() => viewer.camera.lookAtTransform(Matrix4.IDENTITY));
    return hadSubject === true;
  }

  /** Runs a move that the user ordered; false when refused. The noun names its target in the refusal. */
  runExplicitNavigation<T>(
    noun: string | undefined,
    navigate: (generation: number) => T,
    releaseOptions?: ReleaseOptions,
  ): T | false {
    return runExplicitNavigation({
      ...this.#guard(),
      noun,
      stamp: () => this.stampNavigation(),
      release: () => this.releaseFollowCamera(releaseOptions),
      navigate,
    });
  }

  /** The same for a turn of the camera, which keeps whatever is followed. */
  runOrientation<T>(noun: string | undefined, navigate: (generation: number) => T): T | false {
    const { viewer, interruptCameraMotion, stopOrbit } = this.#options;
    return runExplicitNavigation({
      ...this.#guard(),
      noun,
      stamp: () => this.stampNavigation({ cancelPendingSelection: false, clearSearchedLocation: false }),
      release: () => {
        interruptCameraMotion?.('camera-orientation');
        stopOrbit?.();
        viewer.camera.cancelFlight();
      },
      navigate,
    });
  }

  /** The ticket of a move that must wait for an answer; false when refused. */
  beginDeferredNavigation(
    noun = 'location',
    { cancelPendingSelection = true }: Pick<StampOptions, 'cancelPendingSelection'> = {},
  ): number | false {
    const stamp = () => this.stampNavigation({ cancelPendingSelection, clearSearchedLocation: false });
    return beginDeferredNavigation({ ...this.#guard(), noun, stamp });
  }

  /** Whether the move with this ticket may happen now; if so, the camera is free. */
  reassertNavigationHandoff(generation: unknown): boolean {
    return reassertNavigationHandoff({
      ...this.#guard(),
      generation,
      currentGeneration: this.navigationGeneration,
      release: () => {
        this.#options.clearLocation?.();
        this.releaseFollowCamera();
      },
    });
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

  #guard() {
    return {
      disposed: this.#disposed,
      cockpitActive: this.#options.isCockpitActive?.() === true,
      showToast: this.#options.showToast,
    };
  }

  #cancelPendingSelection(): void {
    const { cancelShareSelection, getDataManager } = this.#options;
    const { flightsLayer, militaryFlightsLayer, satellitesLayer } = this.#tracking;
    const origin = 'tool';
    const follows = [
      { layer: flightsLayer, layerId: 'flights', key: 'selectedFlightsTrackingId' },
      { layer: militaryFlightsLayer, layerId: 'military', key: 'selectedMilitaryTrackingId' },
      { layer: satellitesLayer, layerId: 'satellites', key: 'selectedSatTrackingId' },
    ];
    const cleared = cancelShareSelection?.() === true;
    for (const { layer } of follows) {
      attempt(() => layer?.cancelPendingTrackingRestore?.({ origin, reason: 'superseded-by-explicit-navigation' }));
    }
    if (cleared) return;
    // A follow that is kept but never began would otherwise come back at the next visit.
    for (const { layer, layerId, key } of follows) {
      if (!attempt(() => layer?.getTrackedInfo?.()))
        getDataManager?.()?.setLayerParams(layerId, { [key]: null }, { origin });
    }
  }
}

/** A failing layer must not keep the others from letting go of the camera. */
function attempt<T>(action: () => T): T | undefined {
  try {
    return action();
  } catch (error) {
    console.warn('[Navigation] A layer failed to release the camera:', error);
    return undefined;
  }
}
