import { CITY_POIS } from '../../../../contract/cityPresets.ts';
import { afterFirstView } from '../../../app/viewer/firstView.ts';
import { detection } from '../../../overlay/detection/detectionOverlay.ts';
import { getViewLabels } from '../../../places/view/viewContext.ts';
import { CelestialRing } from '../../../styles/celestial/celestialRing.ts';
import { bindDisplayControls } from '../../../styles/controls/displayBindings.ts';
import { IntelHUD } from '../../../styles/hud/intelHud.ts';
import { ScopeMask } from '../../../styles/scopeMask.ts';
import { VisualSettings } from '../../../styles/settings/visualSettings.ts';
import {
  applyCinematicPreset,
  applyVisualState,
  getVisualState,
  type MapSwitch,
  readShareState,
  restoreShareState,
} from '../../../styles/settings/visualState.ts';
import { installContactSonar } from '../../../styles/sonar/contactSonar.ts';
import { applyCyberSonarSettings, getCyberSonarState } from '../../../styles/sonar/sonarControls.ts';
import { publishShareState, type ShellParts, toggleCleanView } from '../shellParts.ts';
import type { ShellSubject } from '../shellSubject.ts';
import { toggleCctvEnabled } from './cctv.ts';

/** In the order in which Detection asks them. */
const DETECTABLE_LAYERS = [
  'traffic',
  'flights',
  'military',
  'local-adsb',
  'satellites',
  'cctv',
  'bikeshare',
  'transit',
  'ais-live-vessels',
] as const;

const HUD_KNOWN_POINTS = Object.values(CITY_POIS).flatMap(({ name: city, pois }) =>
  pois.map(({ name, lat, lon }) => ({ city, name, lat, lon })),
);

/** How the globe looks: the styles, the HUD, Detection, the scope and the ring, with the DISPLAY panel and the keys. */
export const visuals: ShellSubject = {
  setUp(parts) {
    const { viewer, links, lifetime, panels } = parts;
    parts.hud = new IntelHUD(viewer, {
      summaryService: parts.requestServices.summary,
      readViewLabels: () => getViewLabels(viewer, parts.placeSearch),
      knownPoints: HUD_KNOWN_POINTS,
    });
    lifetime.add(afterFirstView(viewer, () => void parts.hud.start()));
    parts.celestialRing = createRing(parts);
    const settings = new VisualSettings({
      viewer,
      hud: parts.hud,
      ring: parts.celestialRing,
      scope: new ScopeMask(),
      detection,
      panels,
      share: {
        claim: () => links.claimRestoreLane('visual'),
        publish: () => publishShareState(parts),
        onStyleChange: (style) => links.onStyleChange(style),
      },
      readDataManager: () => parts.bindings.dataManager,
    });
    parts.visuals = settings;
    links.setStyleParamStateProvider((style) => settings.effects.readStyleParams(style));
    settings.scope.initScopeMask(viewer);
    const layers = DETECTABLE_LAYERS.flatMap((name) => parts.layers[name] ?? []);
    detection.initDetection(viewer, layers, () => settings.detection.show());
    settings.applyGlobalPostDefaults();
    lifetime.add(afterFirstView(viewer, () => settings.effects.startSharpening()));

    const operations = {
      toggleCleanView: (value?: boolean) => toggleCleanView(parts, value),
      toggleOrbit: () => parts.location.toggleOrbit(),
      toggleCctv: () => void toggleCctvEnabled(parts),
      toggleLayers() {
        const isOpen = document.querySelector('#data-panel:not(.collapsed)') !== null;
        panels.setPanelCollapsed('data-panel', isOpen, { explicit: true });
      },
    };
    lifetime.add(bindDisplayControls({ viewer, settings, operations }).destroy);
  },

  connect({ viewer, lifetime, hud, visuals: settings }, dataManager) {
    hud.attachDataManager(dataManager);
    settings.irBoost.connect();
    lifetime.add(installContactSonar(viewer));
  },

  operations(parts) {
    const { visuals: settings, mapStackController } = parts;
    return {
      setStyle: (style, options) => settings.setStyle(style, options),
      setHudVisible: (mode) => settings.setHudVisible(mode),
      setHudLayout: (layout) => settings.setHudLayout(layout),
      setCelestialRingEnabled: (enabled, options) => settings.setCelestialRingEnabled(enabled, options),
      setBloom: (request) => settings.post.setBloom(request),
      setSharpen: (request) => settings.post.setSharpen(request),
      setDetection: (request) => settings.detection.setDetection(request),
      getDetectionState: () => settings.detection.getDetectionState(),
      getDetectionDiagnostics: () => detection.readDetectionDiagnostics(),
      setCyberSonar: applyCyberSonarSettings,
      getVisualState: () => getVisualState(settings, mapStackController?.getActiveId()),
      applyVisualState: (state = {}, { isCurrent } = {}) =>
        applyVisualState(settings, state, { map: mapSwitchOf(parts), isCurrent }).finally(() =>
          publishShareState(parts),
        ),
      applyCinematicPreset(preset = {}) {
        applyCinematicPreset(settings, preset);
        publishShareState(parts);
      },
    };
  },

  controlState: ({ visuals: settings, hud, celestialRing }) => ({
    style: settings.activeStyle,
    hud: { visible: hud.visible, layout: hud.getVariant(), sonar: getCyberSonarState() },
    detection: settings.detection.getDetectionState(),
    bloom: settings.post.bloom,
    sharpen: settings.post.sharpen,
    celestialRing: { enabled: celestialRing.enabled, visible: celestialRing.visible },
  }),

  onWorldJump: (_, isJumping) => (isJumping ? detection.suspendDetection('intercity') : detection.resumeDetection()),
  shareSettings: (parts) => parts.visuals && readShareState(parts.visuals),
  restoreSettings: (parts, link) => restoreShareState(parts.visuals, link),

  tearDown({ visuals: settings, hud, celestialRing }) {
    detection.destroyDetection();
    hud?.destroy();
    celestialRing?.destroy();
    settings?.scope.destroyScopeMask();
    settings?.destroy();
  },
};

function createRing(parts: ShellParts): CelestialRing {
  const { viewer, links } = parts;
  return new CelestialRing(viewer, {
    enabled: false,
    onAutoDisable: () => parts.visuals.setCelestialRingEnabled(false),
    isViewPending: () => links.isRestorePending,
  });
}

function mapSwitchOf({ mapStackController: controller, mapStackControls }: ShellParts): MapSwitch | null {
  if (!controller) return null;
  return {
    getActiveId: () => controller.getActiveId(),
    getSwitchGeneration: () => controller.getSwitchGeneration(),
    select: (id) => mapStackControls.select(id, { syncShare: false }),
  };
}
