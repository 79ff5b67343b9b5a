import { messageOf } from '../../../contract/messageOf.ts';
import { raceWithAbort } from '../../lib/abort.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import {
  DATA_PACK_LIMITS,
  type DataPackDescriptor,
  type DataPackFormat,
  type SceneAnchor,
} from '../document/sceneProject.ts';
import { validateDataPackDescriptor } from '../document/validatePacks.ts';
import { type AssetSource, type SceneAsset, sha256Hex } from './assets.ts';

export interface PackInput {
  readonly pack: DataPackDescriptor;
  readonly asset: SceneAsset;
  readonly anchors: readonly SceneAnchor[];
  readonly signal: AbortSignal;
}

/** Puts a pack on the globe; `dispose` removes every trace of it. */
export type PackAdapter = (input: PackInput) => Promise<{ dispose(): void }>;

export interface DataPackLoaderOptions {
  sources: Readonly<Record<string, AssetSource>>;
  adapters: Readonly<Record<DataPackFormat, PackAdapter>>;
  /** For all packs of a load together. */
  timeoutMs?: number;
}

export interface DataPackState {
  status: 'idle' | 'loading' | 'ready';
  count: number;
}

/** Shows one set of packs at a time: all of them, verified, or none. */
export function createDataPackLoader({ sources, adapters, timeoutMs = 15_000 }: DataPackLoaderOptions) {
  let current: (DataPackState & { readonly shown: Lifetime }) | null = null;
  let destroyed = false;

  function clear(): void {
    const record = current;
    current = null;
    record?.shown.destroy();
  }

  /** False when a newer load, `clear` or the signal ended it. */
  async function load(
    packs: readonly DataPackDescriptor[],
    { anchors = [], signal: caller }: { anchors?: readonly SceneAnchor[]; signal?: AbortSignal } = {},
  ): Promise<boolean> {
    clear();
    if (packs.length > DATA_PACK_LIMITS.packs) throw new Error('Too many data packs');
    const anchorIds = new Set(anchors.map(({ id }) => id));
    for (const [index, pack] of packs.entries()) validateDataPackDescriptor(pack, `packs[${index}]`, anchorIds);
    if (destroyed || caller?.aborted) return false;
    if (packs.length === 0) return true;

    const shown = new Lifetime();
    const record: NonNullable<typeof current> = { status: 'loading', count: 0, shown };
    current = record;
    shown.listen(caller, 'abort', clear);
    const late = new AbortController();
    let loading = packs[0]!;
    const timer = shown.timeout(() => late.abort(new Error('Asset load timed out')), timeoutMs);
    const signal = AbortSignal.any([shown.signal, late.signal]);
    try {
      let totalBytes = 0;
      for (const pack of packs) {
        loading = pack;
        const asset = await raceWithAbort(fetchVerified(pack, signal), signal);
        totalBytes += asset.bytes.length;
        if (totalBytes > DATA_PACK_LIMITS.totalBytes) throw new Error('Shot assets exceed byte limit');
        // A handle that arrives after the end is disposed at once.
        const showing = adapters[pack.format]({ pack, asset, anchors, signal }).then((handle) =>
          shown.add(() => handle.dispose()),
        );
        await raceWithAbort(showing, signal);
        record.count += 1;
      }
      signal.throwIfAborted();
      shown.cancelTimeout(timer);
      record.status = 'ready';
      return true;
    } catch (cause) {
      if (current !== record) return false;
      clear();
      throw new Error(`Data pack ${loading.id} could not load: ${messageOf(cause)}`, { cause });
    }
  }

  async function fetchVerified(
    { source, byteLength, sha256 }: DataPackDescriptor,
    signal: AbortSignal,
  ): Promise<SceneAsset> {
    if (!Object.hasOwn(sources, source.adapter)) throw new Error('Data pack adapter unavailable');
    const asset = await sources[source.adapter]!({
      path: source.path,
      signal,
      maxBytes: byteLength ?? DATA_PACK_LIMITS.bytes,
    });
    const { length } = asset.bytes;
    if (length === 0 || length > DATA_PACK_LIMITS.bytes || length !== (byteLength ?? length))
      throw new Error('Asset byte length invalid');
    if (sha256 && sha256 !== (await sha256Hex(asset.bytes))) throw new Error('Asset integrity mismatch');
    return asset;
  }

  return {
    load,
    clear,
    destroy() {
      destroyed = true;
      clear();
    },
    getState: (): DataPackState => ({ status: current?.status ?? 'idle', count: current?.count ?? 0 }),
  };
}
