import { asGiven, textOf, wordOf } from '../args.ts';
import { refusal, type ToolHandler } from '../toolContext.ts';
import { NAVIGATION_REFUSED } from './navigation.ts';

const ALREADY_RUNNING = 'A scene is already running — stop it first';

/** Waits for neither a shot nor a scene: the director tells of its own failures on the scene panel. */
export const handleControlScene: ToolHandler = (args, { sceneDirector: director, controls }) => {
  if (!director) return refusal('Scene director unavailable');
  switch (wordOf(args.action)) {
    case 'list':
      return { ok: true, scenes: director.listScenes(), ...director.getPlaybackStatus() };
    case 'status':
      return { ok: true, ...director.getPlaybackStatus() };
    case 'stop':
      director.stopScene('Stopped by voice');
      return { ok: true, running: false };
    case 'next':
      if (director.running) return refusal(ALREADY_RUNNING);
      if (director.listScenes().every(({ shots }) => shots === 0)) return refusal('No scene has a shot yet');
      if (controls.cockpitView.active) return refusal(NAVIGATION_REFUSED);
      director.runNextScene().catch(warn);
      return { ok: true, advanced: true };
    case 'play': {
      if (director.running) return refusal(ALREADY_RUNNING);
      const query = textOf(args.sceneId);
      const scenes = director.listScenes();
      const scene = query ? director.findSceneByQuery(query) : scenes[0];
      if (!scene) return refusal(`No scene matched "${query}"`, { scenes });
      if (scene.shots === 0) return refusal('That scene has no shots yet', { scenes });
      if (controls.cockpitView.active) return refusal(NAVIGATION_REFUSED);
      director.startScene(scene.id, { single: true }).catch(warn);
      return { ok: true, playing: scene.title, shots: scene.shots };
    }
    default:
      throw new Error(`Unknown scene action: ${asGiven(args.action)}`);
  }
};

function warn(cause: unknown): void {
  console.warn('[ZLM Voice] Scene failed:', cause);
}
