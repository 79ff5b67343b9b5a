import { createToolCatalogLoader } from '../../tools/loadToolCatalog.ts';
import { createVoiceCommands } from '../../tools/local/voiceCommands.ts';
import { mountRealtimeVoice } from '../../voice/mountVoice.ts';
import type { ToolStep } from '../pageTools.ts';

/** Long enough to be read by somebody who is talking. */
const NOTICE_MS = 10_000;

/** The voice agent and its tools. An embedding page drives the globe through their runner too. */
export const agent: ToolStep = (
  { scene: { viewer, operations }, controls, data, placeSearch, signal, defer },
  tools,
) => {
  const voiceCommands = createVoiceCommands({
    viewer,
    toolCatalog: createToolCatalogLoader(),
    controls,
    dataManager: data.dataManager,
    sceneDirector: tools.sceneDirector,
    annotations: tools.annotations,
    placeSearch,
    floorServices: operations.surface.groundFloor,
    annotationResolver: operations.annotationResolver,
    searchNavigation: operations.searchAndFlyTo,
    signal,
    mount: (voiceTools) =>
      mountRealtimeVoice({
        ...voiceTools,
        viewer,
        dataManager: data.dataManager,
        annotations: tools.annotations,
        notify: (text) => controls.showToast(text, NOTICE_MS),
        signal,
      }),
  });
  tools.voiceCommands = voiceCommands;
  defer(() => voiceCommands.stop({ removeUi: true }));
};
