/** The page's own client for every feed, by source key. A new feed is one line here. */
function createOwnSources() {
  return {};
}

export type AppSources = ReturnType<typeof createOwnSources>;

/** A source that is null counts as not configured, and its layers say so. */
export type SourceOverrides = { readonly [Key in keyof AppSources]?: AppSources[Key] | null };

export function createDefaultSources(overrides: SourceOverrides = {}): Partial<AppSources> {
  if (overrides === null || typeof overrides !== 'object' || Array.isArray(overrides)) {
    throw new TypeError('Source overrides must be an object');
  }
  const own = createOwnSources();
  const unknown = Object.keys(overrides).find((key) => !Object.hasOwn(own, key));
  if (unknown !== undefined) throw new TypeError(`Unknown source: ${unknown}`);
  return { ...own, ...overrides };
}
