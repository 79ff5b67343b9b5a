import type { DataPackDescriptor } from '../document/sceneProject.ts';
import { totalBytes } from './bundleAssetStore.ts';
import { BUNDLE_SOURCE, type SceneShare } from './sceneBundle.ts';

export type ShareSummary = ReturnType<typeof summarizeSceneShare>;

/** What a file holds, and what of it this page can't show. */
export function summarizeSceneShare(
  { project: { scenes }, assets }: SceneShare,
  { sourceIds, layerIds }: { sourceIds: readonly string[]; layerIds: readonly string[] },
) {
  const statusOf = ({ adapter, path }: DataPackDescriptor['source']) => {
    if (adapter === BUNDLE_SOURCE)
      return assets.has(path) ? 'Included in bundle' : 'Missing bundle file — reimport its bundle';
    return sourceIds.includes(adapter) ? 'Source configured; file checked when loaded' : 'Source unavailable';
  };
  const shots = scenes.flatMap((scene) => scene.shots);
  return {
    scenes: scenes.length,
    shots: shots.length,
    packs: scenes.flatMap((scene, index) =>
      (scene.dataPacks ?? []).map(({ id, source, attribution }) => ({
        scene: scene.title ?? scene.id ?? `Scene ${index + 1}`,
        id,
        path: source.path,
        attribution,
        status: statusOf(source),
      })),
    ),
    missingLayers: [...new Set(shots.flatMap(({ layers = {} }) => Object.keys(layers)))].filter(
      (id) => !layerIds.includes(id),
    ),
    externalContent: scenes.some((scene) => scene.appliedShotPacks?.length) || shots.some((shot) => shot.sourcePackId),
    bundledBytes: totalBytes(assets),
  };
}

export function summaryLines({
  scenes,
  shots,
  packs,
  missingLayers,
  externalContent,
  bundledBytes,
}: ShareSummary): string[] {
  return [
    `${scenes} scenes · ${shots} shots · ${packs.length} data packs`,
    ...packs.map(
      ({ scene, id, status, path, attribution }) =>
        `${scene} / ${id}: ${status}. File: ${path}. ${attribution.text} · ${attribution.license}`,
    ),
    missingLayers.length > 0 && `Unavailable layers: ${missingLayers.join(', ')}`,
    externalContent &&
      'This scene uses registered content or linked media. Those external files are not included in a scene bundle. Their original notices still apply.',
    bundledBytes > 0 &&
      `${bundledBytes} bundled bytes verified. Files stay in memory for this session. Reimport the bundle after reloading the app.`,
  ].filter((line) => line !== false);
}
