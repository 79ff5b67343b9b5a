import { noradIdOf } from '../../../contract/tle.ts';
import { FOLLOWED_LAYERS, followedLayer } from '../../app/followedLayers.ts';
import type { ChangeOrigin } from '../../data/dataLayer.ts';
import type { NavigationCoordinator } from '../../data/links/navigationCoordinator.ts';
import type { ShareRestoreCoordinator } from '../../data/links/shareRestoreCoordinator.ts';
import type { DataManager } from '../../data/manager/dataManager.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { listenToScene } from '../../engine/sceneEvents.ts';
import { normalizeAddress } from '../../layers/aircraft/tracking/trackingWish.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import { endFlightsOnGesture } from '../../overlay/camera/globeGesture.ts';
import { freeCamera } from '../../overlay/camera/takeCamera.ts';
import { listenForWorldFocusRequests } from '../../overlay/camera/worldFocus.ts';
import type { LoadingFeedback } from '../messages/loadingFeedback.ts';

/** Sent by a layer when one of its objects was chosen, or let go. */
export interface AwarenessSelection {
  readonly origin?: ChangeOrigin;
  readonly layerId: string;
  readonly id?: unknown;
}

declare global {
  interface WindowEventMap {
    'zlm:awareness-subject-selected': CustomEvent<AwarenessSelection>;
    'zlm:awareness-subject-cleared': CustomEvent<AwarenessSelection>;
    /** Sent by code around the page that moves the camera by itself. */
    'zlm:navigation-authority-taken': CustomEvent<{
      /** Whether a shared follow that is still pending ends, too; it does unless this is false. */
      readonly cancelPendingSelection?: boolean;
    } | null>;
  }
}

export interface DataBindingsOptions {
  readonly viewer: GlobeViewer;
  readonly navigation: NavigationCoordinator;
  readonly feedback: LoadingFeedback;
  readonly restore: ShareRestoreCoordinator;
}

/** Joins the page's controls to the data manager, and the choices made on the globe to what links remember. */
export class DataBindings {
  readonly #options: DataBindingsOptions;
  readonly #lifetime = new Lifetime();
  #dataManager: DataManager | null = null;
  #unsubscribe = () => {};
  #hearsSelections = false;

  constructor(options: DataBindingsOptions) {
    this.#options = options;
  }

  get dataManager(): DataManager | null {
    return this.#dataManager;
  }

  /** From now on a layer that takes the camera ends whatever moves it or waits to, and a gesture ends a flight. */
  observeCamera(): void {
    const { viewer, navigation } = this.#options;
    this.#lifetime.add(endFlightsOnGesture(viewer));
    this.#lifetime.add(listenForWorldFocusRequests(viewer));
    this.#lifetime.add(
      listenToScene(viewer.trackedEntityChanged, 'navigation', (entity) => {
        if (entity) navigation.stampNavigation({ cancelPendingSelection: false });
      }),
    );
    this.#lifetime.listen(window, 'zlm:navigation-authority-taken', ({ detail }) => {
      navigation.stampNavigation({ cancelPendingSelection: detail?.cancelPendingSelection !== false });
      freeCamera();
    });
  }

  /** `beforeRestore` runs when the manager is known, and no layer is switched on yet. */
  attachDataManager(dataManager: DataManager, beforeRestore?: () => void): void {
    if (this.#lifetime.destroyed) return;
    const { feedback, restore } = this.#options;
    this.#dataManager = dataManager;
    this.#unsubscribe();
    feedback.updateTrafficSyncChip();
    this.#unsubscribe = dataManager.subscribe((event) => {
      feedback.loadingFeedbackEvent = event;
      feedback.updateGlobalLoadingFeedback();
    });
    feedback.updateGlobalLoadingFeedback();
    if (!this.#hearsSelections) {
      this.#hearsSelections = true;
      this.#lifetime.listen(window, 'zlm:awareness-subject-selected', ({ detail }) => this.#keepSelection(detail));
      this.#lifetime.listen(window, 'zlm:awareness-subject-cleared', ({ detail }) =>
        this.#keepSelection({ ...detail, id: null }),
      );
    }
    beforeRestore?.();
    restore.connect(dataManager);
  }

  stop(): void {
    this.#lifetime.destroy();
  }

  disconnect(): void {
    this.#unsubscribe();
    this.#unsubscribe = () => {};
    this.#dataManager = null;
  }

  /** The layer has followed the choice already; the data manager learns that the user wants it so. */
  #keepSelection({ origin = 'programmatic', layerId, id }: AwarenessSelection): void {
    const manager = this.#dataManager;
    if (!manager || !['user', 'voice', 'tool'].includes(origin)) return;
    const key = followedLayer(layerId)?.optionKey;
    if (!key) return;
    const target = layerId === 'satellites' ? noradIdOf(id) : normalizeAddress(id);
    if (target === null) {
      manager.adoptLayerParams(layerId, { [key]: null }, { origin });
      return;
    }
    if (manager.adoptLayerVisibility(layerId, true, { origin, adoptedFromSelection: true }) === false) return;
    for (const other of FOLLOWED_LAYERS) {
      if (other.layerId !== layerId && manager.layers.has(other.layerId)) {
        manager.setLayerParams(other.layerId, { [other.optionKey]: null }, { origin });
      }
    }
    manager.adoptLayerParams(layerId, { [key]: target }, { origin });
  }
}
