import { element } from '../../lib/element.ts';
import {
  CELESTIAL_MAX_BACKING_DIMENSION,
  CELESTIAL_MAX_BACKING_PIXELS,
  circularAngleDistance,
  type EarthDisc,
} from '../../overlay/keyhole.ts';
import type { LabelRect } from '../../overlay/labels/labelGrid.ts';
import { rectIntersectsAny } from '../../overlay/labels/labelKit.ts';
import { paintMoon, paintSun } from './ringPainting.ts';

const RING_INSET_PX = 11;
const MARKER_INSET_PX = 36;
/** Closer to the sun than this, the moon's marker steps inwards. */
const COLLISION_RAD = (6 * Math.PI) / 180;
const MOON_STEP_PX = 32;
/** The ring reaches beyond the top and the bottom of the window; its markers don't. */
const EDGE_MARGIN_PX = 14;

const MARKER_HALF_PX = 12;
/** A marker that a panel would cover moves towards the middle by so much at a time. */
const STEP_INWARDS_PX = 8;

/** Radians clockwise from the right-hand direction. */
export interface BodyOnRing {
  angle: number;
  opacity: number;
}

function celestialRenderScale(width: number, height: number, pixelRatio: number): number {
  const byArea = Math.sqrt(CELESTIAL_MAX_BACKING_PIXELS / (width * height));
  return Math.min(Math.max(1, pixelRatio), 1.25, byArea, CELESTIAL_MAX_BACKING_DIMENSION / Math.max(width, height));
}

/** The ring's elements. Its canvases are painted only when its size changes; a frame just turns them. */
export class RingView {
  readonly #outline = element('div', { class: 'celestial-ring-outline', hidden: true });
  readonly #sun = body('sun', 'light_mode');
  readonly #moon = body('moon', 'dark_mode');
  readonly root = element(
    'div',
    { id: 'celestial-ring-overlay', class: 'celestial-ring-overlay', 'aria-hidden': 'true' },
    ...[this.#outline, this.#sun.canvas, this.#moon.canvas, this.#sun.marker, this.#moon.marker],
  );

  draw(disc: EarthDisc, sun: BodyOnRing, moon: BodyOnRing, covered: readonly LabelRect[]) {
    const { keyholeCenterX: x, keyholeCenterY: y } = disc;
    const radius = Math.max(13, disc.keyholeRadius - RING_INSET_PX);
    const innerRadius = Math.round(Math.min(radius - 12, disc.earthRadius + Math.max(38, radius * 0.065)));
    const renderScale = celestialRenderScale(2 * x, 2 * y, devicePixelRatio);
    const key = [x, y, radius, renderScale].join(':');
    if (key !== this.#moon.key) {
      this.#outline.hidden = false;
      this.#outline.style.cssText = `left:${x - radius}px;top:${y - radius}px;width:${2 * radius}px;height:${2 * radius}px`;
    }

    const repaint = (target: Body, wanted: string, paint: (ctx: CanvasRenderingContext2D) => void) => {
      const ctx = target.key === wanted ? null : target.canvas.getContext('2d');
      if (!ctx) return;
      target.key = wanted;
      target.canvas.width = Math.max(1, Math.round(2 * x * renderScale));
      target.canvas.height = Math.max(1, Math.round(2 * y * renderScale));
      ctx.setTransform(renderScale, 0, 0, renderScale, x * renderScale, y * renderScale);
      paint(ctx);
    };
    repaint(this.#sun, `${key}:${innerRadius}`, (ctx) => paintSun(ctx, radius, innerRadius));
    repaint(this.#moon, key, (ctx) => paintMoon(ctx, radius));

    const markersCollide = circularAngleDistance(sun.angle, moon.angle) < COLLISION_RAD;
    const atSun = place(this.#sun, sun, x, y, radius - MARKER_INSET_PX, covered);
    const moonRadius = radius - MARKER_INSET_PX - (markersCollide ? MOON_STEP_PX : 0);
    place(this.#moon, moon, x, y, moonRadius, [...covered, atSun]);
    return { markersCollide, renderScale };
  }

  /** Gives the canvases' memory back, too. */
  clear(): void {
    this.#outline.hidden = true;
    for (const target of [this.#sun, this.#moon]) {
      if (target.key) target.canvas.width = target.canvas.height = 1;
      target.key = '';
    }
  }
}

type Body = ReturnType<typeof body>;

function body(name: string, icon: string) {
  return {
    canvas: element('canvas', { class: `celestial-ring-canvas celestial-${name}-canvas` }),
    marker: element('span', { class: `icon celestial-marker celestial-${name}` }, icon),
    /** What the canvas was last painted for. */
    key: '',
  };
}

/** Returns the marker's place. */
function place(
  { canvas, marker }: Body,
  { angle, opacity }: BodyOnRing,
  x: number,
  y: number,
  radius: number,
  covered: readonly LabelRect[],
): LabelRect {
  const cos = Math.cos(angle);
  const sin = Math.sin(angle);
  const reach = Math.min(radius, (x - EDGE_MARGIN_PX) / Math.abs(cos), (y - EDGE_MARGIN_PX) / Math.abs(sin));
  const boxAt = (distance: number): LabelRect => ({
    x: x + cos * distance - MARKER_HALF_PX,
    y: y + sin * distance - MARKER_HALF_PX,
    w: 2 * MARKER_HALF_PX,
    h: 2 * MARKER_HALF_PX,
  });
  let free = reach;
  while (free > 0 && rectIntersectsAny(boxAt(free), covered)) free -= STEP_INWARDS_PX;
  const box = boxAt(free > 0 ? free : reach);
  canvas.style.rotate = `${angle}rad`;
  marker.style.left = `${box.x + MARKER_HALF_PX}px`;
  marker.style.top = `${box.y + MARKER_HALF_PX}px`;
  canvas.style.opacity = marker.style.opacity = String(opacity);
  return box;
}
