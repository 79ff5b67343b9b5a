import { afterEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import type { DataLayer } from '../../data/dataLayer.ts';
import { DataManager } from '../../data/manager/dataManager.ts';
import type { RowControls } from '../../data/rowControls.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import '../page/page.css';
import { createDataPanelPresentation } from './dataPanelPresentation.ts';

let close = () => {};
afterEach(() => {
  close();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

function openPanel(...layers: DataLayer[]) {
  document.body.innerHTML = '<div id="data-toggles"></div><div id="recent-imagery-panel-body"></div>';
  const manager = new DataManager({} as GlobeViewer);
  for (const layer of layers) manager.register(layer);
  const requestRender = vi.fn();
  const presentation = createDataPanelPresentation(manager, { requestRender });
  presentation.mount(document.getElementById('data-toggles'));
  close = presentation.destroy;
  const find = (selector: string) => document.querySelector<HTMLElement>(selector)!;
  return { manager, presentation, requestRender, find, button: find('.data-toggle-btn') };
}

test('a switch takes one press at a time and keeps the focus', async () => {
  let arrive = () => {};
  const enable = vi.fn(() => new Promise<void>((resolve) => (arrive = resolve)));
  const { manager, button, requestRender } = openPanel({ id: 'flights', name: 'Live Flights', enable });

  button.focus();
  await userEvent.keyboard('{Enter}');
  await vi.waitFor(() => expect(enable).toHaveBeenCalled());
  expect([button.textContent, button.ariaBusy, button.ariaLabel]).toEqual([
    'ENABLING',
    'true',
    'Live Flights: ENABLING',
  ]);
  await userEvent.keyboard('{Enter}');
  arrive();
  await vi.waitFor(() => expect(button.ariaBusy).toBe('false'));

  expect([button.textContent, manager.isEnabled('flights'), enable.mock.calls.length]).toEqual(['ON', true, 1]);
  expect(document.activeElement).toBe(button);
  expect(requestRender).toHaveBeenCalledWith('layer-visibility');
});

test('options follow the layer, and only while it is on', async () => {
  let controls: RowControls = {
    chips: [
      { id: 'all', label: 'All', params: { mode: 'all' } },
      { id: 'near', label: 'Near', active: true, params: { mode: 'near' } },
    ],
    legend: [{ label: 'Fast', color: 'red', count: 1500 }],
    list: { items: [{ id: '1', lead: '200 m', text: 'Turn left', params: { step: 1 } }] },
  };
  let tell = () => {};
  const setParams = vi.fn();
  const layer: DataLayer = {
    id: 'directions',
    setParams,
    getRowControls: () => controls,
    setRowControlsListener: (listener) => (tell = listener ?? (() => {})),
  };
  const { manager, find } = openPanel(layer);
  const options = find('.data-toggle-controls');
  const words = () => [...options.children].map(({ textContent }) => textContent);
  expect(options.hidden).toBe(true);

  await manager.setEnabled('directions', true);
  expect(words()).toEqual(['All', 'Near', 'Fast 1.5K', '']);
  const near = find('[data-chip-id="near"]');
  find('[data-chip-id="all"]').click();
  find('.data-row-list-text').click();
  expect(setParams.mock.calls.map(([params]) => params)).toEqual([{ mode: 'all' }, { step: 1 }]);

  const reread = vi.spyOn(manager, 'getAll');
  controls = { chips: [controls.chips![1]!, { id: 'none', label: 'None' }], info: 'Nothing near' };
  tell();
  tell();
  await vi.waitFor(() => expect(words()).toEqual(['Near', 'None', 'Nothing near']));
  expect(reread).toHaveBeenCalledTimes(1);
  expect(find('[data-chip-id="near"]')).toBe(near);
  expect(find('.data-row-list').hidden).toBe(true);

  await manager.setEnabled('directions', false);
  expect(options.hidden).toBe(true);
});

test('a hidden page catches up once, and a closed panel no more', async () => {
  const { manager, presentation, button } = openPanel({ id: 'flights' });
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  await manager.setEnabled('flights', true);
  expect(button.textContent).toBe('OFF');
  hidden.mockReturnValue(false);
  presentation.flushVisible();
  expect(button.textContent).toBe('ON');

  const imagery = { destroy: vi.fn() };
  presentation.attachRecentImagery(() => imagery);
  await manager.destroyAll();
  expect(imagery.destroy).toHaveBeenCalledTimes(1);
  button.click();
  expect(button.ariaBusy).toBe('false');
});

test('data grows old while nothing happens', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  const lastUpdate = Date.now();
  const { manager, find } = openPanel({ id: 'flights', source: 'OpenSky', getStats: () => ({ lastUpdate }) });
  await manager.setEnabled('flights', true);
  expect(find('.data-toggle-meta').textContent).toBe('OpenSky · just now');
  vi.advanceTimersByTime(30_000);
  expect(find('.data-toggle-meta').textContent).toBe('OpenSky · 30s ago');
});
