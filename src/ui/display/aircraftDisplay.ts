import type { LayerParams } from '../../data/dataLayer.ts';
import type { LayerState } from '../../data/layerState/layerStateCodec.ts';
import type { DataManager } from '../../data/manager/dataManager.ts';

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

/** The layers that draw aircraft, which look alike. */
const AIRCRAFT_LAYERS = ['flights', 'military'];

const ARROW_STEPS: Readonly<Record<string, number>> = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 };

/** Whether near aircraft, or all of them, are drawn as 3D models. The layers keep the choice; here it is made. */
export function createAircraftDisplay({ readDataManager }: AircraftDisplayOptions): AircraftDisplay {
  const toggle = document.getElementById('models3d-toggle');
  const modeRow = document.getElementById('models3d-mode-row');
  const modeButtons = [...(modeRow?.querySelectorAll<HTMLElement>('[data-mode]') ?? [])];
  const lifetime = new AbortController();
  const state: { enabled: boolean; mode: ModelCoverage } = { enabled: true, mode: 'proximity' };

  function show(): void {
    toggle?.classList.toggle('active', state.enabled);
    toggle?.setAttribute('aria-pressed', String(state.enabled));
    if (modeRow) modeRow.hidden = !state.enabled;
    for (const button of modeButtons) {
      const isChosen = button.dataset.mode === state.mode;
      button.classList.toggle('active', isChosen);
      button.ariaChecked = String(isChosen);
      button.tabIndex = isChosen ? 0 : -1; // the arrows lead to the others
    }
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

  function stepMode(event: KeyboardEvent): void {
    const step = ARROW_STEPS[event.key];
    if (!step) return;
    event.preventDefault();
    const next = modeButtons.at((modeButtons.indexOf(event.target as HTMLElement) + step) % modeButtons.length);
    next?.focus();
    next?.click();
  }

  const { signal } = lifetime;
  toggle?.addEventListener('click', () => setEnabled(!state.enabled), { signal });
  for (const button of modeButtons) {
    button.addEventListener('click', () => setMode(button.dataset.mode === 'all' ? 'all' : 'proximity'), { signal });
  }
  modeRow?.addEventListener('keydown', stepMode, { signal });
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
