import { FOLLOWED_LAYERS } from '../../app/followedLayers.ts';
import { attempt } from '../../lib/attempt.ts';
import { absentValueOf, normalizeOwnerOptions, type OptionValue, optionSpecs } from './optionSpecs.ts';
import { LAYER_OPTION_OWNERS, REGISTERED_LAYER_IDS, REGISTRY_BY_ID, REGISTRY_BY_TOKEN } from './registry.ts';

const LAYER_STATE_VERSION = 2;
export const LAYER_STATE_STORAGE_KEY = 'zlm:layer-state:v2';

/** Longest texts that a link may carry; a longer one refuses the link's layers as a whole. */
const LAYER_PARAM_MAX_LENGTH = 4096;
const LAYER_OPTIONS_PARAM_MAX_LENGTH = 512;

export type LayerOptions = Record<string, OptionValue>;

/** Which layers are on, and how their kept options are set. Options are kept for layers that are off, too. */
export interface LayerState {
  version: typeof LAYER_STATE_VERSION;
  /** In registry order. */
  enabledLayerIds: string[];
  /** By option owner. */
  options: Record<string, LayerOptions>;
}

export function createDefaultLayerState(): LayerState {
  return normalizeLayerState(null);
}

/** A complete, canonical state from anything; whatever is unknown or refused becomes its default. */
export function normalizeLayerState(value: unknown): LayerState {
  const given = Object(value) as { enabledLayerIds?: unknown; options?: unknown };
  const wanted = new Set<unknown>(Array.isArray(given.enabledLayerIds) ? given.enabledLayerIds : []);
  const enabledLayerIds = REGISTERED_LAYER_IDS.filter((id) => wanted.has(id));
  const givenOptions = Object(given.options) as Record<string, unknown>;
  const options = Object.fromEntries(
    LAYER_OPTION_OWNERS.map((owner) => [
      owner,
      normalizeOwnerOptions(owner, Object.hasOwn(givenOptions, owner) ? givenOptions[owner] : null),
    ]),
  );

  for (const { layerId, optionOwner, optionKey } of FOLLOWED_LAYERS) {
    if (!wanted.has(layerId)) options[optionOwner]![optionKey] = null;
  }
  if (FOLLOWED_LAYERS.filter(({ optionOwner, optionKey }) => options[optionOwner]![optionKey] !== null).length > 1) {
    for (const { optionOwner, optionKey } of FOLLOWED_LAYERS) options[optionOwner]![optionKey] = null;
  }
  return { version: LAYER_STATE_VERSION, enabledLayerIds, options };
}

export function cloneLayerState(state: LayerState): LayerState {
  return normalizeLayerState(state);
}

/** The options a layer takes at a restore; null when it keeps none. */
export function layerOptionsForRestore(state: LayerState, layerId: string): LayerOptions | null {
  const owner = REGISTRY_BY_ID.get(layerId)?.optionOwner;
  return owner ? normalizeLayerState(state).options[owner]! : null;
}

/** Writes `l`, the layers that are on, and `lo`, the options that differ from what a link without them means. */
export function encodeLayerStateParams(params: URLSearchParams, state: LayerState): URLSearchParams {
  const { enabledLayerIds, options } = normalizeLayerState(state);
  params.set('l', enabledLayerIds.map((id) => REGISTRY_BY_ID.get(id)!.token).join('.'));

  const items = LAYER_OPTION_OWNERS.flatMap((owner) =>
    optionSpecs(owner).flatMap((spec) => {
      const value = options[owner]![spec.key]!;
      if (value === absentValueOf(spec)) return [];
      const encoded = spec.encode(value);
      // These separate fields and items: an aircraft's id that holds one would read back as another id.
      return /[._]/.test(encoded) ? [] : [`${REGISTRY_BY_ID.get(owner)!.token}.${spec.token}.${encoded}`];
    }),
  );
  // Readers refuse a longer text with all its layers, so the longest options stay behind.
  while (items.join('_').length > LAYER_OPTIONS_PARAM_MAX_LENGTH) {
    const longest = Math.max(...items.map((item) => item.length));
    items.splice(
      items.findIndex((item) => item.length === longest),
      1,
    );
  }
  if (items.length > 0) params.set('lo', items.join('_'));
  else params.delete('lo');
  return params;
}

/** Null when the link carries no usable layer state. A single bad option is skipped. */
export function decodeLayerStateParams(params: URLSearchParams): LayerState | null {
  const [layers, ...repeated] = params.getAll('l');
  const optionText = params.get('lo') ?? '';
  if (params.get('v') !== '2' || layers === undefined || repeated.length > 0) return null;
  if (layers.length > LAYER_PARAM_MAX_LENGTH || optionText.length > LAYER_OPTIONS_PARAM_MAX_LENGTH) return null;

  const tokens = layers === '' ? [] : layers.split('.');
  if (new Set(tokens).size < tokens.length || !tokens.every((token) => REGISTRY_BY_TOKEN.has(token))) return null;

  const options = Object.fromEntries(
    LAYER_OPTION_OWNERS.map((owner) => [
      owner,
      Object.fromEntries(optionSpecs(owner).map((spec) => [spec.key, absentValueOf(spec)])),
    ]),
  );
  for (const item of optionText.split('_')) {
    const [layerToken = '', optionToken, encoded, ...rest] = item.split('.');
    if (encoded === undefined || rest.length > 0) continue;
    const owner = REGISTRY_BY_TOKEN.get(layerToken)?.optionOwner;
    const spec = optionSpecs(owner).find(({ token }) => token === optionToken);
    const value = spec?.decode(encoded) ?? null;
    if (owner && spec && value !== null) options[owner]![spec.key] = value;
  }
  return normalizeLayerState({ enabledLayerIds: tokens.map((token) => REGISTRY_BY_TOKEN.get(token)!.id), options });
}

export function serializeStoredLayerState(state: LayerState): string {
  const { enabledLayerIds, options } = normalizeLayerState(state);
  return JSON.stringify({ v: LAYER_STATE_VERSION, l: enabledLayerIds, o: resetShareOnlyOptions(options) });
}

/** Null when the text holds no layer state of this version. */
export function parseStoredLayerState(text: string | null): LayerState | null {
  if (!text) return null;
  const record = attempt<{ v?: unknown; l?: unknown; o?: unknown } | null>(() => JSON.parse(text));
  if (record?.v !== LAYER_STATE_VERSION || !Array.isArray(record.l)) return null;
  return normalizeLayerState({ enabledLayerIds: record.l, options: resetShareOnlyOptions(record.o) });
}

/** Puts the options that only links carry back to their defaults; checks nothing else. */
function resetShareOnlyOptions(options: unknown): Record<string, Record<string, unknown>> {
  const given = Object(options) as Record<string, unknown>;
  return Object.fromEntries(
    LAYER_OPTION_OWNERS.map((owner) => {
      const shareOnly = optionSpecs(owner).filter((spec) => spec.shareOnly);
      const defaults = Object.fromEntries(shareOnly.map((spec) => [spec.key, spec.defaultValue]));
      return [owner, { ...Object(given[owner]), ...defaults }];
    }),
  );
}
