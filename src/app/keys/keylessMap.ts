const KEYLESS_MAPS = ['osm', 'esri-imagery'];

/**
 * Takes a keyless map out of the address. Otherwise the reload after entering a key would show it again instead of the
 * 3D tiles.
 */
export function dropKeylessMapFromHash(): void {
  const url = new URL(location.href);
  const parts = url.hash.slice(1).split('&');
  const kept = parts.filter((part) => !KEYLESS_MAPS.some((map) => part === `map=${map}`));
  if (kept.length === parts.length) return;
  url.hash = kept.join('&');
  history.replaceState(history.state, '', url);
}

/** The same until the signal ends: the address follows the view and would soon name its map again. */
export function keepKeylessMapOutOfHash(signal: AbortSignal): void {
  dropKeylessMapFromHash();
  window.navigation?.addEventListener('currententrychange', dropKeylessMapFromHash, { signal });
  window.addEventListener('pagehide', dropKeylessMapFromHash, { signal }); // for browsers without `navigation`
}
