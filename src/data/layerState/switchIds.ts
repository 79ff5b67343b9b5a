import type { LayerParams } from '../dataLayer.ts';

/** Long enough for every provider, short enough for a link. */
const SWITCH_IDS_MAX_LENGTH = 256;

/**
 * Named on/off switches in one text that needs no escaping in an address: "<id>-1" or "<id>-0", sorted by id, joined
 * by "*". Returns the canonical text, or null when the text is refused.
 */
export function canonicalSwitchIds(text: unknown, forbiddenIds: readonly string[] = []): string | null {
  if (typeof text !== 'string' || text.length > SWITCH_IDS_MAX_LENGTH) return null;
  if (text === '') return text;
  const flags = new Map<string, string>();
  for (const item of text.split('*')) {
    const [, id, flag] = /^([a-z][a-z0-9-]*)-([01])$/.exec(item) ?? [];
    if (id === undefined || flag === undefined || forbiddenIds.includes(id) || flags.has(id)) return null;
    flags.set(id, flag);
  }
  return [...flags.keys()]
    .sort()
    .map((id) => `${id}-${flags.get(id)}`)
    .join('*');
}

export function encodeSwitchIds(switches: Iterable<readonly [id: string, on: boolean]>): string {
  const text = [...switches].map(([id, on]) => `${id}-${on === true ? 1 : 0}`).join('*');
  if (text.length > SWITCH_IDS_MAX_LENGTH) {
    throw new RangeError('Switch IDs exceed the 256-character share-link limit');
  }
  const canonical = canonicalSwitchIds(text);
  if (canonical === null) throw new TypeError('Invalid boolean switch IDs');
  return canonical;
}

/** Empty for a refused text. */
export function decodeSwitchIds(text: unknown): Map<string, boolean> {
  const canonical = canonicalSwitchIds(text);
  if (!canonical) return new Map();
  return new Map(canonical.split('*').map((item) => [item.slice(0, -2), item.endsWith('1')]));
}

/**
 * The kept switches after a change that named single providers. Providers the layer no longer reports are forgotten.
 * Undefined when the change named none.
 */
export function patchProviderSwitches(
  storedText: unknown,
  layerText: unknown,
  requestedParams: LayerParams,
): string | undefined {
  const layer = decodeSwitchIds(layerText);
  const result = new Map([...decodeSwitchIds(storedText)].filter(([id]) => layer.has(id)));
  let patched = false;
  for (const [id, on] of layer) {
    if (!Object.hasOwn(requestedParams, id) || typeof requestedParams[id] !== 'boolean') continue;
    result.set(id, on);
    patched = true;
  }
  return patched ? encodeSwitchIds(result) : undefined;
}
