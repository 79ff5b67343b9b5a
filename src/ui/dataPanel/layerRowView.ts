import type { LayerParams } from '../../data/dataLayer.ts';
import type { LayerRow } from '../../data/manager/managerEvents.ts';
import type { LegendEntry, RowControls } from '../../data/rowControls.ts';
import { element } from '../../lib/element.ts';
import type { Lifetime } from '../../lib/lifetime.ts';
import { assignChanged, renderKeyed } from '../../lib/reconcile.ts';
import { dataPanelDisplayName } from './layerGroups.ts';
import { describeLayer, describeToggle, formatCount, formatLayerCount } from './layerText.ts';
import { renderRowList } from './rowList.ts';
import { renderToggleChips } from './toggleChips.ts';

export interface LayerRowActions {
  /** The layer as it is now; undefined when it is gone. */
  readLayer(): LayerRow | undefined;
  /** Settles when the layer has arrived, or hasn't. */
  toggle(): Promise<unknown>;
  setParams(params: LayerParams): void;
  /** Null when the layer has none. */
  readControls(): RowControls | null;
}

export interface LayerRowView {
  readonly element: HTMLElement;
  update(layer: LayerRow): void;
}

/** One layer in the data panel: its name, its switch, what it says of itself, and its options while it is on. */
export function createLayerRow(
  layer: LayerRow,
  { readLayer, toggle, setParams, readControls }: LayerRowActions,
  lifetime: Lifetime,
): LayerRowView {
  const name = dataPanelDisplayName(layer);
  const count = element('span', { class: 'data-count' });
  const button = element('button', { type: 'button' });
  const meta = element('div', { class: 'data-toggle-meta' });
  const info = element('div', { class: 'data-toggle-controls-info' });
  const options = element(
    'div',
    { class: 'data-toggle-controls', role: 'group', 'aria-label': `${name} options` },
    info,
  );
  const list = element('ol', { class: 'data-row-list', hidden: true });
  const row = element(
    'div',
    { class: 'data-toggle-row', 'data-layer-id': layer.id },
    element(
      'div',
      { class: 'data-toggle-top' },
      element(
        'div',
        { class: 'data-toggle-left' },
        element('span', { class: 'data-icon', 'aria-hidden': 'true' }, layer.icon ?? ''),
        element('span', { class: 'data-name' }, name),
      ),
      element('div', { class: 'data-toggle-right' }, count, button),
    ),
    meta,
    options,
    list,
  );
  let isPending = false;
  let shown = layer;

  function update(next: LayerRow): void {
    shown = next;
    const { label, title, accessibleName, classes, state, isMoving, isDisabled } = describeToggle(next);
    assignChanged(button, {
      className: classes,
      textContent: label,
      title,
      ariaLabel: accessibleName,
      // Stays in reach of the keyboard, so that the focus isn't lost while the layer moves.
      ariaDisabled: String(isDisabled || isPending),
      ariaBusy: String(isMoving || isPending),
    });
    assignChanged(button.dataset, { feedState: state });
    assignChanged(meta, { textContent: describeLayer(next) });

    const controls = next.enabled ? readControls() : null;
    const hasReadout = controls?.readout === true;
    const countText = formatLayerCount(next.stats);
    assignChanged(count, { textContent: countText, hidden: hasReadout });
    // Too long to stand beside the name.
    row.classList.toggle('has-long-count', countText.includes(' '));
    renderRowList(list, hasReadout ? null : controls?.list);
    renderOptions(options, info, hasReadout ? null : controls);
  }

  lifetime.listen(button, 'click', async () => {
    if (button.ariaDisabled === 'true') return;
    isPending = true;
    update(shown);
    await toggle();
    isPending = false;
    const arrived = readLayer();
    if (arrived && !lifetime.destroyed) update(arrived);
  });
  lifetime.listen(options, 'click', ({ target }) => {
    const id = (target as Element).closest<HTMLButtonElement>('.data-toggle-chip:enabled')?.dataset.chipId;
    const chip = shown.enabled ? readControls()?.chips?.find((each) => each.id === id) : undefined;
    if (!chip || chip.disabled) return;
    if (chip.onClick) chip.onClick();
    else if (chip.params) setParams(chip.params);
  });
  lifetime.listen(list, 'click', ({ target }) => {
    const id = (target as Element).closest<HTMLButtonElement>('.data-row-list-item:enabled')?.dataset.listItemId;
    const item = readControls()?.list?.items.find((each) => each.id === id);
    if (item?.params && !item.disabled) setParams(item.params);
  });
  update(layer);
  return { element: row, update };
}

/** Chips first, then the legend, then the text. */
function renderOptions(options: HTMLElement, info: HTMLElement, controls: RowControls | null): void {
  const { chips = [], legend = [], info: text = '', infoTitle = '' } = controls ?? {};
  assignChanged(options, { hidden: chips.length === 0 && legend.length === 0 && !text });
  assignChanged(info, { textContent: text, title: infoTitle, hidden: !text });
  // An entry that changed is a new one.
  const entries = legend.map((entry) => ({ ...entry, id: JSON.stringify(entry) }));
  renderKeyed(options, entries, {
    idAttribute: 'legendId',
    create: (entry) => createLegendItem(entry),
    before: info,
  });
  renderToggleChips(options, chips, { before: options.querySelector('.data-toggle-legend-item') ?? info });
}

function createLegendItem({ label, color, count, blurb }: LegendEntry): HTMLElement {
  const swatch = element('span', { class: 'data-toggle-legend-swatch' });
  swatch.style.background = color;
  const text = count == null ? label : `${label} ${formatCount(count)}`;
  return element('span', { class: 'data-toggle-legend-item', title: blurb }, swatch, text);
}
