/** How names are compared. */

/** Lower case, without accents, and one blank for everything but letters and digits. */
export function foldName(text: string): string {
  return text
    .toLowerCase()
    .normalize('NFD')
    .replace(/\p{M}/gu, '')
    .replace(/[^a-z0-9]+/g, ' ')
    .trim();
}

/** The words of three or more characters in all of these names. */
export function nameTokens(...names: readonly (string | null | undefined)[]): Set<string> {
  const words = names
    .join(' ')
    .toLowerCase()
    .normalize('NFKD')
    .split(/[^a-z0-9]+/);
  return new Set(words.filter((word) => word.length > 2));
}

export function countSharedTokens(a: ReadonlySet<string>, b: ReadonlySet<string>): number {
  return [...a].filter((word) => b.has(word)).length;
}

/** The item with the highest score, the first among equals. An item that scores null is left out. */
export function bestOf<Item>(items: Iterable<Item>, scoreOf: (item: Item) => number | null): Item | null {
  let best: { item: Item; score: number } | undefined;
  for (const item of items) {
    const score = scoreOf(item);
    if (score !== null && (!best || score > best.score)) best = { item, score };
  }
  return best?.item ?? null;
}
