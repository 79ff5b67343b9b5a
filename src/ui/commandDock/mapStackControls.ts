import { messageOf } from '../../../contract/messageOf.ts';
import type { MapStackController } from '../../app/mapStacks/mapStackController.ts';
import type { MapStackChoice, MapStackState } from '../../app/mapStacks/mapStackState.ts';
import { element } from '../../lib/element.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import { NewestRequest } from '../../lib/newestRequest.ts';

const CHIP_ORDER = ['photoreal', 'bing-aerial', 'bing-labels', 'esri-imagery', 'osm'];

export interface MapStackControlsOptions {
  controller: Pick<MapStackController, 'getActiveId' | 'getStacks' | 'getState' | 'setStack'>;
  /** The user chose: a shared view that is still being restored leaves the map alone. */
  claimSelection?: () => void;
  /** The map may have changed, so links to this view have to tell of it. */
  onStateChanged?: () => void;
  onError?: (message: string) => void;
  /** Another map is shown than was wanted, though nobody chose just now. */
  onTrouble?: (message: string) => void;
}

export interface MapStackControls {
  render(state: MapStackState): void;
  /** Switches the map, and passes a failure on after reporting it. Null once destroyed. */
  select(id: string, options?: { syncShare?: boolean }): Promise<MapStackState | null>;
  /** Builds the chips anew, as when other sources are available. */
  refresh(): void;
  destroy(): void;
}

/** One chip for each way of drawing the Earth, and a word on the one that is shown. */
export function createMapStackControls({
  controller,
  claimSelection,
  onStateChanged,
  onError,
  onTrouble,
}: MapStackControlsOptions): MapStackControls {
  const container = document.getElementById('map-stack-chips');
  const status = document.getElementById('map-stack-status');
  const note = document.getElementById('map-stack-note');
  const lifetime = new Lifetime();
  /** Only the newest selection may write to the page. */
  const selection = new NewestRequest();
  let toldTrouble: string | null = null;

  function render({ activeId, activeStack, status: phase, lastError }: MapStackState): void {
    if (lifetime.destroyed) return;
    for (const chip of container?.querySelectorAll<HTMLElement>('[data-stack-id]') ?? []) {
      const isActive = chip.dataset.stackId === activeId;
      chip.classList.toggle('active', isActive);
      chip.ariaPressed = String(isActive);
    }
    if (note) note.textContent = lastError;
    if (!status) return;
    status.textContent = phase === 'switching' ? '...' : activeStack?.shortLabel || activeStack?.label || 'MAP';
    status.classList.toggle('warn', Boolean(lastError));
  }

  function tellTrouble({ status: phase, lastError }: MapStackState): void {
    if (phase === 'switching' || selection.isRunning) return;
    if (lastError && lastError !== toldTrouble) onTrouble?.(lastError);
    toldTrouble = lastError;
  }

  async function select(id: string, { syncShare = true } = {}): Promise<MapStackState | null> {
    if (lifetime.destroyed) return null;
    const { signal, finish } = selection.start(lifetime.signal);
    if (syncShare) claimSelection?.();
    const previousId = controller.getActiveId();
    render(controller.getState('switching'));
    try {
      const state = await controller.setStack(id);
      if (signal.aborted) return state;
      render(controller.getState());
      finish();
      if (state?.lastError && state.activeId === previousId && id !== previousId) onError?.(state.lastError);
      else if (state) tellTrouble(state);
      if (syncShare) onStateChanged?.();
      return state;
    } catch (error) {
      if (!signal.aborted) {
        finish();
        render(controller.getState());
        onError?.(messageOf(error));
      }
      throw error;
    }
  }

  function refresh(): void {
    if (lifetime.destroyed) return;
    const stacks = controller.getStacks();
    const inOrder = CHIP_ORDER.flatMap((id) => stacks.find((stack) => stack.id === id) ?? []);
    container?.replaceChildren(...inOrder.map(buildChip));
    render(controller.getState());
  }

  function choose({ target }: Event): void {
    const chip = (target as Element).closest<HTMLElement>('.map-stack-chip');
    if (chip?.classList.contains('unavailable')) {
      if (note) note.textContent = chip.ariaLabel; // a finger sees no tooltip
      return;
    }
    // A failure has been reported by then.
    if (chip?.dataset.stackId) select(chip.dataset.stackId).catch(() => {});
  }

  lifetime.listen(container, 'click', choose);
  lifetime.listen(window, 'zlm:map-stack-changed', ({ detail }) => {
    render(detail);
    tellTrouble(detail);
    onStateChanged?.();
  });
  refresh();
  const first = controller.getState();
  if (first.status === 'switching')
    onTrouble?.(`${first.activeStack?.label ?? 'The map'} is slow; showing the built-in map`);
  else tellTrouble(first);

  return { render, select, refresh, destroy: () => lifetime.destroy() };
}

function buildChip({ id, label, available, requiresIon, unavailableReason }: MapStackChoice): HTMLElement {
  const hint = available ? null : (unavailableReason ?? `${label} is unavailable`);
  return element(
    'button',
    {
      type: 'button',
      class: available ? 'map-stack-chip' : 'map-stack-chip unavailable',
      'data-stack-id': id,
      title: hint ?? label,
      'aria-disabled': String(!available),
      'aria-label': hint && `${label} unavailable: ${hint}`,
    },
    element('span', { class: 'map-stack-chip-label' }, label),
    ...(!available && requiresIon ? [element('span', { class: 'map-stack-chip-req' })] : []),
  );
}
