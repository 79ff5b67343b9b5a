import { trimmedText } from '../../app/sources/readers.ts';

/**
 * Some tools take the pointer for a while, to draw on the map or to drag a box. One at a time holds it, and meanwhile
 * every layer leaves clicks alone.
 */

/** Proof of holding the pointer. An old one never matches a newer one. */
export interface PointerLease {
  readonly owner: string;
  readonly id: number;
}

let current: PointerLease | null = null;
/** What messages call the tool that holds the pointer. */
let currentName = '';
let lastId = 0;

/** Null while anybody holds the pointer, the same owner included. `name` is the tool's name on the page. */
export function claimPointer(owner: string, name = owner): PointerLease | null {
  const id = trimmedText(owner);
  if (!id || current) return null;
  lastId += 1;
  current = Object.freeze({ owner: id, id: lastId });
  currentName = name;
  return current;
}

/** False when the lease was not the current one; nothing changes then. */
export function releasePointer(lease: PointerLease | null | undefined): boolean {
  if (!isLeaseCurrent(lease)) return false;
  current = null;
  return true;
}

export function isPointerFree(): boolean {
  return current === null;
}

export function pointerOwner(): string | null {
  return current?.owner ?? null;
}

/** For messages. */
export function pointerOwnerName(): string | null {
  return current && currentName;
}

/** @public */
export function isPointerOwnedBy(owner: string): boolean {
  return current !== null && current.owner === trimmedText(owner);
}

function isLeaseCurrent(lease: PointerLease | null | undefined): boolean {
  return current !== null && lease?.id === current.id;
}

/** Frees the pointer whoever holds it, and says who did. */
export function resetPointerOwnership(): string | null {
  const owner = pointerOwner();
  current = null;
  return owner;
}

/** What layers are handed. */
export const pointerOwnership = Object.freeze({
  claimPointer,
  releasePointer,
  isPointerFree,
  pointerOwner,
  pointerOwnerName,
  isLeaseCurrent,
});

export type PointerOwnership = typeof pointerOwnership;
