import { isObject } from '../../../contract/values.ts';
import { attempt } from '../../lib/attempt.ts';

/**
 * Which layer a thing on the globe belongs to. Each layer recognises the ids of its own things, so that a click on one
 * layer's thing is no click on empty ground for all others.
 */

export type PickPredicate = (pickedId: string) => unknown;

const owners = new Map<string, PickPredicate>();

/** Registering again replaces the predicate and keeps the layer's place in the order. */
export function registerPickOwner(layerId: string, owns: PickPredicate): void {
  if (layerId && typeof owns === 'function') owners.set(layerId, owns);
}

export function unregisterPickOwner(layerId: string): void {
  owners.delete(layerId);
}

/** The layer that registered first wins where several claim an id. */
export function findPickOwner(pickedId: string | null | undefined): string | null {
  if (!pickedId) return null;
  for (const [layerId, owns] of owners) if (claims(owns, pickedId)) return layerId;
  return null;
}

export function isOwnedByOtherLayer(layerId: string, pickedId: string | null | undefined): boolean {
  if (!pickedId) return false;
  for (const [other, owns] of owners) if (other !== layerId && claims(owns, pickedId)) return true;
  return false;
}

/** The id by which a layer knows what the engine picked: of the thing itself, else of the primitive that draws it. */
export function resolvePickId(picked: unknown): string | null {
  if (!isObject(picked)) return null;
  return idOf(picked.id) ?? (isObject(picked.primitive) ? idOf(picked.primitive.id) : null);
}

function claims(owns: PickPredicate, pickedId: string): boolean {
  return Boolean(attempt(() => owns(pickedId)));
}

function idOf(id: unknown): string | null {
  return isObject(id) ? (textOf(id.mmsi) ?? textOf(id.id)) : textOf(id);
}

function textOf(value: unknown): string | null {
  return typeof value === 'string' || typeof value === 'number' ? String(value) : null;
}

/** What layers are handed. */
export const pickOwners = Object.freeze({
  resolvePickId,
});

export type PickOwners = typeof pickOwners;
