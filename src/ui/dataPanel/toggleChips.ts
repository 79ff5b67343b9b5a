import type { OptionChip } from '../../data/rowControls.ts';
import { element } from '../../lib/element.ts';
import { assignChanged, renderKeyed } from '../../lib/reconcile.ts';

/** Brings the container's chips in line with the list; they stand right before the given node. */
export function renderToggleChips(
  container: Element | null | undefined,
  chips: readonly OptionChip[],
  { before = null }: { before?: Node | null } = {},
): void {
  if (!container) return;
  renderKeyed(container, chips, {
    idAttribute: 'chipId',
    before,
    create: () => element('button', { type: 'button' }),
    update: renderChip,
  });
}

function renderChip(button: HTMLButtonElement, chip: OptionChip): void {
  const { label, active = false, state = active ? 'active' : 'idle', color = '', title = '' } = chip;
  assignChanged(button, {
    className: `data-toggle-chip chip-${state}${active ? ' active' : ''}`,
    textContent: label,
    title,
    disabled: chip.disabled ?? false,
    ariaPressed: String(active),
    ariaBusy: String(chip.busy ?? false),
  });
  if ((button.dataset.chipColor ?? '') === color) return;
  if (color) {
    button.dataset.chipColor = color;
    button.style.setProperty('--chip-color', color);
  } else {
    delete button.dataset.chipColor;
    button.style.removeProperty('--chip-color');
  }
}
