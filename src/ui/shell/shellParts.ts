import type { SurfaceServices } from '../../app/ground/surfaceServices.ts';
import type { MapStackController } from '../../app/mapStacks/mapStackController.ts';
import type { RequestServices } from '../../app/serverClient/requestServices.ts';
import type { ControlLayers } from '../../catalog/layerCatalog.ts';
import type { NavigationCoordinator } from '../../data/links/navigationCoordinator.ts';
import type { ProductState } from '../../data/links/productState.ts';
import type { PublishedSettings, ShareLinkManager } from '../../data/links/shareLinkManager.ts';
import type { ShareRestoreCoordinator } from '../../data/links/shareRestoreCoordinator.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import type { Lifetime } from '../../lib/lifetime.ts';
import type { SearchAndFlyTo } from '../../places/flights/searchAndFlyTo.ts';
import type { PlaceSearch } from '../../places/search/placeSearch.ts';
import type { CelestialRing } from '../../styles/celestial/celestialRing.ts';
import type { IntelHUD } from '../../styles/hud/intelHud.ts';
import type { VisualSettings } from '../../styles/settings/visualSettings.ts';
import type { CctvControls } from '../cctv/cctvControls.ts';
import type { CockpitCoordinator } from '../cockpit/cockpitCoordinator.ts';
import type { CockpitView } from '../cockpit/cockpitView.ts';
import type { CockpitDisplayPortal } from '../cockpit/displayPortal.ts';
import type { SetCockpitDisclosure } from '../cockpit/panels/utilityPopovers.ts';
import type { MapStackControls } from '../commandDock/mapStackControls.ts';
import type { ContextControls } from '../context/modes/contextControls.ts';
import type { ModeMemory } from '../context/modes/modeMemory.ts';
import type { AircraftDisplay } from '../display/aircraftDisplay.ts';
import type { LocationNavigation } from '../location/locationNavigation.ts';
import type { WorldJump } from '../location/worldJump.ts';
import type { LoadingFeedback } from '../messages/loadingFeedback.ts';
import type { RadioControls } from '../radio/radioControls.ts';
import type { LocalSdrControls } from '../receiver/receiverCard.ts';
import type { RecordingMode } from '../recording/recordingMode.ts';
import type { StreetLevelPanel } from '../streetLevel/streetLevelPanel.ts';
import type { CameraOrientationControls } from '../topBar/cameraOrientationControls.ts';
import type { DataBindings } from './dataBindings.ts';
import type { GlobeReset } from './globeReset.ts';
import type { PanelChrome } from './panelChrome/panelChrome.ts';

/** The services that the page's controls need. */
export interface ShellServices {
  readonly viewer: GlobeViewer;
  readonly mapStackController: MapStackController | null;
  readonly requestServices: RequestServices;
  readonly surface: SurfaceServices;
  readonly placeSearch: PlaceSearch;
  readonly searchAndFlyTo: SearchAndFlyTo;
  /** The layers that controls speak to directly. */
  readonly layers: ControlLayers;
}

/**
 * The page's controllers by name, built one after the other. Each may use at once whatever the list of steps builds
 * before it, and later ones inside its callbacks.
 */
export interface ShellParts extends ShellServices {
  /** For what the shell itself binds to the page. */
  lifetime: Lifetime;
  feedback: LoadingFeedback;
  recording: RecordingMode;
  panels: PanelChrome;
  navigation: NavigationCoordinator;
  restore: ShareRestoreCoordinator;
  bindings: DataBindings;
  worldJump: WorldJump;
  globeReset: GlobeReset;
  links: ShareLinkManager;
  shareState: ProductState<PublishedSettings, ShareChange>;
  aircraftDisplay: AircraftDisplay;
  mapStackControls: MapStackControls;
  orientation: CameraOrientationControls;

  visuals: VisualSettings;
  hud: IntelHUD;
  celestialRing: CelestialRing;
  contextControls: ContextControls;
  modeMemory: ModeMemory;
  cockpitView: CockpitView;
  cockpit: CockpitCoordinator;
  displayPortal: CockpitDisplayPortal;
  setCockpitDisclosure: SetCockpitDisclosure;
  cctvControls?: CctvControls;
  /** The radio section stays open while it `isActive`. */
  localSdrControls?: LocalSdrControls;
  radioControls?: RadioControls;
  location: LocationNavigation;
  streetLevelPanel?: StreetLevelPanel;
  withdrawWeatherServices: () => void;
}

export interface ShareChange {
  readonly type: 'settings-changed';
}

/** What an operation that a tool may call reports. It never throws for a bad argument. */
export interface ToolActionResult {
  readonly ok: boolean;
  /** A sentence that can be spoken. */
  readonly error?: string | null;
  readonly [state: string]: unknown;
}

/** Tells links, and whoever subscribed, that a setting of the view changed. */
export function publishShareState({ shareState }: Partial<ShellParts>): void {
  shareState?.publish({ type: 'settings-changed' });
}

/** Hides everything but the globe, or brings it back. Anything but a flag toggles. */
export function toggleCleanView({ panels }: ShellParts, value?: unknown): void {
  const isClean = document.body.classList.toggle('ui-clean-view', typeof value === 'boolean' ? value : undefined);
  const button = document.getElementById('clean-view-toggle');
  button?.classList.toggle('active', isClean);
  button?.setAttribute('aria-pressed', String(isClean));
  panels.schedulePanelLayout();
}
