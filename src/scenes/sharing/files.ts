import { element } from '../../lib/element.ts';
import { DATA_PACK_LIMITS, type DataPackDescriptor } from '../document/sceneProject.ts';
import type { SceneAsset } from '../packs/assets.ts';
import { BUNDLE_MEDIA_TYPES, BUNDLE_SOURCE, type BundleAssets, fileNameOf } from './sceneBundle.ts';

const BUNDLE_FILE_TYPES_BY_EXTENSION: ReadonlyMap<string, string> = new Map([
  ['json', 'application/json'],
  ['geojson', 'application/geo+json'],
  ['png', 'image/png'],
  ['mp4', 'video/mp4'],
  ['webm', 'video/webm'],
  ['mp3', 'audio/mpeg'],
  ['wav', 'audio/wav'],
  ['ogg', 'audio/ogg'],
]);

/** Some browsers read the address only after the click has returned. */
const DOWNLOAD_URL_LIFETIME_MS = 10_000;

export function downloadText(text: string, fileName: string): void {
  const url = URL.createObjectURL(new Blob([text], { type: 'application/json' }));
  element('a', { href: url, download: fileName }).click();
  setTimeout(() => URL.revokeObjectURL(url), DOWNLOAD_URL_LIFETIME_MS);
}

export function timedFileName(prefix: string): string {
  return `${prefix}-${new Date().toISOString().replace(/[:.]/g, '-')}.json`;
}

/** Finds the packs' files among those that the user chose now, and else in the bundle that was imported before. */
export function createFileChooser(
  packs: readonly DataPackDescriptor[],
  files: readonly File[],
  imported: BundleAssets = new Map(),
) {
  const used = new Set<File>();
  return {
    async select(pack: DataPackDescriptor): Promise<SceneAsset> {
      const { adapter, path } = pack.source;
      const file = findFile(pack, packs, files);
      const stored = adapter === BUNDLE_SOURCE ? imported.get(path) : undefined;
      if (!file && stored) return stored;
      if (!file) throw new Error(`Missing or ambiguous file for ${path}`);
      used.add(file);
      return readFile(file);
    },
    /** What no pack asked for. */
    getUnused: () => files.filter((file) => !used.has(file)),
  };
}

/** By its path in the chosen folder, or else by a name that is not ambiguous. */
function findFile(
  pack: DataPackDescriptor,
  packs: readonly DataPackDescriptor[],
  files: readonly File[],
): File | undefined {
  const { adapter, path } = pack.source;
  const name = fileNameOf(pack);
  const byPath = files.filter(({ webkitRelativePath = '' }) =>
    [webkitRelativePath, webkitRelativePath.replace(/^[^/]*\//, '')].includes(path),
  );
  const isNameShared = packs.some(
    (other) => fileNameOf(other) === name && (other.source.path !== path || other.source.adapter !== adapter),
  );
  const [file, ...more] = byPath.length > 0 || isNameShared ? byPath : files.filter((each) => each.name === name);
  if (more.length > 0) throw new Error(`Missing or ambiguous file for ${path}`);
  return file;
}

async function readFile(file: File): Promise<SceneAsset> {
  if (file.size === 0 || file.size > DATA_PACK_LIMITS.bytes) throw new Error(`${file.name} is empty or too large`);
  // Systems name some types in their own way, such as "audio/x-wav".
  const byExtension = BUNDLE_FILE_TYPES_BY_EXTENSION.get(file.name.split('.').at(-1)!.toLowerCase());
  const mimeType = BUNDLE_MEDIA_TYPES.includes(file.type) ? file.type : (byExtension ?? file.type);
  return { bytes: new Uint8Array(await file.arrayBuffer()), mimeType };
}
