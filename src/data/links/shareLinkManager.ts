import { EasingFunction } from '@cesium/engine';
import { heightAboveGround } from '../../app/ground/heightAboveGround.ts';
import type { TerrainHeights } from '../../app/ground/terrainHeights.ts';
import type { NavigationTicket } from '../../app/navigation.ts';
import { governorRequestRender } from '../../app/renderGovernor.ts';
import { type CameraPose, engineViewOf } from '../../engine/cameraPose.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { listenToScene } from '../../engine/sceneEvents.ts';
import { debounced } from '../../lib/debounced.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import { readLinkedPose } from '../../overlay/camera/takeCamera.ts';
import { normalizeLabelStrategy } from '../../overlay/labels/labelQuotas.ts';
import type { LayerState } from '../layerState/layerStateCodec.ts';
import {
  clampScopeTerminusPct,
  type PanelState,
  parseShareHash,
  reachablePose,
  roundWithin,
  type SharedView,
  type ShareState,
  type StyleParams,
  type VisualShareState,
  writeShareHash,
} from './shareHash.ts';

const SHARE_HASH_DEBOUNCE_MS = 500;

/** What a restore sets, apart from the camera and the layers. Absent parts were changed by the user meanwhile. */
export type RestoredSettings = Partial<VisualShareState> & {
  mapStack?: string;
  panelState?: PanelState | null;
};

export interface ShareLinkManagerOptions {
  /** Applies the settings of a shared view. */
  onRestore?: (settings: RestoredSettings) => unknown;
  /** Ends the camera flight that the manager started. */
  cancelOwnedNavigation?: () => void;
  onAddressWritten?: () => void;
  /** Keeps a shared view out of the mountains. */
  terrain?: Pick<TerrainHeights, 'resolveEllipsoidalGround'>;
}

export type RestoreLane = 'visual' | 'map' | 'panel';

/** How often the user changed something while a shared view waits to be applied. */
interface RestoreAuthority {
  visual: number;
  map: number;
  readonly panels: Map<string, number>;
}

/** A view read from the page's address, with the user's changes counted up to then. */
export interface InitialShareState extends ShareState {
  readonly restoreAuthority?: RestoreAuthority;
}

export interface ShareApplyResult {
  readonly succeeded: boolean;
  readonly reason?: 'unavailable';
  readonly camera?: CameraOutcome;
  readonly visual?: LaneOutcome;
  readonly map?: LaneOutcome;
  readonly panels?: LaneOutcome;
}
export type CameraOutcome = 'applied' | 'superseded' | 'cancelled' | 'skipped' | 'destroyed';
type LaneOutcome = 'applied' | 'skipped' | 'superseded';

/** The visual settings as they are published; what is left out stays as it was. */
export type PublishedSettings = Partial<{
  bloomEnabled: boolean;
  sharpenEnabled: boolean;
  bloomIntensity: number;
  bloomVersion: number;
  sharpenIntensity: number;
  hudVariant: string;
  hudVisible: boolean;
  detectionMode: string;
  detectionDensity: number;
  detectionAllocation: string;
  detectionFadePct: number;
  detectionOutsideOpacityPct: number;
  celestialRingEnabled: boolean;
  scopeEnabled: boolean;
  scopeFeatherPct: number;
  scopeTerminusPct: number | null;
  mapStack: string;
}>;

interface CameraFlight {
  readonly ticket: NavigationTicket;
  readonly settle: (outcome: CameraOutcome) => void;
}

/**
 * Keeps the page's address a link to what the user sees, and applies the view that the page was opened with. Until
 * that is done the address stays as it came, and whatever the user changes wins over it.
 */
export class ShareLinkManager {
  readonly #viewer: GlobeViewer;
  readonly #options: ShareLinkManagerOptions;
  readonly #lifetime = new Lifetime();
  /** What the address will say next of everything that isn't asked for when it is written. */
  #settings: Omit<VisualShareState, 'styleParams'> & { mapStack: string } = {
    style: 'normal',
    bloom: false,
    sharpen: false,
    bloomIntensity: 0,
    bloomVersion: 2,
    sharpenIntensity: 49,
    hudVariant: 'tactical',
    hudVisible: false,
    detectionMode: 'OFF',
    detectionDensity: 50,
    detectionAllocation: 'ELASTIC',
    detectionFadePct: 7,
    detectionOutsideOpacityPct: 1,
    celestialRing: false,
    scopeEnabled: true,
    scopeFeatherPct: 11,
    scopeTerminusPct: null,
    mapStack: 'photoreal',
  };
  #readLayerState: (() => LayerState | null) | null = null;
  #readPanelState: (() => PanelState | null) | null = null;
  #readStyleParams: ((styleId: string) => StyleParams | null) | null = null;
  readonly #updateSoon = debounced(this.#lifetime, SHARE_HASH_DEBOUNCE_MS, () => this.#updateHash());
  #restorePending = false;
  readonly #authority: RestoreAuthority = { visual: 0, map: 0, panels: new Map() };
  #flight: CameraFlight | null = null;

  constructor(viewer: GlobeViewer, options: ShareLinkManagerOptions = {}) {
    this.#viewer = viewer;
    this.#options = options;
    const { changed, moveEnd } = viewer.camera;
    this.#lifetime.listen(window, 'hashchange', ({ newURL }) => this.#openLink(newURL));
    this.#lifetime.add(listenToScene(changed, 'Share link', this.#updateSoon));
    // The engine reports only large steps as changes, so the end of a move tells of the small ones: half a second late.
    this.#lifetime.add(listenToScene(moveEnd, 'Share link', () => this.#updateHash()));
  }

  /** The view that the page was opened with doesn't stand yet. */
  get isRestorePending(): boolean {
    return this.#restorePending;
  }

  /** Reads the view that the page was opened with; null when its address shows none. */
  parseInitialHash(): InitialShareState | null {
    const state = parseShareHash(window.location.hash);
    if (!state) return null;
    this.#restorePending = true;
    const { visual, map, panels } = this.#authority;
    return { ...state, restoreAuthority: { visual, map, panels: new Map(panels) } };
  }

  /**
   * Shows a shared view, apart from its layers. Without the right to the camera, that stays where it is. Resolves once
   * the camera has arrived or was taken over.
   */
  async applyState(state: InitialShareState | null, ticket: NavigationTicket | null): Promise<ShareApplyResult> {
    if (this.#lifetime.destroyed || !state) return { succeeded: false, reason: 'unavailable' };
    const flight = ticket ? this.#flyTo(state, ticket) : 'skipped';

    const { lat, lon, alt, heading, pitch, roll, mapStack, panelState, restoreAuthority, ...others } = state;
    const { layerState, layerStateInvalid, sharedAtMs, ...visual } = others;
    const isCurrent = (lane: 'visual' | 'map') => !restoreAuthority || restoreAuthority[lane] === this.#authority[lane];
    const visualIsCurrent = isCurrent('visual');
    const mapIsCurrent = isCurrent('map');
    const specs = panelState?.specs.filter(
      ({ id }) => !restoreAuthority || (restoreAuthority.panels.get(id) ?? 0) === (this.#authority.panels.get(id) ?? 0),
    );
    const panels = specs?.length ? { specs } : null;

    const { onRestore } = this.#options;
    await onRestore?.({
      ...(visualIsCurrent && visual),
      ...(mapIsCurrent && { mapStack }),
      panelState: panels,
    });
    const done: LaneOutcome = onRestore ? 'applied' : 'skipped';
    return {
      camera: await flight,
      visual: visualIsCurrent ? done : 'superseded',
      map: mapIsCurrent ? done : 'superseded',
      panels: panels ? done : panelState ? 'superseded' : 'skipped',
      succeeded: !this.#lifetime.destroyed,
    };
  }

  /** From now on the address follows the view. */
  completeInitialRestore(): void {
    if (!this.#restorePending) return;
    this.#restorePending = false;
    this.#updateSoon();
  }

  /** The user changed something that a waiting shared view would set, and keeps it. */
  claimRestoreLane(lane: RestoreLane, panelId: string | null = null): void {
    if (!this.#restorePending) return;
    const { panels } = this.#authority;
    if (lane === 'panel') {
      if (panelId) panels.set(panelId, (panels.get(panelId) ?? 0) + 1);
    } else if (lane === 'visual' || lane === 'map') {
      this.#authority[lane] += 1;
    }
  }

  /** Gives the camera back at once when a shared view is being flown to: the globe ignores the user until then. */
  cancelCameraFlight(): void {
    if (this.#flight) this.#options.cancelOwnedNavigation?.();
  }

  setLayerStateProvider(read: (() => LayerState | null) | null): void {
    this.#readLayerState = read;
  }

  setPanelStateProvider(read: (() => PanelState | null) | null): void {
    this.#readPanelState = read;
  }

  setStyleParamStateProvider(read: ((styleId: string) => StyleParams | null) | null): void {
    this.#readStyleParams = read;
  }

  onLayerStateChange(): void {
    this.#updateSoon();
  }

  onPanelStateChange(panelId: string | null = null): void {
    if (panelId) this.claimRestoreLane('panel', panelId);
    this.#updateSoon();
  }

  onStyleChange(style: string): void {
    this.#settings = { ...this.#settings, style };
    this.#updateSoon();
  }

  onToggleChange(bloom: boolean, sharpen: boolean, published: PublishedSettings = {}): void {
    const { celestialRingEnabled, ...others } = published;
    const usable = Object.entries(others).filter(([, value]) => value !== undefined && !Number.isNaN(value));
    const settings = { ...this.#settings, ...Object.fromEntries(usable), bloom, sharpen };
    this.#settings = {
      ...settings,
      celestialRing: celestialRingEnabled ?? settings.celestialRing,
      detectionMode: settings.detectionMode.toUpperCase(),
      detectionAllocation: normalizeLabelStrategy(settings.detectionAllocation),
      detectionFadePct: roundWithin(settings.detectionFadePct, 0, 40),
      detectionOutsideOpacityPct: roundWithin(settings.detectionOutsideOpacityPct, 0, 100),
      scopeFeatherPct: roundWithin(settings.scopeFeatherPct, 0, 100),
      scopeTerminusPct: clampScopeTerminusPct(settings.scopeTerminusPct),
    };
    this.#updateSoon();
  }

  /** Puts a link to the present view on the clipboard, marked with the time; false when that failed. */
  async copyLink({ nowMs = Date.now() } = {}): Promise<boolean> {
    const params = this.#buildHashParams();
    if (!params) return false;
    params.set('at', String(Math.floor(nowMs / 1000)));
    try {
      await navigator.clipboard.writeText(withHash(location.href, params));
      return true;
    } catch {
      return false;
    }
  }

  destroy(): void {
    if (this.#lifetime.destroyed) return;
    this.#lifetime.destroy();
    const flight = this.#flight;
    flight?.settle('destroyed');
    if (flight?.ticket.isCurrent()) this.#options.cancelOwnedNavigation?.();
    this.#readLayerState = this.#readPanelState = this.#readStyleParams = null;
  }

  /** A link pasted into the open page, or gone back to, opens as in a new one. */
  #openLink(address: string): void {
    if (!parseShareHash(new URL(address).hash)) return;
    this.destroy(); // nothing may write over the address before it is read
    history.replaceState(history.state, '', address);
    location.reload();
  }

  #updateHash(): void {
    const params = this.#restorePending ? null : this.#buildHashParams();
    if (!params) return;
    history.replaceState(history.state, '', withHash(location.href, params));
    this.#options.onAddressWritten?.();
  }

  #buildHashParams(): URLSearchParams | null {
    const pose = this.#lifetime.destroyed ? null : readLinkedPose(this.#viewer);
    if (!pose) return null;
    const view: SharedView = {
      ...pose,
      ...this.#settings,
      styleParams: this.#readStyleParams?.(this.#settings.style) ?? null,
      layerState: this.#readLayerState?.() ?? null,
      panelState: this.#readPanelState?.() ?? null,
    };
    return writeShareHash(view);
  }

  /** Resolves with what became of the flight; never rejects. */
  async #flyTo(shared: CameraPose, ticket: NavigationTicket): Promise<CameraOutcome> {
    const { terrain } = this.#options;
    const { lat, lon, alt, ...direction } = reachablePose(shared);
    const height = terrain ? await heightAboveGround(terrain, { lat, lon, heightM: alt }) : alt;
    if (this.#lifetime.destroyed) return 'destroyed';
    if (!ticket.isCurrent()) return 'superseded';
    const { camera } = this.#viewer;
    const pose = engineViewOf({ lat, lon, alt: height, ...direction });
    return new Promise((resolve) => {
      const flight: CameraFlight = {
        ticket,
        settle: (outcome) => {
          if (this.#flight === flight) this.#flight = null;
          resolve(outcome);
        },
      };
      this.#flight = flight;
      camera.flyTo({
        ...pose,
        duration: 3,
        easingFunction: EasingFunction.CUBIC_IN_OUT,
        complete: () => {
          if (this.#flight !== flight || !ticket.isCurrent()) return flight.settle('superseded');
          camera.setView(pose);
          governorRequestRender('shared-view');
          flight.settle('applied');
        },
        cancel: () => flight.settle('cancelled'),
      });
    });
  }
}

function withHash(address: string, params: URLSearchParams): string {
  return `${address.split('#', 1)[0]}#${params}`;
}
