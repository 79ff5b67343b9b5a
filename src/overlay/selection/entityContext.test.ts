import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  clearSelectedEntityContextForLayer,
  getContextStore,
  getSelectedEntityContext,
  refreshTrackedSubjectContext,
  registerEntityContext,
  removeEntityContextsForLayer,
  selectEntityContext,
  selectTrackedSubjectContext,
} from './entityContext.ts';

let events: unknown[];

beforeEach(() => {
  const page = new EventTarget();
  vi.stubGlobal('window', page);
  events = [];
  for (const type of ['zlm:entity-selected', 'zlm:entity-selection-cleared']) {
    page.addEventListener(type, (event) => events.push((event as CustomEvent).detail));
  }
});

afterEach(() => {
  getContextStore().entities.clear();
  getContextStore().selectedEntityId = null;
  vi.unstubAllGlobals();
});

const dam = { id: 'dam-1', layerId: 'dams', label: 'Hoover Dam' };

test('announces what the user selects, and when its layer lets go of it', () => {
  const entity = { show: true };
  expect(selectEntityContext(entity)).toBeNull();
  registerEntityContext(entity, dam);
  expect(selectEntityContext(entity)).toMatchObject(dam);

  removeEntityContextsForLayer('dams', { retainIds: new Set(['dam-1']) });
  clearSelectedEntityContextForLayer('cables');
  expect(getSelectedEntityContext()).toMatchObject(dam);

  removeEntityContextsForLayer('dams');
  expect(getSelectedEntityContext()).toBeNull();
  expect(events).toEqual([expect.objectContaining(dam), { layerId: 'dams', reason: 'evicted' }]);
});

test('drops a selection silently when its thing was hidden or its layer switched off', () => {
  const entity = { show: true };
  registerEntityContext(entity, dam);
  selectEntityContext(entity);
  expect(getSelectedEntityContext({ dataManager: { isEnabled: () => false } })).toBeNull();
  selectEntityContext(entity);
  entity.show = false;
  expect(getSelectedEntityContext()).toBeNull();
  expect(getContextStore().selectedEntityId).toBeNull();
  expect(events).toHaveLength(2);
});

test('keeps one silent record of the contact that a layer tracks, until the real entity takes its place', () => {
  selectTrackedSubjectContext({ id: 'abc123', layerId: 'flights' });
  selectTrackedSubjectContext({ id: 'def456', layerId: 'flights' });
  expect([...getContextStore().entities.keys()]).toEqual(['def456']);
  expect(refreshTrackedSubjectContext({ id: 'abc123', layerId: 'flights' })).toBeNull();
  expect(refreshTrackedSubjectContext({ id: 'def456', layerId: 'flights', label: 'OS 87' })).not.toBeNull();
  expect(getSelectedEntityContext()?.label).toBe('OS 87');
  expect(events).toEqual([]);

  const entity = {};
  registerEntityContext(entity, { id: 'def456', layerId: 'flights' });
  expect(selectEntityContext(entity)?.entity).toBe(entity);
});
