import { AIRCRAFT_LAYERS } from '../../../contract/flights.ts';
import type { DataManager } from '../../data/manager/dataManager.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';

export type LayerParamsTarget = Pick<DataManager, 'layers' | 'setLayerParams'>;

const INFRARED_LOOKS = ['surveillance', 'thermal', 'nvg'];

/** Under night vision and the thermal camera aircraft are drawn hot, and no fog hides them. */
export class IrBoost {
  readonly #scene: Pick<GlobeViewer['scene'], 'fog' | 'requestRender'>;
  readonly #readDataManager: () => LayerParamsTarget | null;
  #active = false;
  #fogWasEnabled = false;

  constructor(scene: GlobeViewer['scene'], readDataManager: () => LayerParamsTarget | null) {
    this.#scene = scene;
    this.#readDataManager = readDataManager;
  }

  /** Takes a style, or a vision mode of the cockpit. */
  follow(look: string): void {
    const active = INFRARED_LOOKS.includes(look);
    if (active === this.#active) return;
    this.#active = active;
    this.#tellLayers();
    const { fog } = this.#scene;
    if (active) this.#fogWasEnabled = fog.enabled;
    fog.enabled = active ? false : this.#fogWasEnabled;
    this.#scene.requestRender();
  }

  /** For layers that came after the style. */
  connect(): void {
    if (this.#active) this.#tellLayers();
  }

  #tellLayers(): void {
    const manager = this.#readDataManager();
    for (const id of AIRCRAFT_LAYERS)
      if (manager?.layers.has(id)) manager.setLayerParams(id, { irBoost: this.#active });
  }
}
