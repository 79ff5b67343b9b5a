/*
 * Gives the layers that keep state their short link tokens and checks the allocation while the
 * module loads. The ledger is parsed into reservations, the registry rows take their tokens from
 * these, the lookup tables are derived from the rows, and a final validation covers the whole, so
 * a faulty table makes the import throw. The order of the constants matters: the functions are
 * hoisted, but the constants they read must be initialised before the first call.
 */
import type { ChangeOrigin } from '../dataLayer.ts';
import { optionSpecs } from './optionSpecs.ts';

/**
 * The type below derives from this list and validateLayerStateRegistry checks against it, so a new
 * disposition is added here once.
 */
const LAYER_STATE_DISPOSITIONS = ['enabled-only', 'enabled+options', 'enabled+mirrored-options'] as const;
/**
 * "enabled-only" keeps whether the layer is on, "enabled+options" its options too. A layer with mirrored options shares
 * those of another layer.
 */
type LayerStateDisposition = (typeof LAYER_STATE_DISPOSITIONS)[number];

/** One layer that keeps its state between visits and in links. */
export interface LayerStateRow {
  /**
   * Lower-case letters, digits and hyphens; unique in the registry.
   */
  readonly id: string;
  /** One or two characters that stand for the layer in links. */
  readonly token: string;
  readonly disposition: LayerStateDisposition;
  /** Whose option specs apply. */
  readonly optionOwner?: string;
}

/**
 * Maps layer id to token; REGISTRY_BY_TOKEN serves the other direction.
 */
export type LayerTokens = Readonly<Record<string, string>>;

/** In allocation order. */
const LAYER_STATE_TOKEN_ALPHABET = '0123456789abcdefghijklmnopqrstuvwxyz';

/** Links from the first days carry these: they never change, and no other layer takes a single letter. */
const LEGACY_LAYER_STATE_TOKENS: LayerTokens = Object.freeze({
  'ais-live-vessels': 'a',
  'alpr-cameras': 'p',
  'bhote-koshi-2026': 'h',
  'bhote-koshi-locator': 'z',
  bikeshare: 'b',
  cctv: 'c',
  directions: 'n',
  earthquakes: 'e',
  'fire-perimeters': '2',
  flights: 'f',
  'local-dams': 'q',
  'local-datacenters': 'd',
  'local-firms': 'w',
  military: 'm',
  'military-awareness': 'g',
  'military-installations': 'i',
  radio: 'r',
  'recent-imagery': '1',
  'rocket-launches': 'x',
  satellites: 's',
  'telegeography-submarine-cables': 'u',
  traffic: 't',
  transit: 'j',
  'weather-cyclones': 'y',
  'weather-lightning': 'l',
  'weather-radar': 'v',
  'weather-satellite': 'o',
  wind: 'k',
});

/** A token once reserved stays taken, even when its layer is gone. `nextLayerStateToken` tells which comes next. */
export const LAYER_STATE_TOKEN_LEDGER: readonly (readonly [id: string, token: string])[] = Object.freeze([
  ...Object.entries(LEGACY_LAYER_STATE_TOKENS),
  ['street-level', '0'] as const,
]);

/**
 * Has to stand between the ledger and the registry, because row reads it for each entry.
 */
const LAYER_STATE_TOKEN_RESERVATIONS = parseLayerStateTokenReservations(LAYER_STATE_TOKEN_LEDGER);

/** The order shows in links and decides the order of a restore. */
export const LAYER_STATE_REGISTRY: readonly LayerStateRow[] = Object.freeze([
  row('ais-live-vessels'),
  row('alpr-cameras'),
  row('bhote-koshi-2026'),
  row('bhote-koshi-locator'),
  row('bikeshare'),
  row('cctv', 'enabled+options'),
  row('directions'),
  row('earthquakes'),
  row('fire-perimeters'),
  row('flights', 'enabled+options'),
  row('local-dams'),
  row('local-datacenters'),
  row('local-firms'),
  row('military', 'enabled+mirrored-options', 'flights'),
  row('military-awareness'),
  row('military-installations'),
  row('radio', 'enabled+options'),
  row('recent-imagery', 'enabled+options'),
  row('rocket-launches'),
  row('satellites', 'enabled+options'),
  row('street-level', 'enabled+options'),
  row('telegeography-submarine-cables'),
  row('traffic', 'enabled+options'),
  row('transit'),
  row('weather-cyclones'),
  row('weather-lightning', 'enabled+options'),
  row('weather-radar', 'enabled+options'),
  row('weather-satellite', 'enabled+options'),
  row('wind', 'enabled+options'),
]);

export const REGISTERED_LAYER_IDS: readonly string[] = Object.freeze(LAYER_STATE_REGISTRY.map(({ id }) => id));
/**
 * A Map silently keeps the last of two equal keys. The validation below rules out duplicate ids
 * and tokens, so no row gets lost here or in the next table.
 */
export const REGISTRY_BY_ID: ReadonlyMap<string, LayerStateRow> = new Map(
  LAYER_STATE_REGISTRY.map((entry) => [entry.id, entry]),
);
export const REGISTRY_BY_TOKEN: ReadonlyMap<string, LayerStateRow> = new Map(
  LAYER_STATE_REGISTRY.map((entry) => [entry.token, entry]),
);
/** Every owner is a registered layer too; its token stands for its options in links. */
export const LAYER_OPTION_OWNERS: readonly string[] = Object.freeze([
  ...new Set(LAYER_STATE_REGISTRY.flatMap(({ optionOwner }) => optionOwner ?? [])),
]);

export const LAYER_RESTORE_ORIGINS = Object.freeze({ share: 'share-restore', local: 'local-restore' } as const);

/** Only what a person asked for alters the kept state; restores and programmatic changes never do. */
export function isExplicitLayerStateOrigin(origin: ChangeOrigin | null | undefined): boolean {
  // Names the accepted origins, so a new kind of origin doesn't count as explicit until it is
  // added here. Null and undefined give false.
  return origin === 'user' || origin === 'voice' || origin === 'tool';
}

// Comes after the constants it reads, and stops the import on a fault before another module can
// use the tables.
validateLayerStateRegistry();

/**
 * With "enabled+options" a layer owns its options under its own id. A mirroring layer names the
 * other owner, as military does with flights.
 */
function row(
  id: string,
  disposition: LayerStateDisposition = 'enabled-only',
  optionOwner = disposition === 'enabled-only' ? undefined : id,
): LayerStateRow {
  const token = LAYER_STATE_TOKEN_RESERVATIONS[id];
  // Fails while the registry is being built, and the message holds the ledger entry to add, with
  // the next free token already worked out.
  if (!token) throw new Error(`Add ['${id}', '${nextLayerStateToken()}'] to LAYER_STATE_TOKEN_LEDGER: links need it`);
  // Spreading undefined adds nothing, so an enabled-only row has no optionOwner key at all.
  return Object.freeze({ id, token, disposition, ...(optionOwner && { optionOwner }) });
}

/** Checks the ledger; throws on its first fault. */
export function parseLayerStateTokenReservations(ledger: unknown): LayerTokens {
  if (!Array.isArray(ledger)) throw new TypeError('Layer-state token ledger must be an array');
  // Without a prototype, the "in" test below sees only ids added by this loop. On a plain object,
  // a layer called "constructor" would pass for a duplicate.
  const reservations: Record<string, string> = Object.create(null);
  for (const entry of ledger as unknown[]) {
    if (!Array.isArray(entry) || entry.length !== 2 || !entry.every((part) => typeof part === 'string')) {
      throw new TypeError('Invalid layer-state token ledger row');
    }
    const [id, token] = entry as [string, string];
    checkReservationFormat(id, token);
    if (id in reservations) throw new Error(`Duplicate layer-state token reservation id: ${id}`);
    // Runs before the legacy check, so a new layer that asks for "k" is told of the duplicate, not
    // of the legacy rule.
    if (Object.values(reservations).includes(token)) {
      throw new Error(`Duplicate layer-state token reservation: ${token}`);
    }
    checkLegacyToken(id, token);
    reservations[id] = token;
  }
  // The loop above judges only the rows that are there, so a legacy row that was dropped shows up
  // here.
  for (const [id, token] of Object.entries(LEGACY_LAYER_STATE_TOKENS)) {
    if (reservations[id] !== token) throw new Error(`Missing or changed legacy layer-state token: ${id}`);
  }
  return Object.freeze(reservations);
}

/** Throws on the first fault. */
export function validateLayerStateRegistry(
  registry: readonly LayerStateRow[] = LAYER_STATE_REGISTRY,
  reservations: LayerTokens = LAYER_STATE_TOKEN_RESERVATIONS,
): true {
  if (!Array.isArray(registry) || registry.length === 0) {
    throw new TypeError('Layer-state registry must be a non-empty array');
  }
  // Arrays are objects to typeof and need their own test.
  if (!reservations || typeof reservations !== 'object' || Array.isArray(reservations)) {
    throw new TypeError('Layer-state token reservations must be an object');
  }
  // The inverse of the reservations, token to id. It exposes two ids that share a token, even if
  // neither is in the registry.
  const reservedIds = new Map<string, string>();
  for (const [id, token] of Object.entries(reservations)) {
    checkReservationFormat(id, token);
    checkLegacyToken(id, token);
    if (reservedIds.has(token)) throw new Error(`Duplicate layer-state token reservation: ${token}`);
    reservedIds.set(token, id);
  }

  const ids = new Set<string>();
  const tokens = new Set<string>();
  for (const { id, token, disposition, optionOwner } of registry as readonly LayerStateRow[]) {
    if (!id) throw new Error('Layer-state entry missing id');
    if (!isLayerId(id)) throw new Error(`Invalid layer-state id: ${id}`);
    if (ids.has(id)) throw new Error(`Duplicate layer-state id: ${id}`);
    if (!isToken(token)) throw new Error(`Invalid layer-state token: ${id}`);
    // A row's token must be the one reserved for its id, so adding a layer takes a ledger entry as
    // well as a registry row.
    if (reservations[id] !== token) throw new Error(`Unreserved layer-state token: ${id}`);
    if (reservedIds.get(token) !== id) throw new Error(`Layer-state token reservation mismatch: ${token}`);
    if (tokens.has(token)) throw new Error(`Duplicate layer-state token: ${token}`);
    if (!LAYER_STATE_DISPOSITIONS.includes(disposition)) throw new Error(`Invalid layer-state disposition: ${id}`);
    // Enabled-only rows may not name an owner. The others need one with at least one option spec;
    // optionSpecs answers with an empty list for an unknown or missing owner, so both cases fail
    // alike.
    if (disposition === 'enabled-only') {
      if (optionOwner) throw new Error(`Enabled-only layer cannot own options: ${id}`);
    } else if (optionSpecs(optionOwner).length === 0) {
      throw new Error(`Layer-state option owner missing: ${id}`);
    }
    ids.add(id);
    tokens.add(token);
  }
  return true;
}

/** Checks the reservations against those of a published version; for whoever adds a layer. Throws on a fault. */
export function validateLayerStateAllocations(
  base: LayerTokens,
  reservations: LayerTokens = LAYER_STATE_TOKEN_RESERVATIONS,
): true {
  if (!base || typeof base !== 'object') throw new TypeError('Base layer-state token reservations are required');
  // Walks the base, so a removed layer is noticed too: its token reads as undefined and differs.
  for (const [id, token] of Object.entries(base)) {
    if (reservations[id] !== token) throw new Error(`Published layer-state token changed or removed: ${id}`);
  }
  // A copy, because the loop below adds to it and the caller's base must stay unchanged.
  const accepted: Record<string, string> = { ...base };
  // Sorted by allocation order, so the order of the entries doesn't matter: with 3 and 4 new, 3 is
  // checked first even if it is listed second.
  const added = Object.entries(reservations)
    .filter(([id]) => !Object.hasOwn(base, id))
    .sort(([, a], [, b]) => layerStateTokenRank(a) - layerStateTokenRank(b));
  for (const [id, token] of added) {
    // Recomputed after each accepted token. If 0 to 2 are taken and the only new token is 4, the
    // expected one is 3 and the check throws.
    const expected = nextLayerStateToken(accepted);
    if (token !== expected) {
      throw new Error(`Layer-state token for ${id} must be the next free token ${expected}`);
    }
    accepted[id] = token;
  }
  return true;
}

/** The token for the next new layer: a free digit, else the first free pair. */
export function nextLayerStateToken(reservations: LayerTokens = LAYER_STATE_TOKEN_RESERVATIONS): string {
  const taken = new Set(Object.values(reservations));
  const characters = [...LAYER_STATE_TOKEN_ALPHABET];
  // Ten digits, then 36 * 36 pairs from "00" to "zz". Single letters are left out because the
  // legacy layers hold all 26. layerStateTokenRank must follow the same order.
  const candidates = [
    ...characters.slice(0, 10),
    ...characters.flatMap((first) => characters.map((second) => first + second)),
  ];
  const free = candidates.find((token) => !taken.has(token));
  if (free === undefined) throw new Error('Layer-state token namespace exhausted');
  return free;
}

/**
 * The position among the candidates of nextLayerStateToken: "7" is 7, "00" is 10, "0a" is 20, "a0"
 * is 370 and "zz" is 1305. A single letter is no candidate and ranks last.
 */
function layerStateTokenRank(token: string): number {
  if (/^\d$/.test(token)) return Number(token);
  if (!/^[a-z0-9]{2}$/.test(token)) return Number.POSITIVE_INFINITY;
  // The pattern above admits only characters of the alphabet, so indexOf can't return -1.
  const [first, second] = [...token].map((character) => LAYER_STATE_TOKEN_ALPHABET.indexOf(character));
  return 10 + 36 * first! + second!;
}

/**
 * Judges the form alone; the callers look for duplicates themselves.
 */
function checkReservationFormat(id: string, token: string): void {
  if (!isLayerId(id) || !isToken(token)) throw new Error(`Invalid layer-state token reservation: ${id}`);
}

/**
 * Works both ways: a legacy id must carry its old token, and any other id may not carry a single
 * letter. So wind with "3" throws, as does street-level with "q", while street-level with "0"
 * passes.
 */
function checkLegacyToken(id: string, token: string): void {
  const legacy = Object.hasOwn(LEGACY_LAYER_STATE_TOKENS, id) ? LEGACY_LAYER_STATE_TOKENS[id] : undefined;
  if (legacy === undefined ? /^[a-z]$/.test(token) : legacy !== token) {
    throw new Error(`Legacy layer-state token is immutable: ${id}`);
  }
}

/**
 * Takes unknown because the ledger and the registry are also checked at run time, where the static
 * types prove nothing.
 */
function isLayerId(id: unknown): boolean {
  return typeof id === 'string' && /^[a-z0-9-]+$/.test(id);
}

/**
 * Covers the form only, so a single letter passes here; whether the layer may have it is up to
 * checkLegacyToken.
 */
function isToken(token: unknown): boolean {
  return typeof token === 'string' && /^[a-z0-9]{1,2}$/.test(token);
}
