import { Cartesian2, Cartesian3 } from '@cesium/engine';
import { svg } from '../../lib/element.ts';
import { sum } from '../../lib/sum.ts';
import type { AnnotationRecord, MarkPoint } from './annotation.ts';

export const SKETCH_FILTER_ID = 'zlm-sketch';

/** A point of a mark, on the ground and on the screen. */
export interface GroundPoint {
  readonly place: MarkPoint;
  readonly position: Cartesian3;
  readonly screen: Cartesian2;
  /** How often the ground had arrived when the point's height was last measured. */
  measuredAt: number;
}

/** An area or a route, drawn flat through those of its points that can be seen. */
export class Outline {
  readonly elements: readonly SVGElement[];
  /** The corners of what is drawn, on the screen. */
  readonly topLeft = new Cartesian2();
  readonly bottomRight = new Cartesian2();
  readonly #shape: SVGElement;
  readonly #isArea: boolean;
  readonly #points: readonly GroundPoint[];
  readonly #dots: readonly SVGElement[];
  #seen: readonly GroundPoint[] = [];

  constructor({ ring, path, color, synthesized }: AnnotationRecord, isArea: boolean) {
    const places = isArea ? ring!.map(([lon, lat]) => ({ lon, lat, height: 0 })) : path!;
    const look: Record<string, string> = isArea
      ? { class: `zlm-anno-area ${synthesized ? 'synthesized' : 'zlm-draw'}` }
      : { class: 'zlm-anno-arrow zlm-draw', 'marker-end': `url(#zlm-arrow-${color})` };
    const style = `filter: url(#${SKETCH_FILTER_ID}) drop-shadow(0 0 ${isArea ? 5 : 4}px currentColor)`;
    this.#isArea = isArea;
    this.#points = places.map(groundPoint);
    this.#shape = svg(isArea ? 'polygon' : 'polyline', { ...look, style });
    this.#dots = isArea ? [] : places.map(() => svg('circle', { class: 'zlm-anno-dot', r: 4 }));
    this.elements = [this.#shape, ...this.#dots];
  }

  project(project: (point: GroundPoint) => boolean): boolean {
    this.#seen = this.#points.filter(project);
    return this.#seen.length >= (this.#isArea ? 3 : 2);
  }

  /** Returns where the middle of the callout's upper edge belongs. */
  place(): { x: number; y: number } {
    const seen = this.#seen.map(({ screen }) => screen);
    const [xs, ys] = [seen.map(({ x }) => x), seen.map(({ y }) => y)];
    this.#shape.setAttribute('points', seen.map(({ x, y }) => `${tenths(x)},${tenths(y)}`).join(' '));
    this.topLeft.x = Math.min(...xs);
    this.topLeft.y = Math.min(...ys);
    this.bottomRight.x = Math.max(...xs);
    this.bottomRight.y = Math.max(...ys);
    for (const [index, dot] of this.#dots.entries()) {
      const point = this.#points[index]!;
      dot.style.display = this.#seen.includes(point) ? '' : 'none';
      dot.setAttribute('transform', `translate(${tenths(point.screen.x)} ${tenths(point.screen.y)})`);
    }
    if (this.#isArea) return { x: sum(xs) / xs.length, y: sum(ys) / ys.length - 6 };
    const middle = seen[Math.floor(seen.length / 2)]!;
    return { x: middle.x, y: middle.y - 12 };
  }
}

export function groundPoint(place: MarkPoint): GroundPoint {
  const position = Cartesian3.fromDegrees(place.lon, place.lat, place.height);
  return { place, position, screen: new Cartesian2(), measuredAt: -1 };
}

export function tenths(value: number): number {
  return Math.round(value * 10) / 10;
}
