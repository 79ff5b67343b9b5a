import { degrees } from '../../../../contract/geo.ts';
import { feedStateSnapshots, summarizeFeedStates } from '../../../data/feedProvenance.ts';
import { attempt } from '../../../lib/attempt.ts';
import { layerOf, TRACKABLE_LAYERS } from '../contacts.ts';
import type { ToolHandler, ToolPage } from '../toolContext.ts';
import { contactsWindowField, toVoiceContextState } from './contextMode.ts';

export const getCurrentViewState: ToolHandler = (_args, context) => {
  const { viewer, controls, dataManager, sceneDirector } = context;
  const { latitude, longitude, height } = viewer.camera.positionCartographic;
  const all = dataManager.getAll();
  const feeds = feedStateSnapshots(all.filter(({ enabled }) => enabled));
  return {
    ok: true,
    camera: { latitude: degrees(latitude), longitude: degrees(longitude), heightM: height },
    style: controls.getVisualState().style,
    context: { ...toVoiceContextState(controls.getContextModeState()), ...contactsWindowField(context) },
    cockpit: controls.getCockpitState(),
    controls: controls.getControlState(),
    scenePlayback: sceneDirector?.getPlaybackStatus() ?? null,
    tracked: listTrackedEntities(context),
    disabledLayerCount: all.length - feeds.length,
    layers: feeds.map(({ ageSec: _ageSec, ageLabel: _ageLabel, ...layer }) => layer),
    feedProvenance: summarizeFeedStates(feeds),
  };
};

function listTrackedEntities({ dataManager }: ToolPage): object[] {
  return TRACKABLE_LAYERS.flatMap(({ layerId, kind }) => {
    const layer = layerOf(dataManager, layerId);
    const info = attempt(() => (kind === 'vessel' ? layer?.getSelectedInfo?.() : layer?.getTrackedInfo?.()));
    return info ? [{ kind, layerId, ...info }] : [];
  });
}
