import { CustomDataSource, type Entity } from '@cesium/engine';
import { hideOsmCredit, showOsmCredit } from '../../app/credits/dataCredits.ts';
import { governorRequestRender } from '../../app/renderGovernor.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { annotationShapes, type DrawnAnnotation, isRoute } from './annotationShapes.ts';
import { ensureFlowFabricRegistered } from './flowMaterial.ts';

export interface WorldAnnotationRenderer {
  /** Draws an annotation; called once for each. */
  add(spec: DrawnAnnotation): void;
  remove(spec: DrawnAnnotation): void;
  /** Colours are read every frame, so that nothing is left to do. */
  sync(spec: DrawnAnnotation): void;
  destroy(): void;
}

/** Draws annotations into the scene itself, draped over terrain and 3D tiles. */
export function createWorldAnnotationRenderer(viewer: GlobeViewer): WorldAnnotationRenderer {
  ensureFlowFabricRegistered();
  const source = new CustomDataSource('zlm-annotations');
  void viewer.dataSources.add(source);
  const drawn = new Map<DrawnAnnotation, readonly Entity[]>();

  function remove(spec: DrawnAnnotation): void {
    hideOsmCredit(viewer, spec);
    for (const entity of drawn.get(spec) ?? []) source.entities.remove(entity);
    if (drawn.delete(spec)) governorRequestRender('annotation removed');
  }

  return {
    add(spec) {
      const shapes = annotationShapes(spec, viewer, source.entities.values);
      drawn.set(
        spec,
        shapes.map((shape) => source.entities.add(shape)),
      );
      // Routes follow streets.
      if (isRoute(spec)) showOsmCredit(viewer, spec);
      governorRequestRender('annotation drawn');
    },
    remove,
    sync() {},
    destroy() {
      for (const spec of [...drawn.keys()]) remove(spec);
      if (!viewer.isDestroyed()) viewer.dataSources.remove(source, true);
    },
  };
}
