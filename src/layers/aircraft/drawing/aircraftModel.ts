import type { Model, PrimitiveCollection } from '@cesium/engine';
import { drawnScale } from '../../../engine/models.ts';
import { dressModel, type ModelFiles } from './modelFiles.ts';
import type { ModelSpec } from './modelSpecs.ts';

export interface ModelStore {
  readonly files: ModelFiles;
  /** In the scene. */
  readonly collection: PrimitiveCollection;
}

interface Wearing {
  readonly spec: ModelSpec;
  /** Null while the file is loading. */
  model: Model | null;
  isHot: boolean | null;
}

/**
 * The 3D model of one aircraft. A new one takes the old one's place only when the engine can draw it, so that nothing
 * blinks when the aircraft's type turns out to be another.
 */
export class AircraftModel {
  #store: ModelStore | null = null;
  #shown: Wearing | null = null;
  #next: Wearing | null = null;
  /** From far away it is drawn larger than it is. */
  drawnScale = 1;

  /** A model is there or on its way. */
  get isWanted(): boolean {
    return this.#shown !== null || this.#next !== null;
  }

  get isRendering(): boolean {
    return this.#shown?.model?.show === true;
  }

  /** Of the model that can be shown. */
  get spec(): ModelSpec | null {
    return this.#shown?.spec ?? null;
  }

  /** How high its middle is when it stands on its wheels. */
  get bellyM(): number {
    const { spec } = this;
    return spec ? (spec.bellyM * this.drawnScale) / spec.scale : 0;
  }

  /** Notes the size right after a frame: whoever picks or samples between two makes the engine work out another. */
  measure(): void {
    const model = this.#shown?.model;
    if (model) this.drawnScale = drawnScale(model);
  }

  /** Starts loading, unless the model is there already or its file had better be left alone for a while. */
  want(spec: ModelSpec, id: string, store: ModelStore): boolean {
    if ((this.#next ?? this.#shown)?.spec === spec || !store.files.mayLoad(spec.url)) return false;
    this.#drop(this.#next);
    const next: Wearing = { spec, model: null, isHot: null };
    this.#next = next;
    this.#store = store;
    store.files.load(spec, id).then(
      (model) => {
        if (this.#next !== next || store.collection.isDestroyed()) return model.destroy();
        next.model = store.collection.add(model) as Model;
      },
      () => {
        if (this.#next === next) this.#next = null;
      },
    );
    return true;
  }

  /** Null until one can be shown. */
  take(isHot: boolean): Model | null {
    const next = this.#next;
    if (next?.model) {
      if (next.isHot === null) this.#dress(next, isHot);
      if (next.model.ready) {
        this.#drop(this.#shown);
        this.#shown = next;
        this.#next = null;
      }
    }
    const shown = this.#shown;
    if (shown && shown.isHot !== isHot) this.#dress(shown, isHot);
    return shown?.model ?? null;
  }

  hide(): void {
    if (this.#shown?.model) this.#shown.model.show = false;
  }

  release(): void {
    this.#drop(this.#shown);
    this.#drop(this.#next);
    this.#shown = null;
    this.#next = null;
  }

  #dress(wearing: Wearing, isHot: boolean): void {
    wearing.isHot = isHot;
    dressModel(wearing.model!, isHot);
  }

  #drop(wearing: Wearing | null): void {
    const { collection } = this.#store ?? {};
    if (wearing?.model && collection && !collection.isDestroyed()) collection.remove(wearing.model);
  }
}
