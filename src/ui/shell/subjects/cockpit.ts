import type { GlobalContextLayer } from '../../../layers/globalContext/globalContextLayer.ts';
import { interruptCameraMotion } from '../../../overlay/camera/cameraMotion.ts';
import { cockpitVisionForStyle } from '../../../styles/settings/cockpitVision.ts';
import { CockpitCoordinator, isCockpitEntryAllowed } from '../../cockpit/cockpitCoordinator.ts';
import { CockpitView } from '../../cockpit/cockpitView.ts';
import { CockpitDisplayPortal } from '../../cockpit/displayPortal.ts';
import { bindUtilityPopovers } from '../../cockpit/panels/utilityPopovers.ts';
import type { AircraftLayers } from '../../cockpit/trackedAircraft.ts';
import { isSmallPage } from '../panelChrome/panelStack.ts';
import type { ShellSubject } from '../shellSubject.ts';

/** The first-person view from a followed aircraft. */
export const cockpit: ShellSubject = {
  setUp(parts) {
    const { viewer, layers, lifetime, navigation, panels, visuals, contextControls, bindings } = parts;
    const services = {
      aircraftLayers: { flights: layers.flights, military: layers.military } as AircraftLayers,
      context: layers['military-awareness'] as GlobalContextLayer | undefined,
      ground: parts.surface.controlServices,
      regional: parts.requestServices.regional,
    };
    const readContext = () => contextControls.getContextModeState();
    const isEntryAllowed = () => isCockpitEntryAllowed(readContext(), bindings.dataManager);

    const view = new CockpitView(viewer, {
      services,
      isEntryAllowed,
      getInitialVisionMode: () => cockpitVisionForStyle(visuals.activeStyle),
      onVisionChange: (mode, active, options) => visuals.setCockpitVision(mode, active, options),
      onCameraTakeover() {
        navigation.stampNavigation({ cancelPendingSelection: false });
        interruptCameraMotion('explicit-navigation');
        parts.location.stopOrbit();
      },
      onEntered: () => panels.enterCockpit(),
      onExited() {
        panels.exitCockpit();
        queueMicrotask(() => void contextControls.onCockpitLeft()); // once the aircraft is followed from outside again
      },
    });
    parts.cockpitView = view;
    parts.cockpit = new CockpitCoordinator({ ...services, view, readContext, isEntryAllowed });
    parts.displayPortal = new CockpitDisplayPortal(() => {
      panels.schedulePanelLayout();
      view.panels.scheduleContextLayout();
    });
    parts.setCockpitDisclosure = bindUtilityPopovers(view.panels, lifetime, (which) => {
      // Setting the mode again brings its sliders into view.
      if (which === 'display') view.setVisionMode(view.visionMode);
    });
    visuals.cockpitDisplay = {
      get displayPortalActive() {
        return parts.displayPortal.active;
      },
      openDisplay() {
        // On a small page it would hide the view whose new look the user wants to see.
        if (!isSmallPage()) parts.setCockpitDisclosure('display', true);
      },
    };
    lifetime.listen(window, 'zlm:cockpit-context-expanded', () => panels.setPanelCollapsed('data-panel', true));
  },

  onGlobeReset: ({ cockpitView }) => void cockpitView.exit({ restoreTracking: false }),

  operations: ({ cockpit: coordinator, cockpitView }) => ({
    cockpitView,
    getCockpitState: () => coordinator.getCockpitState(),
    controlCockpit: (action, options) => coordinator.controlCockpit(action, options),
    getAircraftTrackingTarget: () => coordinator.getAircraftTrackingTarget(),
  }),

  tearDown({ cockpitView, displayPortal }) {
    cockpitView?.dispose();
    displayPortal?.destroy();
  },
};
