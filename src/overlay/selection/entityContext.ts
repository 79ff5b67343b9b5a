/**
 * What each selectable thing on the globe is, and which one the user selected. Layers keep their records here; panels
 * and the agent read them.
 */

/** What a layer says about one of its things. */
export interface EntityContextRecord {
  /** One key space for all layers. */
  readonly id: string;
  readonly layerId: string;
  readonly layerName?: string;
  readonly source?: string;
  readonly label?: string;
  /** Degrees. */
  readonly latitude?: number;
  readonly longitude?: number;
  /** Values to show. */
  readonly properties?: Readonly<Record<string, unknown>>;
  /** Holds the entity; hidden, it takes the entity with it. */
  readonly dataSource?: { readonly show?: boolean };
}

/** The globe's own entity, or what stands for a tracked thing that has none. */
export interface ContextEntity {
  readonly show?: boolean;
  /** Leads from what was picked to its record. */
  __zlmContextId?: string;
}

export interface StoredContextRecord extends EntityContextRecord {
  readonly entity: ContextEntity;
  /** Milliseconds since 1970. */
  readonly updatedAt: number;
}

export interface ContextStore {
  readonly entities: Map<string, StoredContextRecord>;
  selectedEntityId: string | null;
  /** Milliseconds since 1970. */
  selectedAt: number | null;
}

interface SelectionCleared {
  readonly layerId: string;
  /** "evicted" when the thing left the layer's data. */
  readonly reason: 'deliberate' | 'evicted';
}

/** Tells which layers are on. */
interface LayerSwitches {
  isEnabled(layerId: string): boolean;
}

declare global {
  interface WindowEventMap {
    'zlm:entity-selected': CustomEvent<StoredContextRecord>;
    'zlm:entity-selection-cleared': CustomEvent<SelectionCleared>;
  }
  /** For whoever reaches into the page from outside. */
  var __zlmContextStore: ContextStore | undefined;
}

export function getContextStore(): ContextStore {
  globalThis.__zlmContextStore ??= { entities: new Map(), selectedEntityId: null, selectedAt: null };
  return globalThis.__zlmContextStore;
}

/** Replaces whatever stood under the id, also another layer's record. */
export function registerEntityContext(
  entity: ContextEntity | null | undefined,
  record: EntityContextRecord,
): StoredContextRecord | null {
  if (!entity || !record?.id) return null;
  const stored: StoredContextRecord = { ...record, entity, updatedAt: Date.now() };
  entity.__zlmContextId = record.id;
  getContextStore().entities.set(record.id, stored);
  return stored;
}

/** The user picked it. Null, and nothing is announced, when no layer registered it. */
export function selectEntityContext(entity: ContextEntity | null | undefined): StoredContextRecord | null {
  const record = getContextStore().entities.get(entity?.__zlmContextId ?? '');
  if (!record) return null;
  select(record.id);
  announce('zlm:entity-selected', record);
  return record;
}

/** A selection whose thing has gone or was hidden ends here, silently. */
export function getSelectedEntityContext({
  dataManager = null,
}: {
  dataManager?: LayerSwitches | null;
} = {}): StoredContextRecord | null {
  const { selectedEntityId, entities } = getContextStore();
  if (selectedEntityId === null) return null;
  const record = entities.get(selectedEntityId);
  if (record && isContextRecordActive(record, dataManager)) return record;
  select(null);
  return null;
}

export function clearSelectedEntityContextForLayer(
  layerId: string,
  { evicted = false }: { evicted?: boolean } = {},
): void {
  const { selectedEntityId, entities } = getContextStore();
  if (selectedEntityId === null || entities.get(selectedEntityId)?.layerId !== layerId) return;
  select(null);
  announce('zlm:entity-selection-cleared', { layerId, reason: evicted ? 'evicted' : 'deliberate' });
}

/** After a refresh, with the ids still there; without them when the layer is switched off. */
export function removeEntityContextsForLayer(
  layerId: string,
  { retainIds }: { retainIds?: ReadonlySet<string> | null } = {},
): void {
  if (dropRecords(layerId, retainIds)) {
    announce('zlm:entity-selection-cleared', { layerId, reason: 'evicted' });
  }
}

/** Whether the thing can be seen and its layer is on. */
export function isContextRecordActive(
  record: StoredContextRecord | null | undefined,
  dataManager: LayerSwitches | null = null,
): boolean {
  if (!record || record.entity.show === false || record.dataSource?.show === false) return false;
  return !dataManager || !record.layerId || dataManager.isEnabled(record.layerId);
}

/**
 * Selects the one contact that a layer tracks, which may have no entity. Silently: tracking is announced by the layer.
 */
export function selectTrackedSubjectContext(record: EntityContextRecord): StoredContextRecord | null {
  if (!record?.id || !record.layerId) return null;
  const id = String(record.id);
  const { entities } = getContextStore();
  for (const other of entities.values()) {
    if (other.layerId === record.layerId && other.id !== id) entities.delete(other.id);
  }
  const stored = registerEntityContext(entities.get(id)?.entity ?? {}, { ...record, id });
  select(id);
  return stored;
}

export function refreshTrackedSubjectContext(record: EntityContextRecord): StoredContextRecord | null {
  if (!record?.id || !record.layerId) return null;
  const id = String(record.id);
  const before = getContextStore().entities.get(id);
  return before?.layerId === record.layerId ? registerEntityContext(before.entity, { ...record, id }) : null;
}

function clearTrackedSubjectContext(layerId: string): void {
  if (layerId) dropRecords(layerId);
}

function select(id: string | null): void {
  const store = getContextStore();
  store.selectedEntityId = id;
  store.selectedAt = id === null ? null : Date.now();
}

/** Answers whether the selection went with them. */
function dropRecords(layerId: string, retainIds?: ReadonlySet<string> | null): boolean {
  const { entities, selectedEntityId } = getContextStore();
  for (const { id, layerId: owner } of entities.values()) {
    if (owner === layerId && !retainIds?.has(id)) entities.delete(id);
  }
  if (selectedEntityId === null || entities.has(selectedEntityId)) return false;
  select(null);
  return true;
}

function announce<Type extends 'zlm:entity-selected' | 'zlm:entity-selection-cleared'>(
  type: Type,
  detail: WindowEventMap[Type]['detail'],
): void {
  // Outside a page there is nobody to tell.
  globalThis.window?.dispatchEvent(new CustomEvent(type, { detail }));
}

/** What layers are handed. */
export const entityContext = Object.freeze({
  getContextStore,
  registerEntityContext,
  selectEntityContext,
  getSelectedEntityContext,
  clearSelectedEntityContextForLayer,
  removeEntityContextsForLayer,
  selectTrackedSubjectContext,
  refreshTrackedSubjectContext,
  clearTrackedSubjectContext,
});

export type EntityContext = typeof entityContext;
