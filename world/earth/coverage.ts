/**
 * Finds how much of each pixel a set of shapes covers, exactly, so that pictures drawn side by side meet without a
 * seam. Every edge leaves its share in the pixels it crosses; summed along a row they give the covered area.
 */
export class Coverage {
  readonly size: number;
  /** 0 to 1 for each pixel, after `resolve`. */
  readonly shares: Float32Array;
  readonly #edges: Float32Array;
  readonly #stride: number;
  #firstRow: number;
  #lastRow = -1;

  constructor(size: number) {
    this.size = size;
    this.#stride = size + 2;
    this.#edges = new Float32Array(this.#stride * size);
    this.shares = new Float32Array(size * size);
    this.#firstRow = size;
  }

  /**
   * `points` is x, y, x, y … in pixels; the last point joins the first. Holes run the other way round. Shapes that
   * overlap must run the same way: clockwise, like lines and discs.
   */
  polygon(points: ArrayLike<number>): void {
    const end = points.length;
    for (let i = 0, previous = end - 2; i < end; previous = i, i += 2) {
      this.#edge(points[previous]!, points[previous + 1]!, points[i]!, points[i + 1]!);
    }
  }

  line(points: ArrayLike<number>, width: number): void {
    const half = width / 2;
    for (let i = 2; i < points.length; i += 2) {
      const [ax, ay, bx, by] = [points[i - 2]!, points[i - 1]!, points[i]!, points[i + 1]!];
      const length = Math.hypot(bx - ax, by - ay);
      if (length === 0) continue;
      const nx = ((by - ay) / length) * half;
      const ny = (-(bx - ax) / length) * half;
      this.#edge(ax + nx, ay + ny, bx + nx, by + ny);
      this.#edge(bx + nx, by + ny, bx - nx, by - ny);
      this.#edge(bx - nx, by - ny, ax - nx, ay - ny);
      this.#edge(ax - nx, ay - ny, ax + nx, ay + ny);
      if (width > 2) this.disc(bx, by, half);
    }
    if (width > 2) this.disc(points[0]!, points[1]!, half);
  }

  disc(x: number, y: number, radius: number): void {
    const corners = radius < 3 ? 8 : radius < 12 ? 14 : 28;
    let [lastX, lastY] = [x + radius, y];
    for (let i = 1; i <= corners; i++) {
      const angle = (2 * Math.PI * i) / corners;
      const [nextX, nextY] = [x + radius * Math.cos(angle), y + radius * Math.sin(angle)];
      this.#edge(lastX, lastY, nextX, nextY);
      [lastX, lastY] = [nextX, nextY];
    }
  }

  /** Sums up what was added since the last time and forgets it; returns the rows from first to last that have something. */
  resolve(): { firstRow: number; lastRow: number } {
    const { size } = this;
    for (let row = this.#firstRow; row <= this.#lastRow; row++) {
      let sum = 0;
      for (let from = row * this.#stride, to = row * size, end = to + size; to < end; from++, to++) {
        sum += this.#edges[from]!;
        this.shares[to] = Math.min(1, Math.abs(sum));
      }
    }
    const touched = { firstRow: this.#firstRow, lastRow: this.#lastRow };
    if (this.#lastRow >= 0) this.#edges.fill(0, this.#firstRow * this.#stride, (this.#lastRow + 1) * this.#stride);
    this.#firstRow = size;
    this.#lastRow = -1;
    return touched;
  }

  #edge(ax: number, ay: number, bx: number, by: number): void {
    const { size } = this;
    if (ay === by || (ay <= 0 && by <= 0) || (ay >= size && by >= size) || (ax >= size && bx >= size)) return;
    const downwards = ay < by;
    const [topX, topY, bottomX, bottomY] = downwards ? [ax, ay, bx, by] : [bx, by, ax, ay];
    const slope = (bottomX - topX) / (bottomY - topY);
    const firstRow = Math.max(0, Math.floor(topY));
    const lastRow = Math.min(size, Math.ceil(bottomY)) - 1;
    if (firstRow < this.#firstRow) this.#firstRow = firstRow;
    if (lastRow > this.#lastRow) this.#lastRow = lastRow;
    let x = topY < 0 ? topX - topY * slope : topX;
    for (let row = firstRow; row <= lastRow; row++) {
      const height = Math.min(row + 1, bottomY) - Math.max(row, topY);
      const nextX = x + slope * height;
      this.#addRow(row * this.#stride, Math.min(x, nextX), Math.max(x, nextX), downwards ? height : -height);
      x = nextX;
    }
  }

  /** An edge that rises by `height` between two positions in one row of pixels. */
  #addRow(row: number, from: number, to: number, height: number): void {
    const edges = this.#edges;
    const { size } = this;
    if (from >= size) return;
    if (to <= 0) {
      edges[row]! += height;
      return;
    }
    if (from < 0) {
      const outside = (height * -from) / (to - from);
      edges[row]! += outside;
      height -= outside;
      from = 0;
    }
    if (to > size) {
      height *= (size - from) / (to - from);
      to = size;
    }
    const first = Math.floor(from);
    const end = Math.ceil(to);
    if (end <= first + 1) {
      const middle = (from + to) / 2 - first;
      edges[row + first]! += height * (1 - middle);
      edges[row + first + 1]! += height * middle;
      return;
    }
    // What lies right of the edge is covered; each pixel receives by how much more than its left neighbour.
    const perPixel = height / (to - from);
    let covered = 0;
    for (let pixel = first; pixel < end; pixel++) {
      const left = Math.max(from, pixel);
      const right = Math.min(to, pixel + 1);
      const share = perPixel * (left - from + (right - left) * (pixel + 1 - (left + right) / 2));
      edges[row + pixel]! += share - covered;
      covered = share;
    }
    edges[row + end]! += height - covered;
  }
}
