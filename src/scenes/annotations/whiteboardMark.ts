import { svg } from '../../lib/element.ts';
import { ANNOTATION_COLORS } from '../../overlay/annotations/annotationStyle.ts';
import type { LabelRect } from '../../overlay/labels/labelGrid.ts';
import { type AnnotationRecord, type MarkPoint, OUTLINE_UNAVAILABLE } from './annotation.ts';
import { type GroundPoint, groundPoint, Outline, SKETCH_FILTER_ID, tenths } from './whiteboardOutline.ts';

/**
 * How the whiteboard shows a record. A point has rings and a dot, a label only the dot. An area needs a ring of three
 * points, and a route a path of two.
 */
export interface MarkView {
  readonly record: AnnotationRecord;
  readonly kind: 'point' | 'label' | 'arrow' | 'area' | 'route';
  readonly anchor: MarkPoint;
}

const OUTER_RADIUS = 34;
const INNER_RADIUS = 18;

/**
 * The SVG of one mark. Its parts are placed relative to its anchor, so that a moving camera costs one attribute a
 * frame, and a resting camera none.
 */
export class WhiteboardMark {
  readonly view: MarkView;
  readonly group: SVGGElement;
  readonly from: GroundPoint;
  readonly to: GroundPoint | null;
  /** On the screen; without width while there is none, or it is not measured. */
  readonly callout: LabelRect = { x: 0, y: 0, w: 0, h: 26 };
  isShown = true;
  /** Falls to 0 while the mark would cover what is tracked. */
  fade = 1;
  readonly #circles: [circle: SVGCircleElement, radius: number][] = [];
  readonly #arrow: SVGPathElement | null = null;
  readonly #outline: Outline | null = null;
  readonly #leader: SVGLineElement | null = null;
  readonly #calloutGroup: SVGGElement | null = null;
  /** What the SVG says now. */
  readonly #written = {
    x: Number.NaN,
    y: 0,
    scale: 0,
    calloutX: Number.NaN,
    calloutY: 0,
    leaderY: 0,
    opacity: 0,
    arrowX: Number.NaN,
    arrowY: 0,
  };
  #isPushed = false;

  constructor(view: MarkView) {
    const { record, kind, anchor } = view;
    const color = ANNOTATION_COLORS[record.color];
    const filter = `url(#${SKETCH_FILTER_ID})`;
    this.view = view;
    this.from = groundPoint(anchor);
    this.to = kind === 'arrow' ? groundPoint(record.to!) : null;
    this.group = svg('g', { class: 'zlm-anno', color, opacity: 0 });

    if (kind === 'area' || kind === 'route') {
      this.#outline = new Outline(record, kind === 'area');
      this.group.append(...this.#outline.elements);
    } else if (kind === 'arrow') {
      this.#arrow = this.group.appendChild(
        svg('path', {
          class: 'zlm-anno-arrow zlm-draw',
          style: `filter: ${filter} drop-shadow(0 0 4px currentColor)`,
          'marker-end': `url(#zlm-arrow-${record.color})`,
        }),
      );
    } else {
      if (kind === 'point') {
        this.#circles.push(
          [svg('circle', { class: 'zlm-anno-ring zlm-pulse' }), OUTER_RADIUS],
          [svg('circle', { class: 'zlm-anno-ring', filter }), INNER_RADIUS],
        );
      }
      this.#circles.push([svg('circle', { class: 'zlm-anno-dot' }), kind === 'point' ? 5 : 4]);
      this.group.append(...this.#circles.map(([circle]) => circle));
    }

    const text = [record.label, record.outlineUnavailable && OUTLINE_UNAVAILABLE].filter(Boolean).join(' · ');
    if (!text) return;
    if (kind === 'point' || kind === 'label')
      this.#leader = this.group.appendChild(svg('line', { class: 'zlm-anno-leader' }));
    this.#calloutGroup = this.group.appendChild(
      svg(
        'g',
        { class: 'zlm-anno-callout' },
        svg('rect', { class: 'zlm-anno-card', rx: 5 }),
        svg('rect', { class: 'zlm-anno-accent', y: 4, width: 3, rx: 1.5 }),
        svg('text', { class: 'zlm-anno-text', x: 9, y: 16 }, text),
      ),
    );
  }

  setShown(isShown: boolean): void {
    if (isShown !== this.isShown) this.group.style.display = isShown ? '' : 'none';
    this.isShown = isShown;
  }

  /** False when too little of it can be seen. */
  project(project: (point: GroundPoint) => boolean): boolean {
    return this.#outline?.project(project) ?? (project(this.from) && (!this.to || project(this.to)));
  }

  /** Follows the projected points, and proposes a place for the callout. */
  place(scale: number): void {
    const written = this.#written;
    const outline = this.#outline;
    const x = outline ? 0 : tenths(this.from.screen.x);
    const y = outline ? 0 : tenths(this.from.screen.y);
    if (x !== written.x || y !== written.y) this.group.setAttribute('transform', `translate(${x} ${y})`);
    written.x = x;
    written.y = y;
    if (this.callout.w === 0) this.#measure();
    this.#isPushed = false;
    if (outline) {
      const middle = outline.place();
      this.callout.x = middle.x - this.callout.w / 2;
      this.callout.y = middle.y;
      return;
    }
    if (this.to) {
      this.#placeArrow(tenths(this.to.screen.x - x), tenths(this.to.screen.y - y));
      return;
    }
    if (scale !== written.scale)
      for (const [circle, radius] of this.#circles) circle.setAttribute('r', String(tenths(radius * scale)));
    written.scale = scale;
    this.callout.x = x + INNER_RADIUS * scale;
    this.callout.y = y - OUTER_RADIUS * scale;
  }

  pushCalloutTo(y: number): void {
    this.callout.y = y;
    this.#isPushed = true;
  }

  /** Writes the callout's place, which is final by now, and the opacity. */
  commit(): void {
    const written = this.#written;
    const opacity = this.view.record.alpha * this.fade;
    if (opacity !== written.opacity) this.group.setAttribute('opacity', opacity.toFixed(3));
    written.opacity = opacity;

    const x = tenths(this.callout.x - written.x);
    const y = tenths(this.callout.y - written.y);
    const leaderY = this.#isPushed ? y : y + this.callout.h;
    if (x === written.calloutX && y === written.calloutY && leaderY === written.leaderY) return;
    written.calloutX = x;
    written.calloutY = y;
    written.leaderY = leaderY;
    this.#calloutGroup?.setAttribute('transform', `translate(${x} ${y})`);
    this.#leader?.setAttribute('x2', String(x));
    this.#leader?.setAttribute('y2', String(leaderY));
  }

  /** Whether the box around all parts meets another box, grown by a margin. */
  meets(box: LabelRect, margin: number): boolean {
    const { x, y } = this.#outline?.topLeft ?? this.from.screen;
    const end = this.#outline?.bottomRight ?? (this.to ?? this.from).screen;
    const reach = (this.#circles[0]?.[1] ?? 0) * this.#written.scale;
    const { callout } = this;
    const has = callout.w > 0;
    return (
      Math.min(x - reach, end.x, has ? callout.x : x) < box.x + box.w + margin &&
      Math.max(x + reach, end.x, has ? callout.x + callout.w : x) > box.x - margin &&
      Math.min(y - reach, end.y, has ? callout.y : y) < box.y + box.h + margin &&
      Math.max(y + reach, end.y, has ? callout.y + callout.h : y) > box.y - margin
    );
  }

  #placeArrow(dx: number, dy: number): void {
    const written = this.#written;
    const length = Math.hypot(dx, dy) || 1;
    const bend = Math.min(60, 0.18 * length) / length;
    if (dx !== written.arrowX || dy !== written.arrowY) {
      this.#arrow!.setAttribute('d', `M0 0Q${tenths(dx / 2 - dy * bend)} ${tenths(dy / 2 + dx * bend)} ${dx} ${dy}`);
    }
    written.arrowX = dx;
    written.arrowY = dy;
    this.callout.x = written.x + (dx - dy * bend - this.callout.w) / 2;
    this.callout.y = written.y + (dy + dx * bend) / 2 - 8;
  }

  #measure(): void {
    if (!this.#calloutGroup) return;
    const [card, accent, text] = this.#calloutGroup.children;
    const { width, height } = (text as SVGTextElement).getBBox();
    if (width === 0) return;
    this.callout.w = Math.max(24, width + 18);
    this.callout.h = Math.max(22, height + 10);
    card!.setAttribute('width', String(this.callout.w));
    card!.setAttribute('height', String(this.callout.h));
    accent!.setAttribute('height', String(this.callout.h - 8));
  }
}
