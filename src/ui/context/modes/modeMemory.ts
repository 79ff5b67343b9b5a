import * as v from 'valibot';
import { type LayerState, normalizeLayerState } from '../../../data/layerState/layerStateCodec.ts';
import type { ShownMode } from '../../../data/layerState/layerStateCoordinator.ts';
import { attempt } from '../../../lib/attempt.ts';
import { readJson, type SafeStorage } from '../../../lib/storage.ts';
import type { ContextControls } from './contextControls.ts';

const STORAGE_KEY = 'zlm:context-mode:v1';

const Ids = v.array(v.string());
const KeptMode = v.object({
  /** The layers in the address. A page that opens with the same ones was reloaded. */
  l: v.string(),
  mode: v.nullable(v.picklist(['flights', 'space-missions'])),
  snapshot: v.object({
    enabledLayerIds: Ids,
    userAdded: Ids,
    userRemoved: Ids,
    params: v.record(v.string(), v.record(v.string(), v.any())),
  }),
  layers: v.pipe(v.unknown(), v.transform(normalizeLayerState)),
});

export interface ModeMemoryOptions {
  controls: Pick<ContextControls, 'readShownLayerIds' | 'save' | 'resume'>;
  /** Of this tab, so that two tabs don't disturb each other. */
  storage: SafeStorage;
  readHash?: () => string;
}

/** Takes a context mode over a reload of the page, whose address names only the layers that the mode shows. */
export class ModeMemory implements ShownMode {
  reloadedLayers: LayerState | null = null;
  readonly #options: ModeMemoryOptions;
  #layers: LayerState | null = null;
  #isKept = false;

  constructor(options: ModeMemoryOptions) {
    this.#options = options;
  }

  /** Before any layer is restored. */
  resume(): void {
    const { controls, storage } = this.#options;
    const kept = attempt(() => v.parse(KeptMode, readJson(storage, STORAGE_KEY)));
    this.#isKept = kept?.l === this.#readAddress();
    if (!kept || !this.#isKept) return;
    this.reloadedLayers = kept.layers;
    controls.resume(kept);
  }

  readLayerIds(): readonly string[] | null {
    return this.#options.controls.readShownLayerIds();
  }

  keepLayers(layers: LayerState): void {
    this.#layers = layers;
    if (this.#isKept) this.#write();
  }

  /** The address has changed. */
  onAddressWritten(): void {
    this.#isKept = this.readLayerIds() !== null;
    if (this.#isKept) this.#write();
    else this.#options.storage.remove(STORAGE_KEY);
  }

  #write(): void {
    const { controls, storage } = this.#options;
    const saved = controls.save();
    if (saved) storage.write(STORAGE_KEY, JSON.stringify({ ...saved, l: this.#readAddress(), layers: this.#layers }));
  }

  #readAddress(): string | null {
    const { readHash = () => location.hash } = this.#options;
    return new URLSearchParams(readHash().slice(1)).get('l');
  }
}
