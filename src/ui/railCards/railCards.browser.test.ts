import { beforeEach, describe, expect, test, vi } from 'vitest';
import { createRailCard } from './railCard.ts';
import { createRailCardBlocks, type RailCardBlock } from './railCardBlocks.ts';
import '../page/page.css';

const container = document.createElement('div');
const find = (selector: string) => container.querySelector<HTMLElement>(selector)!;

beforeEach(() => {
  container.replaceChildren();
  document.body.replaceChildren(container);
});

test('cards keep their elements when they change places, and tell when their title is pressed', () => {
  const onOpen = vi.fn();
  const cards = createRailCard({ container, onOpen })!;
  const wind = { id: 'wind', title: 'Wind', blocks: [{ id: 'a', type: 'lines', text: 'Forecast' }] } as const;
  const radar = { id: 'radar', title: 'Rain radar', open: false, compact: '6m ago' };
  cards.update([wind, radar]);
  const [first, second] = container.children;
  find('[data-card-id="radar"] button').click();
  expect(onOpen).toHaveBeenCalledWith('radar');
  expect(second!.querySelector('.rail-card-body')!.checkVisibility()).toBe(false);
  expect(second!.querySelector('.rail-card-compact')!.checkVisibility()).toBe(true);

  cards.update([{ ...radar, open: true }, wind]);
  expect([...container.children]).toEqual([second, first]);
  expect(second!.querySelector('button')!.ariaExpanded).toBe('true');
  cards.destroy();
  cards.update([wind]);
  expect(container.children).toHaveLength(0);
});

describe('blocks', () => {
  const onParams = vi.fn();
  const show = (...content: RailCardBlock[]) => blocks.update(content);
  let blocks: ReturnType<typeof createRailCardBlocks>;

  beforeEach(() => {
    onParams.mockClear();
    blocks = createRailCardBlocks({ container, cardId: 'wind', onParams });
  });

  test('hand back what is pressed, however deep it stands, unless it is disabled', () => {
    const chip = { id: 'fast', label: 'Fast', params: { speed: 2 } };
    const clear = vi.fn();
    show(
      { id: 's', type: 'settings', settings: [{ id: 'speed', label: 'Speed', chips: [chip] }] },
      { id: 'l', type: 'list', list: { items: [{ id: 'storm', text: 'Storm', params: { storm: 1 } }] } },
      { id: 'r', type: 'result', label: 'Reading', lines: [{ id: '1', text: '12 m/s' }], clear: { onClick: clear } },
      { id: 'a', type: 'actions', actions: [{ id: 'go', label: 'Go', disabled: true, params: { go: true } }] },
    );
    for (const button of container.querySelectorAll('button')) button.click();
    expect(onParams.mock.calls).toEqual([
      ['wind', { speed: 2 }],
      ['wind', { storm: 1 }],
    ]);
    expect(clear).toHaveBeenCalledOnce();
  });

  test('let links lead to the web and to this page, and run nothing', () => {
    const links = ['https://example.org/a', '/api/export', 'javascript:alert(1)', 'data:text/html,x', 'http://['];
    const actions = (hrefs: (string | undefined)[]) =>
      hrefs.map((href, index) => ({ id: String(index), label: 'Open', href }));
    show({ id: 'a', type: 'actions', actions: actions(links) });
    expect([...container.querySelectorAll('a')].map(({ href }) => href)).toEqual([
      'https://example.org/a',
      `${location.origin}/api/export`,
    ]);
    expect(container.querySelectorAll('button:disabled')).toHaveLength(3);
    show({ id: 'a', type: 'actions', actions: actions([undefined, '/api/export', 'https://example.org/a']) });
    expect([...container.querySelectorAll('[data-action-id]')].map(({ tagName }) => tagName)).toEqual([
      'BUTTON',
      'A',
      'A',
    ]);
  });

  test('draw a legend only from colours that are colours', () => {
    const colors = ['#000000', '#111111', '#222222', '#333333', '#444444'];
    const legend = { colors, labels: ['-20', '20'], units: '°C', zeroIndex: 2 };
    show({ id: 'l', type: 'legend', legend });
    expect(find('.rail-card-scale').textContent).toBe('-20 — 20 °C');
    expect(find('.rail-card-zero').style.left).toBe('50%');
    show({ id: 'l', type: 'legend', legend: { ...legend, categorical: true, labels: ['Calm', 'Gale'] } });
    expect(find('.rail-card-ramp').hidden).toBe(true);
    expect(container.querySelectorAll('.rail-card-legend-entry')).toHaveLength(5);
    show({ id: 'l', type: 'legend', legend: { ...legend, colors: ['#000000', '#111111', 'red;}'] } });
    expect(find('.rail-card-legend').checkVisibility()).toBe(false);
    show({ id: 'l', type: 'lines', text: 'No scale' });
    expect(container.textContent).toBe('No scale');
  });
});
