import { element } from '../../lib/element.ts';
import { assignChanged, renderKeyed } from '../../lib/reconcile.ts';
import {
  createRailCardBlocks,
  type RailCardBlock,
  type RailCardBlocks,
  type RailCardBlocksOptions,
} from './railCardBlocks.ts';

/** A readout with a title, which opens and closes. */
export interface RailCard {
  readonly id: string;
  readonly title: string;
  readonly icon?: string;
  readonly badge?: string;
  /** Open unless this is false. */
  readonly open?: boolean;
  /** Stands for the content of a closed card. */
  readonly compact?: string;
  /** The compact line tells a state, not a reading. */
  readonly compactStatus?: boolean;
  readonly blocks?: readonly RailCardBlock[];
}

export interface RailCardOptions {
  container: HTMLElement | null | undefined;
  /** Further classes. */
  cardClassName?: string;
  badgeClassName?: string;
  onParams?: RailCardBlocksOptions['onParams'];
  /** The title was pressed. Whether the card opens is up to the next description. */
  onOpen?: (cardId: string) => void;
}

export interface RailCards {
  update(cards?: readonly RailCard[]): void;
  destroy(): void;
}

let bodies = 0;

/** Keeps a list of cards in line with their descriptions. */
export function createRailCard({
  container,
  cardClassName = '',
  badgeClassName = '',
  onParams,
  onOpen,
}: RailCardOptions): RailCards | null {
  if (!container) return null;
  const contents = new Map<string, RailCardBlocks>();
  let destroyed = false;

  function build({ id }: RailCard): HTMLElement {
    bodies += 1;
    const bodyId = `rail-card-body-${bodies}`;
    const body = element('div', { class: 'rail-card-body', id: bodyId });
    const header = element(
      'button',
      { class: 'rail-card-header', type: 'button', 'aria-controls': bodyId },
      element(
        'span',
        { class: 'rail-card-labels' },
        element(
          'span',
          { class: 'rail-card-heading' },
          element('span', { class: 'data-icon', 'aria-hidden': 'true' }),
          element('span', { class: 'rail-card-title rail-card-nowrap' }),
        ),
        element('span', { class: `rail-card-badge ${badgeClassName}`.trim() }),
      ),
      element('span', { class: 'rail-card-disclosure', 'aria-hidden': 'true' }),
      element('span', { class: 'rail-card-compact' }),
    );
    header.addEventListener('click', () => onOpen?.(id));
    contents.set(id, createRailCardBlocks({ container: body, cardId: id, onParams }));
    return element('article', { class: `rail-card ${cardClassName}`.trim() }, header, body);
  }

  function render(card: HTMLElement, { id, title, icon = '', badge = '', compact = '', ...rest }: RailCard): void {
    const { open = true, compactStatus = false, blocks } = rest;
    const part = (name: string) => card.querySelector<HTMLElement>(`:scope > .rail-card-header .${name}`)!;
    card.classList.toggle('is-open', open);
    assignChanged(card.dataset, { open: String(open) });
    assignChanged(card.firstElementChild!, { ariaExpanded: String(open) });
    assignChanged(part('rail-card-title'), { textContent: title, title });
    assignChanged(part('data-icon'), { textContent: icon, hidden: !icon });
    assignChanged(part('rail-card-badge'), { textContent: badge, hidden: !badge });
    assignChanged(part('rail-card-disclosure'), { textContent: open ? '▾' : '▸' });
    assignChanged(part('rail-card-compact'), {
      textContent: compact,
      hidden: open,
      className: compactStatus ? 'rail-card-compact status' : 'rail-card-compact',
    });
    assignChanged(card.lastElementChild as HTMLElement, { hidden: !open });
    contents.get(id)!.update(blocks);
  }

  function update(cards: readonly RailCard[] = []): void {
    if (destroyed) return;
    renderKeyed(container!, cards, { idAttribute: 'cardId', create: build, update: render });
    for (const id of contents.keys()) {
      if (cards.some((card) => card.id === id)) continue;
      contents.get(id)!.destroy();
      contents.delete(id);
    }
  }

  return {
    update,
    destroy() {
      update();
      destroyed = true;
    },
  };
}
