/** What kind of thing a text asks for. */

export type ResolverScope =
  'country' | 'state' | 'county' | 'city' | 'neighborhood' | 'street' | 'building' | 'compound' | 'auto';

const SCOPE_TYPES: readonly (readonly [ResolverScope, string])[] = [
  ['country', 'country'],
  ['state', 'administrative_area_level_1'],
  ['county', 'administrative_area_level_2 administrative_area_level_3'],
  ['city', 'locality postal_town'],
  ['neighborhood', 'sublocality sublocality_level_1 neighborhood'],
  ['street', 'route intersection'],
  ['building', 'premise subpremise street_address'],
  ['compound', 'shopping_mall university hospital airport park stadium amusement_park campus zoo cemetery'],
  ['compound', 'tourist_attraction natural_feature'],
];
const KIND_SCOPES = new Map<unknown, ResolverScope>([
  ['building', 'building'],
  ['compound', 'compound'],
  ['district', 'neighborhood'],
  ['street', 'street'],
]);

export function scopeFromPlaceTypes(types: readonly string[]): ResolverScope {
  const given = types.map((type) => type.toLowerCase());
  return SCOPE_TYPES.find(([, words]) => words.split(' ').some((word) => given.includes(word)))?.[0] ?? 'auto';
}

export function refineScope(scope: ResolverScope, entityKind?: string | null): ResolverScope {
  return scope === 'auto' ? (KIND_SCOPES.get(entityKind) ?? 'auto') : scope;
}

/** Whether the packs hold outlines of this scope. */
export function isPackScope(scope: string): scope is 'country' | 'state' | 'county' {
  return scope === 'country' || scope === 'state' || scope === 'county';
}

/** "The state of Georgia" may lie anywhere, however far from the view. */
export function explicitAdminScope(target: string, entityKind?: string | null): ResolverScope | null {
  const kind = entityKind?.trim().toLowerCase();
  if (kind) return isPackScope(kind) ? kind : null;
  if (/\b(country|nation)\s+of\s+\S/i.test(target)) return 'country';
  if (/^(the\s+)?state\s+of\s+\S/i.test(target)) return 'state';
  return /\bcounty(\s+of\s+\S|$)/i.test(target) ? 'county' : null;
}

export function isMonumentLikeText(text: string): boolean {
  return /\b(monument|memorial|statue|sculpture|fountain|cenotaph|obelisk|plaque|bust)\b/i.test(text);
}

export function isGroundsLikeText(text: string): boolean {
  return /\b(grounds|compound|campus|complex|quad|plaza)\b/i.test(text);
}

export function isGroundsLikeAsk(target: string, labelHint?: string | null, entityKind?: string | null): boolean {
  return entityKind ? entityKind === 'compound' : isGroundsLikeText(`${target} ${labelHint ?? ''}`);
}

export function isPointFeatureAsk(
  target: string,
  labelHint: string | null,
  entityKind: string | null,
  placesTypes: readonly string[],
): boolean {
  if (entityKind) return entityKind === 'point_feature';
  if (isGroundsLikeAsk(target, labelHint)) return false;
  return isMonumentLikeText(target) || placesTypes.includes('monument') || placesTypes.includes('sculpture');
}
