/** A bundle is one JSON file: a project, and a verified copy of every pack file that it declares. */

import { messageOf } from '../../../contract/messageOf.ts';
import { isRecord } from '../../../contract/values.ts';
import { raceWithAbort } from '../../lib/abort.ts';
import { bytesToBase64 } from '../../lib/base64.ts';
import {
  checkJsonTree,
  exceedsBytes,
  expectArray,
  expectAssetPath,
  expectOnlyFields,
  parseJson,
  throwDocumentError,
} from '../document/checks.ts';
import {
  DATA_PACK_LIMITS,
  type DataPackDescriptor,
  SCENE_PROJECT_LIMITS,
  type SceneDocument,
} from '../document/sceneProject.ts';
import { parseSceneProject, validatedCopy } from '../document/validateProject.ts';
import { GEOJSON_TYPES, MEDIA_TYPES, type SceneAsset, sha256Hex } from '../packs/assets.ts';
import { checkPackFile } from '../packs/packFiles.ts';

export const BUNDLE_SOURCE = 'scene-bundle';
export const BUNDLE_MEDIA_TYPES: readonly unknown[] = [...GEOJSON_TYPES, 'image/png', ...MEDIA_TYPES];
const SCENE_BUNDLE_LIMITS = Object.freeze({ bytes: 52_428_800, assets: 64, base64Length: 11_184_812 });
const FORMAT = 'zlm-scene-bundle';
const TOO_LARGE = 'share exceeds 50 MiB';

interface BundleAsset extends SceneAsset {
  readonly sha256: string;
}

export type BundleAssets = ReadonlyMap<string, BundleAsset>;

/** A file that was read and checked, but not applied. */
export interface SceneShare {
  readonly project: SceneDocument;
  readonly assets: BundleAssets;
}

interface Cancellable {
  signal?: AbortSignal;
}

export async function exportSceneBundle(
  source: SceneDocument,
  selectFile: (pack: DataPackDescriptor, options: Cancellable) => Promise<SceneAsset | null | undefined>,
  { signal }: Cancellable = {},
): Promise<string> {
  const project = validatedCopy(source);
  const bySource = new Map<string, BundleAsset & { path: string }>();
  const admit = createByteBudget();
  for (const pack of packsOf(project)) {
    signal?.throwIfAborted();
    const key = JSON.stringify([pack.source.adapter, pack.source.path]);
    let asset = bySource.get(key);
    if (asset && !fitsDeclared(pack, asset)) refuse('conflicting shared asset integrity');
    if (!asset) {
      if (bySource.size >= SCENE_BUNDLE_LIMITS.assets) refuse('too many bundled assets');
      const file =
        (await raceWithAbort(selectFile(pack, { signal }), signal)) ??
        refuse('select a file for every declared data pack');
      admit(file.bytes);
      if (!BUNDLE_MEDIA_TYPES.includes(file.mimeType)) refuse('unsupported media type');
      const path = `files/${bySource.size}-${fileNameOf(pack).slice(0, 160)}`;
      asset = { ...file, path, sha256: await sha256Hex(file.bytes) };
      if (!fitsDeclared(pack, asset)) refuse('selected file does not match declared integrity');
      bySource.set(key, asset);
    }
    checkShowable(pack, asset);
    Object.assign(pack, {
      source: { adapter: BUNDLE_SOURCE, path: asset.path },
      byteLength: asset.bytes.length,
      sha256: asset.sha256,
    });
  }
  signal?.throwIfAborted();
  const assets = [...bySource.values()].map(({ path, mimeType, bytes, sha256 }) => ({
    path,
    mimeType,
    base64: bytesToBase64(bytes),
    sha256,
  }));
  const text = JSON.stringify({ format: FORMAT, version: 1, project, assets });
  return exceedsBytes(text, SCENE_BUNDLE_LIMITS.bytes) ? throwDocumentError('$', TOO_LARGE) : text;
}

/** A text that is no bundle is read as a plain project. */
export async function importSceneBundle(text: string, { signal }: Cancellable = {}): Promise<SceneShare> {
  signal?.throwIfAborted();
  if (exceedsBytes(text, SCENE_BUNDLE_LIMITS.bytes)) throwDocumentError('$', TOO_LARGE);
  const value = parseJson(text);
  if (!isRecord(value) || value.format !== FORMAT) return { project: parseSceneProject(text), assets: new Map() };

  const bundle = expectOnlyFields(value, '$', ['format', 'version', 'project', 'assets']);
  if (bundle.version !== 1) throwDocumentError('version', 'unsupported bundle version');
  checkJsonTree(bundle.project); // writing a very deep value as text would overflow the stack
  const project = parseSceneProject(JSON.stringify(bundle.project));

  const assets = new Map<string, BundleAsset>();
  const admit = createByteBudget();
  for (const item of expectArray(bundle.assets, 'assets', SCENE_BUNDLE_LIMITS.assets)) {
    const entry = expectOnlyFields(item, 'assets', ['path', 'mimeType', 'base64', 'sha256']);
    const path = expectAssetPath(entry.path);
    if (!BUNDLE_MEDIA_TYPES.includes(entry.mimeType)) refuse('unsupported media type');
    if (assets.has(path)) refuse('duplicate asset path');
    const bytes = fromBase64(entry.base64);
    admit(bytes);
    const sha256 = await sha256Hex(bytes);
    signal?.throwIfAborted();
    if (sha256 !== entry.sha256) refuse('asset integrity mismatch');
    assets.set(path, { bytes, mimeType: entry.mimeType as string, sha256 });
  }

  for (const { source, byteLength, sha256 } of packsOf(project)) {
    if (source.adapter !== BUNDLE_SOURCE) throwDocumentError('project', 'bundle must include every declared pack');
    const asset = assets.get(source.path);
    if (!asset || asset.bytes.length !== byteLength || asset.sha256 !== sha256)
      throwDocumentError('project', 'missing or mismatched bundle asset');
  }
  if (assetsUsedBy(project, assets).size < assets.size) refuse('unreferenced bundle asset');
  return { project, assets };
}

export async function readSceneImportFile(file: File, { signal }: Cancellable = {}): Promise<SceneShare> {
  const isBundle = file.name.endsWith('.zlmbundle.json');
  if (file.size > (isBundle ? SCENE_BUNDLE_LIMITS : SCENE_PROJECT_LIMITS).bytes) {
    throwDocumentError('$', isBundle ? TOO_LARGE : 'file exceeds 5 MiB');
  }
  signal?.throwIfAborted();
  return importSceneBundle(await raceWithAbort(file.text(), signal), { signal });
}

export function packsOf({ scenes }: SceneDocument): DataPackDescriptor[] {
  return scenes.flatMap(({ dataPacks = [] }) => dataPacks);
}

export function assetsUsedBy(project: SceneDocument, assets: BundleAssets): BundleAssets {
  const paths = packsOf(project).flatMap(({ source }) => (source.adapter === BUNDLE_SOURCE ? source.path : []));
  return new Map([...assets].filter(([path]) => paths.includes(path)));
}

/** As the user knows it: a bundle numbers its files. */
export function fileNameOf({ source: { adapter, path } }: DataPackDescriptor): string {
  const name = path.split('/').at(-1)!;
  return adapter === BUNDLE_SOURCE ? name.replace(/^\d+-/, '') : name;
}

function refuse(message: string): never {
  return throwDocumentError('assets', message);
}

/** A file that would be refused on the globe is refused now. */
function checkShowable({ id, format }: DataPackDescriptor, asset: SceneAsset): void {
  try {
    checkPackFile(format, asset);
  } catch (error) {
    throwDocumentError(id, messageOf(error));
  }
}

/** Of its own files a bundle declares what they were; a newer one may replace them. */
function fitsDeclared({ source, byteLength, sha256 }: DataPackDescriptor, asset: BundleAsset): boolean {
  if (source.adapter === BUNDLE_SOURCE) return true;
  return (byteLength ?? asset.bytes.length) === asset.bytes.length && (sha256 ?? asset.sha256) === asset.sha256;
}

function createByteBudget(): (bytes: Uint8Array) => void {
  let total = 0;
  return ({ length }) => {
    total += length;
    if (length === 0 || length > DATA_PACK_LIMITS.bytes || total > DATA_PACK_LIMITS.totalBytes)
      refuse('asset byte limit exceeded');
  };
}

function fromBase64(text: unknown): Uint8Array<ArrayBuffer> {
  const isSized =
    typeof text === 'string' &&
    text.length > 0 &&
    text.length <= SCENE_BUNDLE_LIMITS.base64Length &&
    text.length % 4 === 0;
  if (!isSized || /[^A-Za-z0-9+/]/.test(text.replace(/==?$/, ''))) refuse('invalid or oversized base64 asset');
  const binary = atob(text);
  const bytes = new Uint8Array(binary.length);
  for (let at = 0; at < bytes.length; at++) bytes[at] = binary.charCodeAt(at);
  return bytes;
}
