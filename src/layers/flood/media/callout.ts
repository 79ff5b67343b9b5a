import { Cartesian3, type Scene } from '@cesium/engine';
import type { FloodObservation } from '../../../../contract/floodEvent.ts';
import { element, setAttributes, svg } from '../../../lib/element.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import { projectAsSeen } from '../../../overlay/styleLens.ts';
import { type EmbedSource, isPortraitMedia, providerLabel } from './embedSource.ts';

const MARGIN_PX = 18;
const GAP_PX = 42;
const OFF_SCREEN_PX = 40;

interface Point {
  readonly x: number;
  readonly y: number;
}

const scratch = new Cartesian3();

/** The frame around a platform's player: a card beside its place on the globe, with a leader line to it. */
export class Callout {
  /** Ends when the card is no longer the current one; nothing touches it after that. */
  readonly current = new Lifetime();
  readonly card: HTMLElement;
  readonly player = element('div', { class: 'bhote-embedded-callout-player' });
  readonly title: string;
  readonly #status = element('span', { role: 'status' });
  readonly #line = svg('line', { pathLength: 1 });
  readonly #dot = svg('circle', { r: 4 });
  readonly #prefersBelow: boolean;
  #entered = false;

  constructor(source: EmbedSource, { title, shortTitle, media }: FloodObservation) {
    const label = providerLabel(source.provider);
    const leader = svg('svg', { class: 'bhote-embedded-callout-leader', 'aria-hidden': 'true' });
    leader.append(this.#line, this.#dot);
    this.title = title || 'witness source';
    this.#prefersBelow = source.provider === 'youtube' || isPortraitMedia(media);
    this.#status.textContent = `${label} · EMBEDDED SOURCE`;
    const footer = element(
      'footer',
      {},
      element('strong', {}, (shortTitle || this.title).toUpperCase()),
      this.#status,
      element('a', { href: source.url, target: '_blank', rel: 'noopener noreferrer' }, 'OPEN ORIGINAL ↗'),
    );
    this.card = element(
      'section',
      {
        class: `bhote-embedded-callout is-${source.provider}${isPortraitMedia(media) ? ' is-portrait' : ''}`,
        'data-provider': source.provider,
        'aria-label': `Embedded ${label} media for ${this.title}`,
      },
      element('div', { class: 'bhote-embedded-callout-body' }, this.player, footer),
    );
    this.card.prepend(leader);
  }

  setStatus(text: string, { unavailable = false } = {}): void {
    if (this.current.destroyed) return;
    this.#status.textContent = text;
    this.card.classList.toggle('is-unavailable', unavailable);
  }

  place(scene: Scene, anchor: Cartesian3, root: DOMRect): void {
    const at = projectAnchor(scene, anchor, root);
    this.card.hidden = !at;
    if (!at) return;
    const width = this.card.offsetWidth || 392;
    const height = this.card.offsetHeight || 360;
    const { x, y } = placeCallout(at, { width, height }, freeArea(root, width), this.#prefersBelow);
    this.card.style.translate = `${x}px ${y}px`;
    const [x1, y1] = [at.x - x, at.y - y];
    setAttributes(this.#line, { x1, y1, x2: x1 < 0 ? 0 : width, y2: within(y1, 16, height - 16) });
    setAttributes(this.#dot, { cx: x1, cy: y1 });
    if (!this.#entered) this.current.frame(() => this.card.classList.add('is-entering'));
    this.#entered = true;
  }
}

function projectAnchor(scene: Scene, anchor: Cartesian3, root: DOMRect): Point | null {
  const { positionWC, directionWC } = scene.camera;
  if (Cartesian3.dot(Cartesian3.subtract(anchor, positionWC, scratch), directionWC) <= 0) return null;
  const onCanvas = projectAsSeen(scene, anchor);
  if (!onCanvas) return null;
  const canvas = scene.canvas.getBoundingClientRect();
  const x = onCanvas.x + canvas.left - root.left;
  const y = onCanvas.y + canvas.top - root.top;
  return Math.max(-x, -y, x - root.width, y - root.height) > OFF_SCREEN_PX ? null : { x, y };
}

/** What the panels and the dock leave of the root. */
function freeArea(root: DOMRect, cardWidth: number) {
  const box = (id: string) => {
    const rect = document.getElementById(id)?.getBoundingClientRect();
    return rect?.width && rect.height ? rect : root;
  };
  const [scenes, rail, dock] = [box('scene-panel'), box('right-context-rail'), box('command-dock')];
  const left = (scenes === root ? 0 : scenes.right - root.left) + MARGIN_PX;
  const right = (rail === root ? root.width : rail.left - root.left) - MARGIN_PX;
  const bottom = (dock === root ? root.height : dock.top - root.top) - MARGIN_PX;
  return right - left < cardWidth
    ? { left: MARGIN_PX, right: root.width - MARGIN_PX, bottom }
    : { left, right, bottom };
}

function placeCallout(
  anchor: Point,
  { width, height }: { width: number; height: number },
  { left, right, bottom }: ReturnType<typeof freeArea>,
  prefersBelow: boolean,
): Point {
  const x = anchor.x + GAP_PX + width > right ? anchor.x - width - GAP_PX : anchor.x + GAP_PX;
  const y = prefersBelow && anchor.y + GAP_PX + height <= bottom ? anchor.y + GAP_PX : anchor.y - 0.42 * height;
  return { x: within(x, left, right - width), y: within(y, MARGIN_PX, bottom - height) };
}

/** Where there is no room, the low edge wins. */
function within(value: number, low: number, high: number): number {
  return Math.max(low, Math.min(high, value));
}
