import { element } from '../../lib/element.ts';
import { assignChanged, renderKeyed } from '../../lib/reconcile.ts';

export interface RailLegend {
  /** As "#rrggbb" or "#rrggbbaa", from the lowest value to the highest. */
  readonly colors: readonly string[];
  readonly labels: readonly string[];
  readonly units?: string;
  /** The colours are kinds, not steps of a scale. */
  readonly categorical?: boolean;
  /** The colour that stands for 0 °C. */
  readonly zeroIndex?: number;
}

const COLOR = /^#([\da-f]{6}|[\da-f]{8})$/i;

/** A ramp of colours with its ends named, or a colour and a name for each kind. */
export function renderLegend(node: HTMLElement, legend: RailLegend): void {
  const { colors, labels, units = '', categorical = false } = legend;
  const isValid = colors.length >= 2 && colors.every((color) => COLOR.test(color));
  if (!node.firstChild) {
    node.append(
      element('div', { class: 'rail-card-ramp' }, element('i', { class: 'rail-card-zero', 'aria-hidden': 'true' })),
      element('div', { class: 'rail-card-scale' }),
      element('div', { class: 'rail-card-legend-entries legend' }),
    );
  }
  const [ramp, scale, entries] = node.children as unknown as [HTMLElement, HTMLElement, HTMLElement];
  assignChanged(node, { hidden: !isValid });
  if (!isValid) return;

  assignChanged(ramp, { hidden: categorical });
  assignChanged(scale, {
    hidden: categorical,
    textContent: `${labels[0] ?? ''} — ${labels.at(-1) ?? ''} ${units}`.trim(),
  });
  assignChanged(entries, { hidden: !categorical });
  setStyle(ramp, 'background', `linear-gradient(to right, ${colors.join(', ')})`);
  renderZero(ramp.firstElementChild as HTMLElement, legend);
  const kinds = categorical ? colors.map((color, index) => ({ id: String(index), color, label: labels[index] })) : [];
  renderKeyed(entries, kinds, {
    idAttribute: 'entryId',
    create: () =>
      element(
        'span',
        { class: 'rail-card-legend-entry' },
        element('i', { class: 'rail-card-legend-swatch' }),
        element('span'),
      ),
    update(entry, { color, label = '' }) {
      setStyle(entry.firstElementChild as HTMLElement, 'background', color);
      assignChanged(entry.lastElementChild!, { textContent: label });
    },
  });
}

/** Where a scale of temperatures passes from frost to thaw. */
function renderZero(mark: HTMLElement, { colors, units, zeroIndex = -1 }: RailLegend): void {
  const isShown = units === '°C' && Number.isInteger(zeroIndex) && zeroIndex >= 0 && zeroIndex < colors.length;
  assignChanged(mark, { hidden: !isShown });
  if (isShown) setStyle(mark, 'left', `${(zeroIndex / (colors.length - 1)) * 100}%`);
}

/** A browser writes colours its own way, so what was set is remembered beside it. */
function setStyle(node: HTMLElement, property: 'background' | 'left', value: string): void {
  if (node.dataset.styled === value) return;
  node.dataset.styled = value;
  node.style.setProperty(property, value);
}
