import { expectAssetPath } from '../document/checks.ts';
import { DATA_PACK_LIMITS } from '../document/sceneProject.ts';
import type { AssetSource } from '../packs/assets.ts';
import type { BundleAssets } from './sceneBundle.ts';

/** The files of the imported bundle. They stay in memory, and are gone after a reload. */
export function createBundleAssetStore() {
  let assets: BundleAssets = new Map();
  const source: AssetSource = async ({ path, signal, maxBytes = DATA_PACK_LIMITS.bytes }) => {
    signal?.throwIfAborted();
    const asset = assets.get(expectAssetPath(path));
    if (!asset || asset.bytes.length > maxBytes) throw new Error('Bundle asset unavailable — reimport the bundle');
    return { bytes: asset.bytes.slice(), mimeType: asset.mimeType };
  };
  return {
    source,
    replace(next: BundleAssets): void {
      assets = new Map(next);
    },
    clear(): void {
      assets = new Map();
    },
    snapshot: (): BundleAssets => new Map(assets),
    getState: () => ({ count: assets.size, bytes: totalBytes(assets) }),
  };
}

export function totalBytes(assets: BundleAssets): number {
  return [...assets.values()].reduce((sum, { bytes }) => sum + bytes.length, 0);
}
