import { CustomDataSource } from '@cesium/engine';
import type { StormRecord } from '../../../../contract/cyclones.ts';
import type { LayerServices } from '../../../data/layerServices.ts';
import { showDataSource } from '../../../data/showDataSource.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { listenToScene } from '../../../engine/sceneEvents.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import { cameraHorizonOccluder } from '../../../overlay/sprites/spritePass.ts';
import { createEarthOccluder } from '../earthOccluder.ts';
import { buildStormCardEntries, centrePoint, type DrawnStorm, drawStorm, stormIdFromEntryId } from './stormLook.ts';

export const CYCLONE_LAYER_ID = 'weather-cyclones';
const STORM_OVERLAY_COHORT_LIMIT = 64;

export interface CycloneRenderingOptions extends Pick<LayerServices, 'overlay' | 'render'> {
  viewer: GlobeViewer;
  /** A storm's card was chosen with the keyboard. */
  onActivate(stormId: string | null): void;
}

export type CycloneRendering = ReturnType<typeof createCycloneRendering>;

/** Storms on the globe, with their cards. */
export function createCycloneRendering({ viewer, overlay, render, onActivate }: CycloneRenderingOptions) {
  const dataSource = new CustomDataSource(CYCLONE_LAYER_ID);
  const { entities } = dataSource;
  const occluder = createEarthOccluder();
  const lifetime = new Lifetime();
  let drawn: DrawnStorm[] = [];

  /** Markers are never hidden by depth, so they would shine through the Earth. */
  function hideFarSide(): void {
    const horizon = cameraHorizonOccluder(viewer.camera);
    occluder.cameraPosition = viewer.camera.positionWC;
    for (const { centre, forecasts, shapes, sphere } of drawn) {
      centre.entity.show = horizon.isPointVisible(centre.position);
      for (const { entity, position } of forecasts) entity.show = horizon.isPointVisible(position);
      const isInSight = occluder.isBoundingSphereVisible(sphere);
      for (const shape of shapes) shape.show = isInSight;
    }
  }

  lifetime.add(showDataSource(viewer, dataSource, render));
  lifetime.add(listenToScene(viewer.scene.preRender, CYCLONE_LAYER_ID, hideFarSide));
  lifetime.add(() => overlay.clearSource(CYCLONE_LAYER_ID));

  return {
    show(storms: readonly StormRecord[], selectedId: string | null): void {
      // Advisories come every few hours, and shapes that are made anew flicker.
      if (JSON.stringify(storms) !== JSON.stringify(drawn.map(({ storm }) => storm))) {
        drawn = storms.map(drawStorm);
        entities.removeAll();
        for (const { centre, forecasts, shapes } of drawn) {
          for (const entity of [centre.entity, ...forecasts.map(({ entity }) => entity), ...shapes])
            entities.add(entity);
        }
      }
      for (const { storm, centre } of drawn) centre.entity.point = centrePoint(storm.id === selectedId);
      const cards = buildStormCardEntries(drawn, selectedId).map((card) => ({
        ...card,
        activate: () => onActivate(stormIdFromEntryId(card.id)),
      }));
      const collisionCapacity = Math.min(STORM_OVERLAY_COHORT_LIMIT, cards.filter((card) => !card.protected).length);
      overlay.setEntries(CYCLONE_LAYER_ID, cards, {
        cohortLimit: STORM_OVERLAY_COHORT_LIMIT,
        collisionCapacity,
        moving: false,
      });
    },
    ownsPickId: (id: string) => entities.getById(id) !== undefined,
    getFocusSphere: (id: string | null) => drawn.find(({ storm }) => storm.id === id)?.sphere ?? null,
    destroy: () => lifetime.destroy(),
    getDiagnostics: () => ({
      storms: drawn.length,
      forecastPoints: drawn.flatMap(({ forecasts }) => forecasts).length,
      cones: entities.values.filter(({ polygon }) => polygon).length,
      entities: entities.values.length,
    }),
  };
}
