import {
  Cartesian3,
  type Entity,
  type EntityCollection,
  type Event,
  type JulianDate,
  PrimitiveCollection,
} from '@cesium/engine';
import { isObject } from '../../contract/values.ts';
import type { GlobeViewer } from './globeViewer.ts';

/** Something that a frame draws or calls, and that it can go without. */
export interface ScenePart {
  readonly name: string;
  /** Leaves it out of every frame until the returned function is called. Its owner notices nothing. */
  silence(): () => void;
}

/** Everything that a frame can go without; what was added last stands last. */
export function listSceneParts({ scene, clock }: GlobeViewer): ScenePart[] {
  const listeners = [scene.preUpdate, scene.postUpdate, scene.preRender, scene.postRender, clock.onTick];
  const stages = scene.postProcessStages;
  return [
    ...listeners.flatMap(partsOfEvent),
    ...[scene.skyBox, scene.skyAtmosphere, scene.sun, scene.moon].flatMap((part) =>
      part ? [switchedPart('the sky', part, 'show')] : [],
    ),
    ...Array.from({ length: stages.length }, (_, i) => stages.get(i)).map((stage) =>
      switchedPart(`post-process stage ${stage.name}`, stage as { enabled: boolean }, 'enabled'),
    ),
    ...Array.from({ length: scene.imageryLayers.length }, (_, i) =>
      switchedPart(`imagery layer ${i}`, scene.imageryLayers.get(i), 'show'),
    ),
    ...[...leaves(scene.groundPrimitives), ...leaves(scene.primitives)].map(partOfPrimitive),
  ];
}

/**
 * Takes away every entity, billboard, point and label that stands at no real place, or whose properties throw: one of
 * them is enough to stop a frame. Returns what they were.
 */
export function removeUnplaceable({ scene, clock, entities, dataSources }: GlobeViewer): string[] {
  const collections = [entities, ...Array.from({ length: dataSources.length }, (_, i) => dataSources.get(i).entities)];
  return [
    ...collections.flatMap((collection) => removeEntities(collection, clock.currentTime)),
    ...leaves(scene.primitives).flatMap(itemCollections).flatMap(hideItems),
  ];
}

type Updates = 'update' | 'prePassesUpdate' | 'updateForPass' | 'postPassesUpdate';
type Primitive = Partial<Record<Updates, () => void>>;

const UPDATES: readonly Updates[] = ['update', 'prePassesUpdate', 'updateForPass', 'postPassesUpdate'];

function leaves(collection: PrimitiveCollection): Primitive[] {
  // Shapes on the ground stand in one collection for each height in their stack.
  const { _collectionsArray } = collection as unknown as { _collectionsArray?: PrimitiveCollection[] };
  const members = _collectionsArray ?? Array.from({ length: collection.length }, (_, i) => collection.get(i));
  return members.flatMap((member) =>
    member instanceof PrimitiveCollection || '_collectionsArray' in member
      ? leaves(member as PrimitiveCollection)
      : [member as Primitive],
  );
}

function partOfPrimitive(primitive: Primitive, index: number): ScenePart {
  return {
    name: `primitive ${index} (${primitive.constructor.name})`,
    silence() {
      const own = UPDATES.filter((name) => typeof primitive[name] === 'function').map((name) => ({
        name,
        before: Object.getOwnPropertyDescriptor(primitive, name),
      }));
      for (const { name } of own) primitive[name] = () => {};
      return () => {
        for (const { name, before } of own) {
          delete primitive[name];
          if (before) Object.defineProperty(primitive, name, before);
        }
      };
    },
  };
}

function switchedPart<Key extends string>(name: string, part: Record<Key, boolean>, key: Key): ScenePart {
  return {
    name,
    silence() {
      const before = part[key];
      part[key] = false as Record<Key, boolean>[Key];
      return () => {
        part[key] = before;
      };
    },
  };
}

/** Our own listeners are guarded, see `listenToScene`; this finds one that went past it. The engine's own stay. */
function partsOfEvent(event: Event): ScenePart[] {
  const { _listeners } = event as unknown as { _listeners: Map<() => void, Set<unknown>> };
  return [..._listeners]
    .filter(([, scopes]) => scopes.has(undefined))
    .map(([listener, scopes]) => ({
      name: `scene listener ${listener.name || listener.toString().slice(0, 80)}`,
      silence() {
        _listeners.delete(listener);
        return () => _listeners.set(listener, scopes);
      },
    }));
}

function removeEntities(entities: EntityCollection, time: JulianDate): string[] {
  const broken = entities.values.filter((entity) => isUnplaceable(entity, time));
  for (const entity of broken) entities.remove(entity);
  return broken.map((entity) => `entity ${entity.id}`);
}

function isUnplaceable(entity: Entity, time: JulianDate): boolean {
  const drawn = entity.propertyNames.filter((name) => name !== 'properties' && name !== 'description');
  try {
    return drawn.some((name) => {
      const part = (entity as unknown as Record<string, unknown>)[name];
      // Either a property itself, or graphics that hold properties.
      return isObject(part) && [part, ...Object.values(part)].some((property) => isBrokenProperty(property, time));
    });
  } catch {
    return true;
  }
}

function isBrokenProperty(property: unknown, time: JulianDate): boolean {
  return isObject(property) && typeof property.getValue === 'function' && holdsNoNumber(property.getValue(time));
}

function holdsNoNumber(value: unknown, depth = 0): boolean {
  if (typeof value === 'number') return Number.isNaN(value);
  if (!isObject(value) || depth > 3) return false;
  if (isPosition(value)) return !isReal(value);
  return Object.values(value).some((member) => holdsNoNumber(member, depth + 1));
}

interface Items {
  readonly length: number;
  get(index: number): { id?: unknown; show: boolean; position?: Cartesian3 };
  /** Has the collection measured anew. One that held a place that is no number never recovers by itself. */
  _createVertexArray?: boolean;
}

const INNER_COLLECTIONS = [
  '_pointCollection',
  '_billboardCollection',
  '_labelCollection',
  '_glyphBillboardCollection',
  '_backgroundBillboardCollection',
];

function itemCollections(primitive: unknown): Items[] {
  if (!isObject(primitive)) return [];
  const own = typeof primitive.get === 'function' && typeof primitive.length === 'number';
  return [
    ...INNER_COLLECTIONS.flatMap((name) => itemCollections(primitive[name])),
    ...(own ? [primitive as unknown as Items] : []),
  ];
}

/** Items are hidden, not removed: their owners go on using them, and show them again with a real place. */
function hideItems(items: Items): string[] {
  items._createVertexArray = true;
  const hidden: string[] = [];
  for (let i = 0; i < items.length; i++) {
    const item = items.get(i);
    if (!item?.position || isReal(item.position)) continue;
    if (item.show) hidden.push(`${items.constructor.name} item ${JSON.stringify(item.id) ?? i}`);
    item.show = false;
    item.position = Cartesian3.ZERO;
  }
  return hidden;
}

function isPosition(value: Record<string, unknown>): value is { x: number; y: number; z: number } {
  return 'x' in value && 'y' in value && 'z' in value;
}

export function isReal({ x, y, z }: { x: number; y: number; z: number }): boolean {
  return Number.isFinite(x + y + z);
}
