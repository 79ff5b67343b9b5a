import { navigation } from '../../../app/navigation.ts';
import type { CctvLayer } from '../../../layers/cameras/cctv/cctvLayer.ts';
import { CCTV_FOCUS_RESULT, type CctvFocusResult } from '../../../layers/cameras/cctv/focusRequests.ts';
import { asGiven, flagOf, wordOf } from '../args.ts';
import { layerOf } from '../contacts.ts';
import type { VoiceToolResult } from '../toolCall.ts';
import { BY_VOICE, refusal, type ToolHandler } from '../toolContext.ts';
import { switchLayer } from './layerSwitch.ts';

const LAYER_ID = 'cctv';
const FLIGHT_S = 1.8;

export const handleControlCctv: ToolHandler = async (args, context) => {
  const { dataManager, viewer } = context;
  const action = wordOf(args.action);
  const layer = layerOf<CctvLayer>(dataManager, LAYER_ID);
  if (!layer) return refusal('CCTV layer unavailable');

  if (action === 'enable' || action === 'disable') {
    const { reached, failure, isCancelled } = await switchLayer(LAYER_ID, action === 'enable', context);
    const enabled = dataManager.isEnabled(LAYER_ID);
    if (reached) return { ok: true, enabled };
    return refusal(failure || `CCTV could not be ${action}d`, { enabled, ...(isCancelled && { cancelled: true }) });
  }
  if (!dataManager.isEnabled(LAYER_ID)) return refusal('CCTV layer is off — enable it first');

  const state = layer.getUIState();
  const wanted = flagOf(args.enabled);
  const setParams = (params: Record<string, string | boolean>) => {
    dataManager.setLayerParams(LAYER_ID, params, BY_VOICE);
    return { ok: true, ...cctvSnapshot(layer) };
  };
  const flyTo = (cameraId: string | null, cameraSelected: boolean) => {
    // A place search that is still under way must not take the camera back.
    const ticket = cameraId ? navigation.reserve('camera') : null;
    // Whatever is followed keeps the view, and the layer says so.
    if (!viewer.trackedEntity) ticket?.claim();
    const result = cameraId ? layer.focusCamera(cameraId, cameraSelected ? FLIGHT_S : undefined) : null;
    return { ...cctvSnapshot(layer), ...cctvFocusOutcome(result, { cameraSelected }) };
  };

  switch (action) {
    case 'select': {
      const query = wordOf(args.cameraQuery);
      if (!query) throw new Error('control_cctv select needs cameraQuery');
      const camera =
        state.cameraList.find(({ id }) => wordOf(id) === query) ??
        state.cameraList.find(({ name }) => wordOf(name) === query) ??
        state.cameraList.find(({ name }) => wordOf(name).includes(query));
      if (!camera) return refusal(`No camera matched "${args.cameraQuery}"`, cctvSnapshot(layer));
      return { selected: camera.name || camera.id, ...flyTo(layer.selectCamera(camera.id) ? camera.id : null, true) };
    }
    case 'next':
    case 'prev':
      return flyTo(layer.cycleCamera(action === 'next' ? 1 : -1), true);
    case 'nearest':
      return flyTo(layer.focusNearest({ focus: false }), true);
    case 'focus':
      return flyTo(state.activeCameraId, false);
    case 'viewshed':
      return setParams({ coverageMode: wanted === false ? 'on' : 'viewshed' });
    case 'coverage':
      return setParams({ coverageMode: (wanted ?? !state.showCoverage) ? 'on' : 'off' });
    case 'adjust':
      return setParams({ calibrationMode: wanted ?? !state.calibrationMode });
    case 'projection':
      return setParams({ showProjection: wanted ?? !state.showProjection });
    case 'autohop':
      return setParams({ autoHop: wanted ?? !state.autoHop });
    default:
      throw new Error(`Unknown CCTV action: ${asGiven(args.action)}`);
  }
};

function cctvFocusOutcome(
  result: CctvFocusResult | null,
  { cameraSelected }: { cameraSelected: boolean },
): VoiceToolResult {
  switch (result) {
    case CCTV_FOCUS_RESULT.FOCUSED:
      return { ok: true, error: null };
    case CCTV_FOCUS_RESULT.TRACKING_HOLDS_VIEW:
      return refusal(
        cameraSelected
          ? 'Camera selected; tracking holds the view — say untrack to fly'
          : 'Camera active; tracking holds the view — say untrack first',
      );
    case CCTV_FOCUS_RESULT.COCKPIT_ACTIVE:
      return refusal(
        cameraSelected
          ? 'Camera selected; in cockpit — exit cockpit to fly to it'
          : 'In cockpit — exit cockpit to fly to a camera',
      );
    default:
      return refusal('No active camera to focus');
  }
}

function cctvSnapshot(layer: CctvLayer) {
  const state = layer.getUIState();
  const { activeCameraId, showCoverage, coverageMode, showProjection, calibrationMode, autoHop } = state;
  return {
    activeCameraId,
    activeCamera: state.activeCamera?.name || activeCameraId,
    cameraCount: state.count,
    showCoverage,
    coverageMode,
    showProjection,
    calibrationMode,
    autoHop,
  };
}
