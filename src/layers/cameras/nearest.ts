/** The few items with the least distance, nearest first; ties keep their order. Sorts only what it keeps. */
export function nearest<Item>(items: readonly Item[], count: number, distanceOf: (item: Item) => number): Item[] {
  const kept: Item[] = [];
  const distances: number[] = [];
  for (const item of items) {
    const distance = distanceOf(item);
    if (kept.length >= count && !(distance < distances[count - 1]!)) continue;
    const place = distances.findLastIndex((other) => other <= distance) + 1;
    kept.splice(place, 0, item);
    distances.splice(place, 0, distance);
    kept.length = distances.length = Math.min(count, kept.length);
  }
  return kept;
}
