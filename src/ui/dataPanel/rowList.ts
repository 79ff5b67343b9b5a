import type { RowList, RowListItem } from '../../data/rowControls.ts';
import { element } from '../../lib/element.ts';
import { assignChanged, renderKeyed } from '../../lib/reconcile.ts';

/** Brings an ordered list in line with what a layer gives, and keeps the current step in sight. */
export function renderRowList(list: HTMLElement | null | undefined, content: RowList | null | undefined): void {
  if (!list) return;
  const items = content?.items ?? [];
  assignChanged(list, { hidden: items.length === 0, ariaLabel: content?.ariaLabel ?? '' });
  renderKeyed(list, items, {
    idAttribute: 'listItemId',
    create: () => element('li', {}, createButton()),
    update: (entry, item) => renderItem(entry.firstElementChild as HTMLButtonElement, item),
  });

  const current = items.find((item) => item.current);
  if (list.dataset.currentId === current?.id) return;
  if (current) {
    list.dataset.currentId = current.id;
    list.children[items.indexOf(current)]!.scrollIntoView({ block: 'nearest' });
  } else {
    delete list.dataset.currentId;
  }
}

function createButton(): HTMLButtonElement {
  const part = (name: string) => element('span', { class: `data-row-list-${name}` });
  return element('button', { type: 'button' }, part('lead'), part('text'));
}

function renderItem(button: HTMLButtonElement, { id, lead = '', text = '', ...item }: RowListItem): void {
  const { disabled = false, active = false, current = false } = item;
  const classes = ['data-row-list-item', disabled && 'note', active && 'active', current && 'current'];
  assignChanged(button, {
    className: classes.filter(Boolean).join(' '),
    title: text,
    disabled,
    ariaPressed: String(active),
    ariaCurrent: current ? 'step' : 'false',
  });
  assignChanged(button.dataset, { listItemId: id });
  assignChanged(button.firstElementChild!, { textContent: lead });
  assignChanged(button.lastElementChild!, { textContent: text });
}
