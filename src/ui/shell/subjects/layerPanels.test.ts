import { expect, test } from 'vitest';
import { DataManager } from '../../../data/manager/dataManager.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import type { ShellParts } from '../shellParts.ts';
import { layerPanels } from './layerPanels.ts';

test('a panel closes when its layer goes off, but not when a layer is told of that was off already', async () => {
  const manager = new DataManager({} as GlobeViewer);
  manager.register({ id: 'cctv' });
  const isOpen = { 'cctv-panel': true } as Record<string, boolean>;
  const panels = {
    offerPanel(id: string) {
      isOpen[id] = true;
    },
    withdrawPanel(id: string) {
      const wasOpen = isOpen[id];
      isOpen[id] = false;
      return wasOpen;
    },
  };
  layerPanels.connect!({ panels, lifetime: new Lifetime() } as unknown as ShellParts, manager);
  await manager.setEnabled('cctv', false, { origin: 'local-restore' });
  manager.adoptLayerVisibility('cctv', false, { origin: 'user' });
  expect(isOpen['cctv-panel']).toBe(true);
  await manager.setEnabled('cctv', true, { origin: 'user' });
  await manager.setEnabled('cctv', false);
  expect(isOpen['cctv-panel']).toBe(false);
  await manager.setEnabled('cctv', true, { origin: 'context-restore' });
  expect(isOpen['cctv-panel']).toBe(true);
  await manager.setEnabled('cctv', false, { origin: 'user' });
  await manager.setEnabled('cctv', true, { origin: 'scene' });
  expect(isOpen['cctv-panel']).toBe(false);
});
