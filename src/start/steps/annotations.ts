import { createAnnotationRenderer } from '../../scenes/annotations/annotationRenderer.ts';
import { AnnotationsManager } from '../../scenes/annotations/annotationsManager.ts';
import { createDrawTool, type DrawTool } from '../../scenes/draw/drawTool.ts';
import type { ToolStep } from '../pageTools.ts';

declare global {
  interface Window {
    __zlmAnnotations?: AnnotationsManager;
    __zlmDrawTool?: DrawTool;
  }
}

/** The board of marks, and the tool that draws on it by hand. */
export const annotations: ToolStep = ({ scene: { viewer, tileset, operations }, placeSearch, defer }, tools) => {
  // Only then do things that cling to the ground find the 3D tiles.
  if (tileset) tileset.enableCollision = true;
  const manager = new AnnotationsManager({
    viewer,
    renderer: createAnnotationRenderer(viewer),
    placeSearch,
    resolveTarget: operations.annotationResolver.resolveAnnotationTarget,
  });
  tools.annotations = manager;
  window.__zlmAnnotations = manager;
  defer(() => {
    delete window.__zlmAnnotations;
    manager.destroy();
  });

  window.__zlmDrawTool = createDrawTool({ viewer, annotations: manager }) ?? undefined;
  const drawTool = window.__zlmDrawTool;
  defer(async () => {
    delete window.__zlmDrawTool;
    await drawTool?.destroy();
  });
};
