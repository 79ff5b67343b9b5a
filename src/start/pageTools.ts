import type { PlaceSearch } from '../places/search/placeSearch.ts';
import type { AnnotationsManager } from '../scenes/annotations/annotationsManager.ts';
import type { SceneDirector } from '../scenes/director/sceneDirector.ts';
import type { CockpitCloudEffects } from '../ui/cockpit/clouds/cockpitCloudEffects.ts';
import type { Controls } from '../ui/shell/controls.ts';
import type { VoiceHandle } from '../voice/mountVoice.ts';
import type { StageInput } from './application.ts';
import type { DataStage } from './dataStage.ts';
import type { SceneStage } from './sceneStage.ts';

export interface ToolsStageInput extends StageInput {
  readonly scene: SceneStage;
  readonly controls: Controls;
  readonly data: DataStage;
  readonly placeSearch: PlaceSearch;
  readonly loadingScreen: HTMLElement | null;
}

/** What the steps leave for later ones and for the console. */
export interface PageTools {
  sceneDirector: SceneDirector;
  annotations: AnnotationsManager;
  voiceCommands: VoiceHandle;
  cockpitCloudEffects: CockpitCloudEffects;
}

/** A file of `steps/`. It hands its clean-up to `input.defer`. */
export type ToolStep = (input: ToolsStageInput, tools: PageTools) => void;
