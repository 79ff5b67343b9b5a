import { Cartesian3, CustomDataSource, type Entity } from '@cesium/engine';
import { hideOsmCredit, showOsmCredit } from '../../app/credits/dataCredits.ts';
import { governorRequestRender } from '../../app/renderGovernor.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { annotationShapes, buildingReach, type DrawnAnnotation, isBuilding, isRoute } from './annotationShapes.ts';
import { ensureFlowFabricRegistered } from './flowMaterial.ts';
import { onGroundArrival } from './groundArrival.ts';

/** From farther away the ground is drawn too coarsely to put a building on it. */
const NEAR_M = 5_000;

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
  /** Buildings that may have been drawn before the ground under them. */
  const unsettled = new Set<DrawnAnnotation>();

  const stopSettling = onGroundArrival(viewer.scene, () => {
    for (const spec of unsettled) {
      const { lon, lat, height } = spec.anchor;
      const place = Cartesian3.fromDegrees(lon, lat, height ?? 0);
      if (!(Cartesian3.distance(place, viewer.camera.positionWC) < NEAR_M)) continue;
      unsettled.delete(spec);
      const reach = buildingReach(spec, viewer, source.entities.values);
      for (const { polygon } of drawn.get(spec) ?? []) if (polygon) Object.assign(polygon, reach);
      governorRequestRender('annotation settled');
    }
  });

  function remove(spec: DrawnAnnotation): void {
    hideOsmCredit(viewer, spec);
    for (const entity of drawn.get(spec) ?? []) source.entities.remove(entity);
    unsettled.delete(spec);
    if (drawn.delete(spec)) governorRequestRender('annotation removed');
  }

  return {
    add(spec) {
      const shapes = annotationShapes(spec, viewer, source.entities.values);
      drawn.set(
        spec,
        shapes.map((shape) => source.entities.add(shape)),
      );
      if (isBuilding(spec)) unsettled.add(spec);
      // Routes follow streets.
      if (isRoute(spec)) showOsmCredit(viewer, spec);
      governorRequestRender('annotation drawn');
    },
    remove,
    sync() {},
    destroy() {
      stopSettling();
      for (const spec of [...drawn.keys()]) remove(spec);
      if (!viewer.isDestroyed()) viewer.dataSources.remove(source, true);
    },
  };
}
