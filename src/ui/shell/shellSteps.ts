import { isEmbedMode } from '../../app/embedBridge.ts';
import { setNavigationPolicy } from '../../app/navigation.ts';
import { NavigationCoordinator } from '../../data/links/navigationCoordinator.ts';
import { createProductState } from '../../data/links/productState.ts';
import { type PublishedSettings, type RestoredSettings, ShareLinkManager } from '../../data/links/shareLinkManager.ts';
import { ShareRestoreCoordinator } from '../../data/links/shareRestoreCoordinator.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import { readOnlyStorage } from '../../lib/storage.ts';
import { interruptCameraMotion } from '../../overlay/camera/cameraMotion.ts';
import { cancelClearanceLift } from '../../overlay/camera/clearanceLift.ts';
import { destroyTrackedReadout, initTrackedReadout } from '../../overlay/selection/trackedReadout.ts';
import { contactSonar } from '../../overlay/sonar/sonarActivity.ts';
import { destroyWorldOverlay, initWorldOverlay } from '../../overlay/world/worldOverlay.ts';
import { createMapStackControls } from '../commandDock/mapStackControls.ts';
import { createAircraftDisplay } from '../display/aircraftDisplay.ts';
import { createWorldJump } from '../location/worldJump.ts';
import { LoadingFeedback } from '../messages/loadingFeedback.ts';
import { RecordingMode } from '../recording/recordingMode.ts';
import { createCameraOrientationControls } from '../topBar/cameraOrientationControls.ts';
import { wireFullscreenButton } from '../topBar/fullscreenButton.ts';
import { DataBindings } from './dataBindings.ts';
import { createGlobeReset } from './globeReset.ts';
import { PanelChrome } from './panelChrome/panelChrome.ts';
import { publishShareState, type ShareChange, type ShellParts } from './shellParts.ts';
import { SHELL_SUBJECTS } from './subjects.ts';

type ShellStep = (parts: ShellParts) => void;

/**
 * The start-up steps of the page's shared controls. The order matters: a step may use whatever earlier steps built.
 * A new panel or controller needs no step here: it is a subject, and gets a line in `subjects.ts`.
 */
export const SHELL_STEPS: readonly ShellStep[] = [
  function lifetime(parts) {
    parts.lifetime = new Lifetime();
  },

  function messages(parts) {
    parts.feedback = new LoadingFeedback({ readLayers: () => parts.bindings?.dataManager?.getAll() ?? [] });
  },

  function recording(parts) {
    parts.recording = new RecordingMode({ readHud: () => parts.hud, syncShareState: () => publishShareState(parts) });
  },

  function panels(parts) {
    parts.panels = new PanelChrome({
      readHud: () => parts.hud,
      readCockpit: () => parts.cockpitView?.panels,
      radio: {
        close: () => parts.radioControls?.setRadioDisclosure(false),
        sync: () => parts.radioControls?.syncContextRadioLauncherState(),
      },
      readShareLinks: () => parts.links,
      readInitialShare: () => parts.restore?.initialShareState,
      showToast: (text) => parts.feedback.showToast(text),
    });
  },

  function navigation(parts) {
    parts.navigation = new NavigationCoordinator({
      viewer: parts.viewer,
      tracking: parts.layers,
      isCockpitActive: () => parts.cockpitView?.active ?? false,
      cancelShareSelection: () => parts.restore?.cancelSelection() ?? false,
      getDataManager: () => parts.bindings?.dataManager,
      showToast: (text) => parts.feedback.showToast(text),
      interruptCameraMotion,
      cancelClearanceLift,
      searchInput: document.querySelector<HTMLInputElement>('#location-search'),
      clearLocation: () => parts.location?.clearSearchedLocation(),
      stopOrbit: () => parts.location?.stopOrbit(),
      cancelOrientation: () => parts.orientation?.cancel(),
    });
    setNavigationPolicy(parts.navigation);
  },

  function shareRestore(parts) {
    const { viewer, navigation, feedback } = parts;
    parts.restore = new ShareRestoreCoordinator({
      viewer,
      navigation,
      feedback,
      syncShareState: () => publishShareState(parts),
      syncModels3d: (state) => parts.aircraftDisplay?.syncFromLayerState(state),
      showStatus: (text, options) => feedback.showGlobalStatusNotice(text, options),
      updateFeedback: () => feedback.updateGlobalLoadingFeedback(),
      // The layers of an embedded page are not the visitor's choice.
      layerState: {
        ...(isEmbedMode() && { storage: readOnlyStorage() }),
        get shownMode() {
          return parts.modeMemory;
        },
      },
    });
  },

  function dataBindings(parts) {
    const { viewer, navigation, feedback, restore } = parts;
    parts.bindings = new DataBindings({ viewer, navigation, feedback, restore });
  },

  function globeReset(parts) {
    parts.worldJump = createWorldJump((isJumping) => {
      for (const subject of SHELL_SUBJECTS) subject.onWorldJump?.(parts, isJumping);
      parts.layers.traffic?.[isJumping ? 'beginWorldJump' : 'endWorldJump']?.();
      if (!isJumping) parts.feedback.updateTrafficSyncChip(true);
    });
    parts.globeReset = createGlobeReset(parts.viewer, parts.navigation, parts.worldJump, () => {
      for (const subject of SHELL_SUBJECTS) subject.onGlobeReset?.(parts);
    });
  },

  function shareLinks(parts) {
    const { viewer, restore, mapStackController, surface } = parts;
    parts.links = new ShareLinkManager(viewer, {
      onRestore: (settings) => restoreSettings(parts, settings),
      cancelOwnedNavigation: () => viewer.camera.cancelFlight(),
      terrain: surface.terrain,
      onAddressWritten: () => parts.modeMemory?.onAddressWritten(),
    });
    parts.links.setPanelStateProvider(() => parts.panels.buildSharePanelState());
    parts.shareState = createProductState<PublishedSettings, ShareChange>(() =>
      Object.assign(
        { mapStack: mapStackController?.getWantedId() },
        ...SHELL_SUBJECTS.map((subject) => subject.shareSettings?.(parts)),
      ),
    );
    parts.shareState.subscribe(
      ({ state: { bloomEnabled = false, sharpenEnabled = false, ...others } }) =>
        parts.links.onToggleChange(bloomEnabled, sharpenEnabled, others),
      { emitCurrent: false },
    );
    restore.attachLinks(parts.links);
  },

  function aircraftDisplay(parts) {
    parts.aircraftDisplay = createAircraftDisplay({ readDataManager: () => parts.bindings.dataManager });
  },

  function overlays({ viewer }) {
    initWorldOverlay(viewer, { sonar: contactSonar });
    initTrackedReadout(viewer);
  },

  function mapStackControls(parts) {
    const { mapStackController: controller, links, feedback } = parts;
    if (!controller) return;
    parts.mapStackControls = createMapStackControls({
      controller,
      claimSelection: () => links.claimRestoreLane('map'),
      onStateChanged: () => publishShareState(parts),
      onError: (message) => feedback.showToast(message),
      onTrouble(message) {
        const [label = '', detail] = message.split(/; | — /);
        feedback.showGlobalStatusNotice(label, { state: 'retry', detail });
      },
    });
  },

  function subjects(parts) {
    for (const subject of SHELL_SUBJECTS) subject.setUp?.(parts);
  },

  function panelChrome(parts) {
    parts.panels.initPanelChrome();
  },

  function topBar(parts) {
    const { viewer, lifetime, links, feedback } = parts;
    const showToast = (text: string) => feedback.showToast(text);
    lifetime.listen(document.getElementById('share-btn'), 'click', async () => {
      const copied = await links.copyLink();
      showToast(copied ? 'Link copied!' : 'Copy failed');
    });
    wireFullscreenButton();
    parts.orientation = createCameraOrientationControls({ viewer, showToast });
  },

  function restoreView(parts) {
    parts.restore.start();
  },

  function observeCamera(parts) {
    parts.bindings.observeCamera();
  },
];

/**
 * The teardown order: first whatever moves the camera, last whatever draws. A part that was never built is undefined.
 */
export const SHELL_TEARDOWN: readonly ((parts: Partial<ShellParts>) => unknown)[] = [
  ({ restore }) => restore?.destroy(),
  ({ navigation }) => navigation?.stop(),
  ({ worldJump }) => worldJump?.end(),
  ...SHELL_SUBJECTS.toReversed().map((subject) => (parts: Partial<ShellParts>) => subject.tearDown?.(parts)),
  ({ shareState }) => shareState?.destroy(),
  ({ globeReset }) => globeReset?.destroy(),
  ({ lifetime }) => lifetime?.destroy(),
  ({ recording }) => recording?.destroy(),
  ({ panels }) => panels?.destroy(),
  ({ feedback }) => feedback?.destroy(),
  ({ aircraftDisplay }) => aircraftDisplay?.destroy(),
  ({ mapStackControls }) => mapStackControls?.destroy(),
  ({ orientation }) => orientation?.destroy(),
  ({ links }) => links?.destroy(),
  ({ bindings }) => bindings?.stop(),
  ({ navigation }) => navigation?.destroy(),
  ({ bindings }) => bindings?.disconnect(),
  () => destroyTrackedReadout(),
  () => destroyWorldOverlay(),
];

async function restoreSettings(parts: ShellParts, settings: RestoredSettings): Promise<void> {
  const { mapStack, panelState } = settings;
  for (const subject of SHELL_SUBJECTS) subject.restoreSettings?.(parts, settings);
  // A layer of the view may have borrowed another map already, which must stay.
  const isWanted = mapStack === parts.mapStackController?.getWantedId();
  const switching = mapStack && !isWanted ? parts.mapStackController?.setStack(mapStack) : null;
  parts.panels.restorePanelState(panelState);
  await switching;
  publishShareState(parts);
}
