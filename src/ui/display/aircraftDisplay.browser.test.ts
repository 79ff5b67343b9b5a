import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { createAircraftDisplay } from './aircraftDisplay.ts';
import markup from './displayPanel.html?raw';

test('tells both aircraft layers, and follows what was restored without telling them again', async () => {
  document.body.innerHTML = markup;
  const find = (id: string) => document.getElementById(id)!;
  const setLayerParams = vi.fn(() => true);
  let dataManager: { setLayerParams: typeof setLayerParams } | null = null;
  const display = createAircraftDisplay({ readDataManager: () => dataManager });

  find('models3d-toggle').click();
  expect(find('models3d-mode-row').hidden).toBe(true);
  dataManager = { setLayerParams };
  display.setMode('all');
  expect(find('models3d-mode-row').hidden).toBe(true);
  expect(setLayerParams.mock.calls).toEqual([
    ['flights', { models3dMode: 'all' }, { origin: 'user' }],
    ['military', { models3dMode: 'all' }, { origin: 'user' }],
  ]);

  const layerState = (flights?: Record<string, string | boolean>) =>
    ({ version: 1, enabledLayerIds: [], options: flights ? { flights } : {} }) as never;
  display.syncFromLayerState(layerState({ models3d: true, models3dMode: 'some' }));
  display.syncFromLayerState(layerState());
  expect(display.state).toEqual({ enabled: true, mode: 'proximity' });
  expect(find('models3d-toggle').ariaPressed).toBe('true');
  expect(find('models3d-mode-proximity').ariaChecked).toBe('true');
  expect(setLayerParams).toHaveBeenCalledTimes(2);

  find('models3d-mode-proximity').focus();
  await userEvent.keyboard('{ArrowRight}');
  expect(document.activeElement).toBe(find('models3d-mode-all'));
  expect(display.state.mode).toBe('all');
});
