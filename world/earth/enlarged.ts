/**
 * Reads values that are known only at the corners of `cells`² equal parts of a picture at each of its `size`² pixels.
 * Neighbouring pictures share the corners between them, so they meet without a seam.
 */
export function enlarged(
  corners: Float32Array,
  cells: number,
  size: number,
  result: Float32Array = new Float32Array(size * size),
): Float32Array {
  const scale = cells / size;
  const row = new Float32Array(cells + 1);
  for (let j = 0, at = 0; j < size; j++) {
    const v = (j + 0.5) * scale;
    const above = Math.floor(v) * (cells + 1);
    const t = v - Math.floor(v);
    for (let i = 0; i <= cells; i++) {
      const upper = corners[above + i]!;
      row[i] = upper + (corners[above + cells + 1 + i]! - upper) * t;
    }
    for (let k = 0; k < size; k++, at++) {
      const u = (k + 0.5) * scale;
      const column = u | 0;
      const value = row[column]!;
      result[at] = value + (row[column + 1]! - value) * (u - column);
    }
  }
  return result;
}
