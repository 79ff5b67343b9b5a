import { SceneDirector } from '../../scenes/director/sceneDirector.ts';
import { createSceneAssetSource } from '../../scenes/packs/assets.ts';
import type { ToolStep } from '../pageTools.ts';

declare global {
  interface Window {
    /** Where the application is served from, when a host page runs it under another address. */
    ZLM_APP_BASE_URL?: string;
  }
}

/** The scene director and its panel. Layers that take part in scenes are handed the director. */
export const scenes: ToolStep = ({ scene, controls, data: { dataManager }, defer }, tools) => {
  const base = window.ZLM_APP_BASE_URL || document.baseURI;
  // A page without a web address, such as one that a host wrote into a frame, has no asset directory.
  const baseUrl = /^https?:/.test(base) ? new URL('/scene-assets/', base) : null;
  const director = new SceneDirector(scene.viewer, controls, dataManager, {
    dataPacks: { sources: baseUrl ? { assets: createSceneAssetSource({ baseUrl }) } : {} },
    isMapStackAvailable: (id) => scene.mapStackController.isStackAvailable(id),
  });
  defer(() => director.destroy());
  director.mountPanel();
  for (const { module } of dataManager.layers.values()) module.attachSceneController?.(director);
  tools.sceneDirector = director;
};
