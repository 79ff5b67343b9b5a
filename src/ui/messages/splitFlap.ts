import { element } from '../../lib/element.ts';
import { prefersReducedMotion } from '../../lib/reducedMotion.ts';
import './splitFlap.css';

const CELL_FLIP_MS = 190;
const MAX_STAGGER_MS = 26;
const MAX_TOTAL_MS = 620;
/** Timers and frames don't quite agree; the cells stay a little longer than they turn. */
const SETTLE_MS = 60;
/** The share of its flip after which a cell shows its new character. */
const TURNED = 0.5;

interface FlapCell {
  readonly from: string;
  readonly to: string;
  /** When the cell begins to turn; null when its character stays. */
  readonly delayMs: number | null;
}

export interface FlapPlan {
  readonly cells: readonly FlapCell[];
  readonly durationMs: number;
}

interface Flap {
  readonly plan: FlapPlan;
  readonly startedAt: number;
  readonly timer: ReturnType<typeof setTimeout>;
}

const flaps = new WeakMap<HTMLElement, Flap>();
const sizings = new WeakMap<HTMLElement, AbortController>();

/**
 * Changes a short label like a departure board: character by character, from left to right. The element holds the new
 * text at once; the turning cells are decoration. Returns whether anything turns.
 */
export function setSplitFlapText(
  host: HTMLElement | null | undefined,
  value: string,
  { immediate = false } = {},
): boolean {
  if (!host) return false;
  const { text, cells } = flapParts(host);
  if (text.data === value) return false;
  const running = flaps.get(host);
  const shown = running ? flapTextAt(running.plan, performance.now() - running.startedAt) : text.data;
  stopFlap(host);

  const width = host.getBoundingClientRect().width;
  const isSeen = host.checkVisibility({ opacityProperty: true, visibilityProperty: true });
  const plan = immediate || !isSeen || prefersReducedMotion() ? null : planSplitFlap(shown, value);
  text.data = value;
  endSizing(host);
  clearCells(host, cells);
  if (!plan) return false;

  cells.append(...plan.cells.map(buildCell));
  host.style.setProperty('--zlm-flap-dur', `${CELL_FLIP_MS}ms`);
  host.classList.add('zlm-flap-active');
  glideWidth(host, width, plan.durationMs);
  const timer = setTimeout(() => {
    flaps.delete(host);
    const cellsWidth = host.getBoundingClientRect().width;
    endSizing(host);
    clearCells(host, cells);
    glideWidth(host, cellsWidth, plan.durationMs);
  }, plan.durationMs + SETTLE_MS);
  flaps.set(host, { plan, startedAt: performance.now(), timer });
  return true;
}

/** Ends whatever moves on a label and leaves its plain text. */
export function cancelSplitFlap(host: HTMLElement | null | undefined): void {
  if (!host) return;
  stopFlap(host);
  endSizing(host);
  clearCells(host, flapParts(host).cells);
}

/** When each character turns, so that any change is over in time; null when the texts are equal. */
export function planSplitFlap(from: string, to: string): FlapPlan | null {
  const before = [...from];
  const after = [...to];
  const pairs = Array.from({ length: Math.max(before.length, after.length) }, (_, index) => ({
    from: before[index] ?? '',
    to: after[index] ?? '',
  }));
  const changes = (pair: (typeof pairs)[number]) => pair.from !== pair.to;
  const first = pairs.findIndex(changes);
  if (first < 0) return null;
  const span = pairs.findLastIndex(changes) - first;
  const step = span > 0 ? Math.min(MAX_STAGGER_MS, (MAX_TOTAL_MS - CELL_FLIP_MS) / span) : 0;
  return {
    cells: pairs.map((pair, index) => ({
      ...pair,
      delayMs: changes(pair) ? Math.round((index - first) * step) : null,
    })),
    durationMs: Math.round(span * step) + CELL_FLIP_MS,
  };
}

/** What the cells show at a moment, from which the next change begins. */
export function flapTextAt({ cells }: FlapPlan, elapsedMs: number): string {
  return cells
    .map(({ from, to, delayMs }) => {
      const isTurned = delayMs === null || elapsedMs >= delayMs + CELL_FLIP_MS * TURNED;
      return (isTurned ? to : from) || ' ';
    })
    .join('');
}

/** The text node and the row of cells inside a label, which are made when it is first used. */
function flapParts(host: HTMLElement): { text: Text; cells: HTMLElement } {
  const [textHolder, cells] = host.children;
  const text = textHolder?.firstChild;
  if (host.classList.contains('zlm-flap-host') && text instanceof Text && cells instanceof HTMLElement) {
    return { text, cells };
  }
  const parts = {
    text: document.createTextNode(host.textContent ?? ''),
    cells: element('span', { class: 'zlm-flap-cells', 'aria-hidden': 'true' }),
  };
  host.classList.add('zlm-flap-host');
  host.replaceChildren(element('span', { class: 'zlm-flap-text' }, parts.text), parts.cells);
  return parts;
}

function buildCell({ from, to, delayMs }: FlapCell): HTMLElement {
  const cell = element('span', { class: 'zlm-flap-cell', 'data-flap-next': to || ' ' });
  if (delayMs !== null) {
    cell.classList.add('is-flapping');
    cell.dataset.flapPrev = from || ' ';
    cell.style.setProperty('--zlm-flap-delay', `${delayMs}ms`);
  }
  return cell;
}

/** Lets the label's width follow from what it was to what it is now. */
function glideWidth(host: HTMLElement, from: number, durationMs: number): void {
  const to = host.getBoundingClientRect().width;
  if (from <= 0.5 || Math.abs(to - from) <= 0.5) return;
  const sizing = new AbortController();
  sizings.set(host, sizing);
  host.style.setProperty('--zlm-flap-total', `${durationMs}ms`);
  host.style.width = `${from}px`;
  host.classList.add('zlm-flap-sizing');
  host.getBoundingClientRect(); // the transition needs a width to start from
  host.style.width = `${to}px`;
  const end = ({ target }: Event) => target === host && endSizing(host);
  host.addEventListener('transitionend', end, { signal: sizing.signal });
  host.addEventListener('transitioncancel', end, { signal: sizing.signal });
}

function endSizing(host: HTMLElement): void {
  sizings.get(host)?.abort();
  sizings.delete(host);
  host.classList.remove('zlm-flap-sizing');
  host.style.width = '';
  host.style.removeProperty('--zlm-flap-total');
}

function clearCells(host: HTMLElement, cells: HTMLElement): void {
  host.classList.remove('zlm-flap-active');
  host.style.removeProperty('--zlm-flap-dur');
  cells.replaceChildren();
}

function stopFlap(host: HTMLElement): void {
  clearTimeout(flaps.get(host)?.timer);
  flaps.delete(host);
}
