import type { GlobeViewer } from '../../engine/globeViewer.ts';
import type { SceneRecord, SceneShot } from '../document/sceneProject.ts';
import type { AssetSource } from './assets.ts';
import { createDataPackLoader } from './dataPackLoader.ts';
import { createPackAdapters } from './packAdapters.ts';
import type { FeatureTargets } from './packHandle.ts';

export type SceneDataPacks = ReturnType<typeof createSceneDataPacks>;

/** The data packs of the shot on screen. */
export function createSceneDataPacks(
  viewer: GlobeViewer,
  { sources }: { sources: Readonly<Record<string, AssetSource>> },
) {
  const targets: FeatureTargets = new Map();
  const loader = createDataPackLoader({ sources, adapters: createPackAdapters(viewer, targets) });
  return {
    ...loader,
    sourceIds: () => Object.keys(sources),
    getTargets: (): FeatureTargets => new Map(targets),
    apply: ({ dataPacks = [], anchors }: SceneRecord, shot: SceneShot, signal: AbortSignal) =>
      loader.load(
        dataPacks.filter(({ id }) => shot.dataPackIds?.includes(id)),
        { anchors, signal },
      ),
  };
}
