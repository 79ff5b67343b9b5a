import type { LabelRect } from '../labels/labelGrid.ts';

/**
 * The page's panels, bars and corners, which cards keep clear of. Not what scrolls inside a panel: its box reaches beyond
 * the panel's edge.
 */
const WORLD_OVERLAY_OCCLUDER_SELECTORS = [
  '#title-bar',
  '#style-indicator',
  '#top-center-actions',
  '.messages-row',
  '#traffic-sync-chip',
  '#cctv-sync-chip',
  '#left-panel-stack',
  '#right-context-rail',
  // On a phone these are sheets, outside the column and the dock.
  '.stacks > aside > .panel',
  '.dock-popover-content',
  '#pp-toggles',
  '#command-dock',
  '#zlm-voice-control',
  '#globe-credits',
  '#key-setup-chip',
  '.hud-top-left',
  '.hud-top-right',
  '.hud-bottom-left',
  '.hud-bottom-right',
  '.hud-top-bar',
  '.hud-bottom-bar',
  '#bhote-koshi-event-panel',
  '#cockpit-context',
  '#cockpit-signal-stream',
  '.cockpit-topline',
  // The tapes beside the horizon, on which all traffic is. Their own boxes have no height.
  '.rim-scale',
  '.rim > .value',
  '#cockpit-route-direction',
  '.cockpit-help',
] as const;
const ANY_OCCLUDER = WORLD_OVERLAY_OCCLUDER_SELECTORS.join();

/** Stacking level of the overlay's canvas. */
const OVERLAY_LEVEL = 6;
const MARGIN_PX = 6;
/** Reading the page's layout is dear, so it is done no more often than this. */
const MEASURE_INTERVAL_MS = 100;
/** What moves with the globe has come to rest when it has kept its place for so long. */
const REST_MS = 125;

export interface OccluderRect extends LabelRect {
  /** The overlay would paint over it; others lie above the overlay and hide what is below them. */
  hard: boolean;
}

export interface OccludersOptions {
  /** Rectangles are measured from its corner. */
  canvas: HTMLElement;
  /** All labels have to be placed anew. */
  onChange: () => void;
}

/** Knows where the page's panels are, and tells when they come, go, move or grow. */
export class Occluders {
  rects: readonly OccluderRect[] = [];
  /** Grows with every `onChange`. */
  revision = 0;

  readonly #canvas: HTMLElement;
  readonly #onChange: () => void;
  readonly #observed = new WeakSet<Element>();
  readonly #children = new MutationObserver((records) => {
    if (records.some(bringsOrTakesOccluder)) this.expire();
  });
  readonly #attributes = new MutationObserver(() => this.expire());
  readonly #sizes = new ResizeObserver(() => this.expire());
  readonly #ended = new AbortController();
  #measured: readonly OccluderRect[] = [];
  readonly #kept = new Map<string, readonly OccluderRect[]>();
  #measuredAt = Number.NEGATIVE_INFINITY;
  #timer: number | undefined;
  #restTimer: number | undefined;

  constructor({ canvas, onChange }: OccludersOptions) {
    this.#canvas = canvas;
    this.#onChange = onChange;
    this.#children.observe(document.body, { childList: true, subtree: true });
    // Its classes hide and move whole groups of panels.
    this.#attributes.observe(document.body, WATCHED_ATTRIBUTES);
    // A panel that slides is measured again once it has arrived.
    for (const type of ['transitionend', 'animationend'] as const) {
      document.addEventListener(
        type,
        ({ target }) => {
          if (target instanceof Element && target.closest(ANY_OCCLUDER)) this.expire();
        },
        { signal: this.#ended.signal },
      );
    }
    this.#measure();
  }

  /** Has the panels measured again, soon. */
  expire(): void {
    if (this.#timer !== undefined) return;
    const wait = this.#measuredAt + MEASURE_INTERVAL_MS - performance.now();
    this.#timer = window.setTimeout(() => this.#measure(), Math.max(0, wait));
  }

  /** For parts of the page that move with the globe, and whose owner knows where they are. */
  keepClear(ownerId: string, places: readonly LabelRect[]): void {
    this.#kept.set(
      ownerId,
      places.map(({ x, y, w, h }) => ({ x: Math.round(x), y: Math.round(y), w, h, hard: true })),
    );
    if (!this.#collect()) return;
    // On a turning globe they change with every frame. Labels get new places a few times a second there anyway, so only
    // the last change has to ask for them.
    clearTimeout(this.#restTimer);
    this.#restTimer = window.setTimeout(() => this.#announce(), REST_MS);
  }

  destroy(): void {
    clearTimeout(this.#timer);
    clearTimeout(this.#restTimer);
    this.#ended.abort();
    this.#children.disconnect();
    this.#attributes.disconnect();
    this.#sizes.disconnect();
  }

  #measure(): void {
    this.#timer = undefined;
    this.#measuredAt = performance.now();
    for (const element of document.querySelectorAll(ANY_OCCLUDER)) this.#observe(element);
    this.#measured = measureOccluders(this.#canvas);
    if (this.#collect()) this.#announce();
  }

  /** False when nothing has changed. */
  #collect(): boolean {
    const rects = [...this.#measured, ...[...this.#kept.values()].flat()];
    if (JSON.stringify(rects) === JSON.stringify(this.rects)) return false;
    this.rects = rects;
    return true;
  }

  #announce(): void {
    this.revision += 1;
    this.#onChange();
  }

  #observe(element: Element): void {
    if (this.#observed.has(element)) return;
    this.#observed.add(element);
    this.#sizes.observe(element);
    this.#attributes.observe(element, WATCHED_ATTRIBUTES);
  }
}

/** Where the page's panels are now, measured from the canvas's corner. Reads the layout, so it isn't for every frame. */
export function measureOccluders(canvas: HTMLElement, ignored?: string): OccluderRect[] {
  const origin = canvas.getBoundingClientRect();
  const rects: OccluderRect[] = [];
  for (const element of document.querySelectorAll(ANY_OCCLUDER)) {
    if ((ignored && element.matches(ignored)) || !isVisible(element)) continue;
    const { left, top, width, height } = element.getBoundingClientRect();
    if (width === 0 || height === 0) continue;
    rects.push({
      x: left - origin.left - MARGIN_PX,
      y: top - origin.top - MARGIN_PX,
      w: width + 2 * MARGIN_PX,
      h: height + 2 * MARGIN_PX,
      hard: stackingLevel(element) <= OVERLAY_LEVEL,
    });
  }
  return rects;
}

const WATCHED_ATTRIBUTES = { attributes: true, attributeFilter: ['class', 'style', 'hidden'] };

function bringsOrTakesOccluder({ addedNodes, removedNodes }: MutationRecord): boolean {
  return [...addedNodes, ...removedNodes].some(
    (node) => node instanceof Element && (node.matches(ANY_OCCLUDER) || node.querySelector(ANY_OCCLUDER) !== null),
  );
}

function isVisible(element: Element): boolean {
  if (element.hasAttribute('hidden')) return false;
  return element.checkVisibility({ contentVisibilityAuto: true, opacityProperty: true, visibilityProperty: true });
}

/** The level on which the element's outermost positioned ancestor is stacked. */
function stackingLevel(element: Element): number {
  let level = 0;
  for (let at: Element | null = element; at && at !== document.body; at = at.parentElement) {
    const { position, zIndex } = getComputedStyle(at);
    if (position !== 'static' && Number.isFinite(Number.parseInt(zIndex, 10))) level = Number.parseInt(zIndex, 10);
  }
  return level;
}
