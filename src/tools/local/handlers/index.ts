import type { LocalToolName } from '../../../../contract/localTools/schemas.ts';
import type { ToolHandler } from '../toolContext.ts';
import { handleAnnotateMap, handleClearAnnotations } from './annotations.ts';
import { adjustCameraZoom, handleFlyRoute, handleMoveCamera, zoomToGlobe } from './camera.ts';
import { handleControlCctv } from './cctv.ts';
import { controlCockpit } from './cockpit.ts';
import { setContextMode } from './contextMode.ts';
import * as display from './display.ts';
import { handleGetEntityContext } from './entityContext.ts';
import { flyToLocation } from './flyToLocation.ts';
import { handleFrameOverhead } from './frameOverhead.ts';
import { setLayerVisibility, showDataLayersMenu } from './layers.ts';
import { selectNearestAircraft } from './nearestAircraft.ts';
import { handleControlRadio } from './radio.ts';
import { handleNextIssPass, handleNextSatellitePass } from './satellitePasses.ts';
import { handleControlScene } from './scenes.ts';
import { handleTrackEntity, stopAllTracking } from './tracking.ts';
import { getCurrentViewState } from './viewState.ts';

export const TOOL_HANDLERS: Readonly<Record<LocalToolName, ToolHandler>> = {
  fly_to_location: flyToLocation,
  select_nearest_aircraft: selectNearestAircraft,
  adjust_camera_zoom: adjustCameraZoom,
  zoom_to_globe: zoomToGlobe,
  set_layer_visibility: setLayerVisibility,
  show_data_layers_menu: showDataLayersMenu,
  set_panel_open: display.setPanelOpen,
  set_context_mode: setContextMode,
  control_cockpit: controlCockpit,
  set_visual_style: display.setVisualStyle,
  get_entity_context: handleGetEntityContext,
  get_current_view_state: getCurrentViewState,
  set_hud: display.setHud,
  set_cyber_sonar: (args, { controls }) => ({ ...controls.setCyberSonar(args) }),
  set_detection: display.setDetection,
  set_map_stack: display.setMapStack,
  set_post_processing: display.setPostProcessing,
  control_scene: handleControlScene,
  control_cctv: handleControlCctv,
  control_radio: handleControlRadio,
  track_entity: handleTrackEntity,
  stop_tracking: (_args, context) => stopAllTracking(context),
  frame_overhead: handleFrameOverhead,
  annotate_map: handleAnnotateMap,
  clear_annotations: handleClearAnnotations,
  move_camera: handleMoveCamera,
  fly_route: handleFlyRoute,
  analyst_query: (args, context) => context.analyst.query(args, context),
  next_iss_pass: handleNextIssPass,
  next_satellite_pass: handleNextSatellitePass,
};
