import { AIRCRAFT_LAYERS } from '../../../contract/flights.ts';
import type { LayerParams } from '../../data/dataLayer.ts';
import type { LayerState } from '../../data/layerState/layerStateCodec.ts';
import type { DataManager } from '../../data/manager/dataManager.ts';
import { bindRadioGroup, renderRadioGroup } from '../../lib/radioGroup.ts';

type ModelCoverage = 'proximity' | 'all';

export interface AircraftDisplayOptions {
  /** None before the layers stand. */
  readDataManager: () => Pick<DataManager, 'setLayerParams'> | null | undefined;
}

export interface AircraftDisplay {
  /** What the switches show. */
  readonly state: { readonly enabled: boolean; readonly mode: ModelCoverage };
  setEnabled(enabled: boolean): void;
  setMode(mode: ModelCoverage): void;
  /** Follows layers that were restored. */
  syncFromLayerState(state: LayerState): void;
  destroy(): void;
}

/** Whether near aircraft, or all of them, are drawn as 3D models. The layers keep the choice; here it is made. */
export function createAircraftDisplay({ readDataManager }: AircraftDisplayOptions): AircraftDisplay {
  const toggle = document.getElementById('models3d-toggle');
  const modeRow = document.getElementById('models3d-mode-row');
  const lifetime = new AbortController();
  const state: { enabled: boolean; mode: ModelCoverage } = { enabled: true, mode: 'proximity' };

  function show(): void {
    toggle?.classList.toggle('active', state.enabled);
    toggle?.setAttribute('aria-pressed', String(state.enabled));
    if (!modeRow) return;
    modeRow.hidden = !state.enabled;
    renderRadioGroup(modeRow, state.mode, 'active');
  }

  function apply(params: LayerParams): void {
    show();
    for (const layerId of AIRCRAFT_LAYERS) readDataManager()?.setLayerParams(layerId, params, { origin: 'user' });
  }

  function setEnabled(enabled: boolean): void {
    state.enabled = enabled;
    apply({ models3d: enabled });
  }

  function setMode(mode: ModelCoverage): void {
    state.mode = mode;
    apply({ models3dMode: mode });
  }

  const { signal } = lifetime;
  toggle?.addEventListener('click', () => setEnabled(!state.enabled), { signal });
  if (modeRow) bindRadioGroup(modeRow, (mode) => setMode(mode as ModelCoverage), signal);
  show();

  return {
    state,
    setEnabled,
    setMode,
    syncFromLayerState({ options: { flights } }) {
      if (!flights) return;
      state.enabled = flights.models3d === true;
      state.mode = flights.models3dMode === 'all' ? 'all' : 'proximity';
      show();
    },
    destroy: () => lifetime.abort(),
  };
}
