import type { LayerParams } from '../../data/dataLayer.ts';
import type { OptionChip, RowList } from '../../data/rowControls.ts';
import { element } from '../../lib/element.ts';
import { assignChanged, renderKeyed } from '../../lib/reconcile.ts';
import { renderRowList } from '../dataPanel/rowList.ts';
import { renderToggleChips } from '../dataPanel/toggleChips.ts';
import { type RailLegend, renderLegend } from './railCardLegend.ts';
import './railCards.css';

/** Something that can be pressed: it sets parameters, or runs its own function. */
interface Pressable {
  readonly disabled?: boolean;
  readonly params?: LayerParams;
  readonly onClick?: () => void;
}

export interface RailLine {
  readonly id: string;
  readonly text: string;
  readonly muted?: boolean;
}

interface RailAction extends Pressable {
  readonly id: string;
  readonly label: string;
  readonly title?: string;
  readonly hint?: string;
  /** Makes the action a link. */
  readonly href?: string;
}

interface RailSetting {
  readonly id: string;
  readonly label: string;
  readonly chips: readonly OptionChip[];
}

/** One piece of a card's content. */
export type RailCardBlock = { readonly id: string } & (
  | { readonly type: 'lines'; readonly lines?: readonly RailLine[]; readonly text?: string }
  | { readonly type: 'legend'; readonly legend: RailLegend }
  | { readonly type: 'settings'; readonly settings: readonly RailSetting[] }
  | ({ readonly type: 'setting' } & RailSetting)
  | { readonly type: 'list'; readonly list: RowList }
  | {
      readonly type: 'result';
      readonly label: string;
      readonly lines: readonly RailLine[];
      readonly clear?: Pressable;
    }
  | { readonly type: 'actions'; readonly actions: readonly RailAction[] }
);

type BlockOf<Type extends RailCardBlock['type']> = Extract<RailCardBlock, { type: Type }>;

export interface RailCardBlocksOptions {
  container: HTMLElement;
  /** Handed back with whatever is pressed. */
  cardId: string;
  onParams?: (cardId: string, params: LayerParams) => void;
}

export interface RailCardBlocks {
  /** Shows these blocks, in this order, and keeps every element that can stay. */
  update(blocks?: readonly RailCardBlock[]): void;
  destroy(): void;
}

/** What each block element shows now. */
const shown = new WeakMap<Element, RailCardBlock>();

export function createRailCardBlocks({ container, cardId, onParams }: RailCardBlocksOptions): RailCardBlocks {
  const lifetime = new AbortController();

  function press({ target }: Event): void {
    const button = (target as Element).closest<HTMLElement>('button, a');
    const block = button?.closest('[data-block-id]');
    const item = block && pressedItem(shown.get(block), button!.dataset);
    if (!item || item.disabled) return;
    if (item.params) onParams?.(cardId, item.params);
    else item.onClick?.();
  }

  container.addEventListener('click', press, { signal: lifetime.signal });
  return {
    update: (blocks = []) => renderBlocks(container, blocks),
    destroy() {
      lifetime.abort();
      renderBlocks(container, []);
    },
  };
}

function pressedItem(
  block: RailCardBlock | undefined,
  { chipId, listItemId, actionId }: DOMStringMap,
): Pressable | undefined {
  switch (block?.type) {
    case 'setting':
      return block.chips.find(({ id }) => id === chipId);
    case 'list':
      return block.list.items.find(({ id }) => id === listItemId);
    case 'result':
      return actionId === 'clear' ? block.clear : undefined;
    case 'actions':
      return block.actions.find(({ id }) => id === actionId);
    default:
      return undefined;
  }
}

function renderBlocks(container: Element, blocks: readonly RailCardBlock[]): void {
  for (const child of container.querySelectorAll<HTMLElement>(':scope > [data-block-id]')) {
    const block = blocks.find(({ id }) => id === child.dataset.blockId);
    if (block && block.type !== shown.get(child)?.type) child.remove();
  }
  renderKeyed(container, blocks, {
    idAttribute: 'blockId',
    create: buildBlock,
    update(node, block) {
      shown.set(node, block);
      renderBlock(node, block);
    },
  });
}

function buildBlock({ type }: RailCardBlock): HTMLElement {
  switch (type) {
    case 'list':
      return element('ol', { class: 'data-row-list' });
    case 'actions':
      return element('footer', { class: 'rail-card-actions' });
    case 'setting':
      return element(
        'div',
        { class: 'rail-card-setting' },
        element('span', { class: 'rail-card-setting-label panel-title' }),
        element('div', { class: 'rail-card-chips', role: 'group' }),
      );
    case 'result':
      return element(
        'div',
        { class: 'rail-card-result' },
        element(
          'header',
          { class: 'rail-card-result-header' },
          element('span', { class: 'panel-title' }),
          element(
            'button',
            {
              class: 'data-toggle-chip',
              type: 'button',
              'data-action-id': 'clear',
              title: 'Clear reading',
              'aria-label': 'Clear reading',
            },
            '×',
          ),
        ),
        element('div', { class: 'rail-card-result-lines' }),
      );
    default:
      return element('div', { class: `rail-card-${type}` });
  }
}

function renderBlock(node: HTMLElement, block: RailCardBlock): void {
  switch (block.type) {
    case 'lines':
      renderLines(node, block.lines ?? [{ id: block.id, text: block.text ?? '' }]);
      break;
    case 'legend':
      renderLegend(node, block.legend);
      break;
    case 'settings':
      renderBlocks(
        node,
        block.settings.map((setting) => ({ ...setting, type: 'setting' })),
      );
      break;
    case 'setting':
      renderSetting(node, block);
      break;
    case 'list':
      renderRowList(node, block.list);
      break;
    case 'result':
      renderResult(node, block);
      break;
    case 'actions':
      renderActions(node, block.actions);
      break;
  }
}

function renderLines(node: HTMLElement, lines: readonly RailLine[]): void {
  renderKeyed(node, lines, {
    idAttribute: 'lineId',
    create: () => element('div'),
    update: (line, { text, muted }) =>
      assignChanged(line, { className: muted ? 'rail-card-line muted' : 'rail-card-line', textContent: text }),
  });
}

function renderSetting(node: HTMLElement, { label, chips }: RailSetting): void {
  const [name, group] = node.children as unknown as [HTMLElement, HTMLElement];
  assignChanged(name, { textContent: label });
  assignChanged(group, { ariaLabel: label });
  renderToggleChips(group, chips);
}

function renderResult(node: HTMLElement, { label, lines, clear }: BlockOf<'result'>): void {
  assignChanged(node.querySelector('.panel-title')!, { textContent: label });
  assignChanged(node.querySelector<HTMLElement>('[data-action-id="clear"]')!, { hidden: !clear });
  renderLines(node.querySelector('.rail-card-result-lines')!, lines);
}

function renderActions(node: HTMLElement, actions: readonly RailAction[]): void {
  const links = new Map(actions.map(({ id, href }) => [id, href ? safeLink(href) : null]));
  for (const child of node.querySelectorAll<HTMLElement>(':scope > [data-item-id]')) {
    const isLink = child.firstElementChild instanceof HTMLAnchorElement;
    if (isLink !== Boolean(links.get(child.dataset.itemId!))) child.remove();
  }
  renderKeyed(node, actions, {
    idAttribute: 'itemId',
    create({ id }) {
      const attributes = { class: 'data-toggle-chip', 'data-action-id': id };
      const control = links.get(id)
        ? element('a', { ...attributes, target: '_blank', rel: 'noopener' })
        : element('button', { ...attributes, type: 'button' });
      return element('span', {}, control, element('span', { class: 'rail-card-action-hint' }));
    },
    update(item, { id, label, title = '', hint = '', href, disabled = false }) {
      const [control, note] = item.children as unknown as [HTMLAnchorElement | HTMLButtonElement, HTMLElement];
      assignChanged(control, { textContent: label, title });
      if (control instanceof HTMLAnchorElement) assignChanged(control, { href: links.get(id)! });
      else assignChanged(control, { disabled: disabled || href !== undefined });
      assignChanged(note, { textContent: hint, hidden: !hint });
    },
  });
}

/** The whole address of a link, which may come from a feed; null when it could run something in this page. */
function safeLink(href: string): string | null {
  const url = URL.canParse(href, location.href) ? new URL(href, location.href) : null;
  const isWeb = url?.protocol === 'https:' || url?.protocol === 'http:';
  return url && (isWeb || (url.protocol === 'blob:' && url.origin === location.origin)) ? url.href : null;
}
