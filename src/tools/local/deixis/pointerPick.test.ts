import { expect, test, vi } from 'vitest';
import type { DataLayer } from '../../../data/dataLayer.ts';
import { DataManager } from '../../../data/manager/dataManager.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { registerPickOwner } from '../../../overlay/picking/pickOwners.ts';
import { createPointerPick } from './pointerPick.ts';

vi.mock('../../../overlay/styleLens.ts');
vi.mock('../../../places/view/screenPicks.ts');
vi.mock('./cameraKey.ts');

test('the satellite that the camera follows is recognised', async () => {
  const id = 'satellites:25544';
  const scene = { canvas: { clientWidth: 100, clientHeight: 100 }, pick: () => ({ id: { id } }) };
  const viewer = { scene, camera: { positionCartographic: { height: 1000 } } } as unknown as GlobeViewer;
  const dataManager = new DataManager(viewer);
  const iss = { name: 'ISS', kind: 'satellite', latitude: 1, longitude: 2, facts: {} };
  const describeThing = (asked: string) => (asked === '25544' ? iss : null);
  dataManager.register({ id: 'satellites', name: 'Satellites', describeThing } as DataLayer);
  await dataManager.setEnabled('satellites', true);
  registerPickOwner('satellites', (pickedId) => pickedId === id);
  expect(createPointerPick({ viewer, dataManager })(50, 50)?.entity).toMatchObject({ id: '25544', label: 'ISS' });
});
