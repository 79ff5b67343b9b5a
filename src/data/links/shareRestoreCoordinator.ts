import { messageOf } from '../../../contract/messageOf.ts';
import type { NavigationTicket } from '../../app/navigation.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import { onGlobeGesture } from '../../overlay/camera/globeGesture.ts';
import type { LayerState } from '../layerState/layerStateCodec.ts';
import {
  LayerStateCoordinator,
  type LayerStateCoordinatorOptions,
  type RestoredLayer,
} from '../layerState/layerStateCoordinator.ts';
import type { TrackingRestoreStatus } from '../layerState/sharedTracking.ts';
import type { DataManager } from '../manager/dataManager.ts';
import type { NavigationCoordinator } from './navigationCoordinator.ts';
import type { InitialShareState, ShareApplyResult, ShareLinkManager } from './shareLinkManager.ts';

export interface ShareRestoreCoordinatorOptions {
  readonly viewer: GlobeViewer;
  readonly navigation: NavigationCoordinator;
  /** Publishes the present settings to the address. */
  readonly syncShareState?: () => void;
  /** Shows the options of the 3D aircraft models. */
  readonly syncModels3d?: (state: LayerState) => void;
  /** Shows a notice on the status line: an error for a few seconds, unless the options say otherwise. */
  readonly showStatus?: (label: string, options?: StatusOptions) => void;
  /** Whoever holds the notice that is shown now. */
  readonly feedback?: { globalStatusNotice?: { readonly state?: string } | null };
  readonly updateFeedback?: () => void;
  /** For the layer state: storage, clock, and the context mode. Read when the layers are connected. */
  readonly layerState?: Pick<LayerStateCoordinatorOptions, 'storage' | 'now' | 'setTimer' | 'clearTimer' | 'shownMode'>;
}

interface StatusOptions {
  state?: string;
  detail?: string;
  persistent?: boolean;
}

/** How the view that the page was opened with came back. */
export interface InitialShareRestoreResult {
  readonly status: 'not-requested' | 'settled' | 'failed' | 'destroyed';
  readonly share?: ShareApplyResult | null;
  readonly layers?: readonly RestoredLayer[];
  readonly tracking?: TrackingRestoreStatus | { readonly status: 'superseded'; readonly cleared: boolean };
  readonly error?: string;
}

declare global {
  interface WindowEventMap {
    'zlm:initial-share-restore-settled': CustomEvent<InitialShareRestoreResult>;
  }
}

/** Lets the page come up before the camera leaves for the shared view. */
const APPLY_DELAY_MS = 1500;
/** Counted from the camera's landing. A feed that hangs would hold the follow and the marks back for a minute. */
const MAX_LAYER_WAIT_MS = 5000;

/**
 * Brings back the view of the address the page was opened with: the camera and the settings, then the layers, and last
 * whatever was followed. A press or a turn of the wheel on the globe gives the camera back to the user at once.
 */
export class ShareRestoreCoordinator {
  readonly #options: ShareRestoreCoordinatorOptions;
  readonly #lifetime = new Lifetime();
  #links: ShareLinkManager | null = null;
  #shareState: InitialShareState | null = null;
  #hasShareState = false;
  /** Null when the camera was refused. */
  #ticket: NavigationTicket | null = null;
  #restorePromise: Promise<InitialShareRestoreResult> = Promise.resolve({ status: 'not-requested' });
  #resolveRestore: ((result: InitialShareRestoreResult) => void) | null = null;
  #layerState: LayerStateCoordinator | null = null;
  /** The user took the camera before there was a layer state to tell. */
  #selectionSuperseded = false;
  /** The follow whose notice is shown. */
  #acquiringKey: string | null = null;
  /** Keeps a late notice from replacing a newer one. */
  #noticeGeneration = 0;
  #toldSaveFailure = false;
  #destroyed = false;

  constructor(options: ShareRestoreCoordinatorOptions) {
    this.#options = options;
  }

  /** The page was opened with a view that is being restored. */
  get hasShareState(): boolean {
    return this.#hasShareState;
  }

  get initialShareState(): InitialShareState | null {
    return this.#shareState;
  }

  get initialRestorePromise(): Promise<InitialShareRestoreResult> {
    return this.#restorePromise;
  }

  attachLinks(shareLinkManager: ShareLinkManager): void {
    this.#links = shareLinkManager;
    this.#shareState = shareLinkManager.parseInitialHash();
  }

  start(): void {
    const { viewer, navigation, syncShareState } = this.#options;
    // What was followed is sought for minutes. It mustn't take the globe out of the user's hands then.
    const stopListening = onGlobeGesture(viewer.canvas, () => {
      stopListening();
      this.#selectionSuperseded = !this.#layerState;
      this.cancelSelection();
    });
    this.#lifetime.add(stopListening);
    if (!this.#shareState) {
      this.#restorePromise = Promise.resolve({ status: 'not-requested', share: null, layers: [] });
      syncShareState?.();
      return;
    }
    this.#hasShareState = true;
    this.#restorePromise = new Promise((resolve) => {
      this.#resolveRestore = resolve;
    });
    this.#ticket = navigation.reserve('shared view', { keep: 'pending' });
    this.#lifetime.timeout(() => this.#apply(), APPLY_DELAY_MS);
    for (const type of ['pointerdown', 'wheel'] as const) {
      this.#lifetime.listen(viewer.canvas, type, () => this.#onGesture(), { passive: true });
    }
  }

  /** Restores the layers of the link, or of this browser; from then on keeps what the user changes. */
  connect(dataManager: DataManager | null): void {
    this.#layerState?.destroy();
    this.#layerState = null;
    if (!dataManager || this.#destroyed) return;
    const layerState = new LayerStateCoordinator(dataManager, this.#links, {
      ...this.#options.layerState,
      onDurableStateChange: (state) => this.#options.syncModels3d?.(state),
      onTrackingRestoreStatus: (status) => this.#onTrackingStatus(status),
      onSaveFailed: () => this.#tellSaveFailure(),
    });
    this.#layerState = layerState;
    layerState.start({
      shareLayerState: this.#shareState?.layerState,
      shareCreatedAtMs: this.#shareState?.sharedAtMs,
      allowLocalState: !this.#shareState,
    });
    if (this.#selectionSuperseded) {
      layerState.cancelPendingShareTracking('superseded-before-layer-coordinator-start', { clearSelection: true });
    }
  }

  /** Somebody moved the camera; true when that ended a shared follow. */
  cancelSelection(): boolean {
    if (this.#resolveRestore && !this.#layerState) this.#selectionSuperseded = true;
    const reason = 'superseded-by-explicit-navigation';
    return this.#layerState?.cancelPendingShareTracking(reason, { clearSelection: true }) === true;
  }

  getDiagnostics() {
    return {
      restoring: this.#resolveRestore !== null,
      shareState: this.#shareState,
      layerSource: this.#layerState?.source ?? null,
      layerState: this.#layerState?.getDurableState() ?? null,
      layerResults: this.#layerState?.lastRestoreResults ?? [],
    };
  }

  destroy(): void {
    if (this.#destroyed) return;
    this.#destroyed = true;
    this.#noticeGeneration += 1;
    this.#acquiringKey = null;
    this.#layerState?.destroy();
    this.#settle({ status: 'destroyed', share: null, layers: [] });
    this.#lifetime.destroy();
  }

  async #apply(): Promise<void> {
    const links = this.#links!;
    const ticket = this.#ticket;
    try {
      const share = await links.applyState(this.#shareState, ticket?.claim() ? ticket : null);
      const layers = await this.#waitForLayers();
      const tracking =
        share.camera === 'applied'
          ? await this.#layerState?.restoreShareTrackingSelection()
          : ({ status: 'superseded', cleared: this.#cancelTracking('shared-camera-superseded') } as const);
      links.completeInitialRestore();
      this.#settle({ status: 'settled', share, layers, tracking });
    } catch (error) {
      console.error('[Init] The shared view could not be restored:', error);
      links.completeInitialRestore();
      const message = messageOf(error);
      this.#settle({ status: 'failed', error: message, share: null, layers: [] });
    }
  }

  /** Slow layers go on loading afterwards, and the result is empty then. The followed layer is always waited for. */
  async #waitForLayers(): Promise<readonly RestoredLayer[]> {
    const layerState = this.#layerState;
    if (!layerState) return [];
    const timeout = new Promise<void>((resolve) => this.#lifetime.timeout(resolve, MAX_LAYER_WAIT_MS));
    const withoutSlowLayers = timeout.then(() => layerState.waitForFollowedLayer()).then(() => []);
    return Promise.race([layerState.restorePromise, withoutSlowLayers]);
  }

  #cancelTracking(reason: string): boolean {
    return this.#layerState?.cancelPendingShareTracking(reason, { clearSelection: true }) === true;
  }

  #settle(result: InitialShareRestoreResult): void {
    const resolve = this.#resolveRestore;
    if (!resolve) return;
    this.#resolveRestore = null;
    resolve(result);
    window.dispatchEvent(new CustomEvent('zlm:initial-share-restore-settled', { detail: result }));
  }

  #onGesture(): void {
    // Once the user has the camera, further gestures must not end what they started meanwhile.
    if (!this.#resolveRestore || !this.#ticket?.isCurrent()) return;
    this.#options.navigation.stampNavigation();
    this.#links?.cancelCameraFlight();
  }

  #tellSaveFailure(): void {
    if (this.#toldSaveFailure) return;
    this.#toldSaveFailure = true;
    this.#options.showStatus?.('LAYERS NOT SAVED', { detail: 'BROWSER STORAGE IS FULL OR BLOCKED' });
  }

  #onTrackingStatus({ layerId, targetId, label, classification }: TrackingRestoreStatus): void {
    if (this.#destroyed) return;
    const { feedback, showStatus, updateFeedback } = this.#options;
    const key = `${layerId}:${targetId}`;
    if (classification === 'pending') {
      this.#noticeGeneration += 1;
      this.#acquiringKey = key;
      const detail = `SHARED ${(label ?? 'subject').toUpperCase()}`;
      showStatus?.('ACQUIRING', { state: 'acquiring', detail, persistent: true });
      return;
    }
    if (key === this.#acquiringKey) {
      this.#acquiringKey = null;
      if (feedback?.globalStatusNotice?.state === 'acquiring') {
        feedback.globalStatusNotice = null;
        updateFeedback?.();
      }
    }
    if (classification === 'followed' || classification === 'cancelled' || this.#acquiringKey) return;
    this.#noticeGeneration += 1;
    void this.#showWhenVisible(givenUpMessage(classification, label ?? 'entity'), this.#noticeGeneration);
  }

  /** The loading screen hides the status line until the restore is over, and a moment longer while it fades. */
  async #showWhenVisible(message: string, notice: number): Promise<void> {
    await this.#restorePromise;
    const isCurrent = () => notice === this.#noticeGeneration;
    const show = () => {
      if (!isCurrent()) return;
      this.#noticeGeneration += 1;
      this.#options.showStatus?.(message);
    };
    this.#lifetime.frame(() => {
      if (!isCurrent()) return;
      const loadingScreen = document.getElementById('loading-screen');
      if (!loadingScreen || getComputedStyle(loadingScreen).visibility === 'hidden') return show();
      this.#lifetime.listen(loadingScreen, 'transitionend', show, { once: true });
      this.#lifetime.timeout(show, 1000);
    });
  }
}

function givenUpMessage(classification: TrackingRestoreStatus['classification'], label: string): string {
  if (classification === 'expired') return `Shared ${label} follow expired`;
  if (classification === 'source-unavailable') return `Shared ${label} could not be restored — feed unavailable`;
  return `Shared ${label} is unavailable`;
}
