import { createToolCatalogLoader } from '../../tools/loadToolCatalog.ts';
import { createVoiceCommands, type VoiceTools } from '../../tools/local/voiceCommands.ts';
import type { ToolStep } from '../toolStep.ts';

declare module '../toolStep.ts' {
  interface PageTools {
    voiceCommands: VoiceTools;
  }
}

/** The agent's tools. An embedding page drives the globe through their runner too. */
export const agent: ToolStep = ({ scene: { viewer, operations }, controls, data, signal, defer }, tools) => {
  const voiceCommands = createVoiceCommands({
    viewer,
    toolCatalog: createToolCatalogLoader(),
    styleManager: controls.styleManager,
    dataManager: data.dataManager,
    sceneDirector: tools.sceneDirector,
    annotations: tools.annotations,
    placeSearch: controls.placeSearch,
    floorServices: operations.surface.groundFloor,
    annotationResolver: operations.annotationResolver,
    searchNavigation: operations.searchAndFlyTo,
    signal,
    mount: (voiceTools) => voiceTools,
  });
  tools.voiceCommands = voiceCommands;
  defer(() => voiceCommands.runner.dispose());
};
