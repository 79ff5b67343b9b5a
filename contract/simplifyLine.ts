import type { LonLat } from './geo.ts';

/** Douglas and Peucker's: fewer points, none of the others farther from the new line than the tolerance. */
export function simplifyLine(line: readonly LonLat[], toleranceDeg: number): LonLat[] {
  const kept = new Set([0, line.length - 1]);
  const spans: [number, number][] = [[0, line.length - 1]];
  for (let span = spans.pop(); span; span = spans.pop()) {
    const [from, to] = span;
    let [farthest, distance] = [from, toleranceDeg];
    for (let index = from + 1; index < to; index++) {
      const away = distanceToSegment(line[index]!, line[from]!, line[to]!);
      if (away > distance) [farthest, distance] = [index, away];
    }
    if (farthest === from) continue;
    kept.add(farthest);
    spans.push([from, farthest], [farthest, to]);
  }
  return line.filter((_, index) => kept.has(index));
}

/** In degrees, as if both axes had the same scale. */
export function distanceToSegment([x, y]: LonLat, [startX, startY]: LonLat, [endX, endY]: LonLat): number {
  const dx = endX - startX;
  const dy = endY - startY;
  const along = ((x - startX) * dx + (y - startY) * dy) / (dx * dx + dy * dy || 1);
  const t = Math.min(1, Math.max(0, along));
  return Math.hypot(x - startX - t * dx, y - startY - t * dy);
}
