import { prefersReducedMotion } from '../../lib/reducedMotion.ts';

/** What a press brings may have to be fetched first, or wait for a click on the globe. */
const ANSWER_MS = 30_000;
/** A list fades out towards its end. */
const EDGE_FADE_PX = 24;
/** The part of a panel that belongs to a button in it. */
const PARTS = '.data-toggle-row, .rail-timeline, .rail-card, .panel-body > *';

/**
 * Scrolls a panel so that what a press adds to it can be seen. It ends with the next press or when the user scrolls, and
 * never follows updates of other parts.
 */
export function revealAnswers(page: Document, signal: AbortSignal): void {
  let stop = () => {};
  page.addEventListener(
    'click',
    ({ target }) => {
      const button = target instanceof Element ? target.closest<HTMLElement>('button, select, a') : null;
      const scroller = button?.closest<HTMLElement>('.panel-body');
      const part = button?.closest<HTMLElement>(PARTS);
      if (!button || !scroller || !part) return;
      stop();
      let heights = heightsIn(part);
      const observer = new ResizeObserver(() => {
        if (part.offsetHeight > heights.get(part)!) reveal(scroller, part, grownIn(part, heights), button);
        heights = heightsIn(part);
      });
      observer.observe(part);
      const timer = setTimeout(() => stop(), ANSWER_MS);
      stop = () => {
        observer.disconnect();
        clearTimeout(timer);
      };
    },
    { capture: true, signal },
  );
  for (const type of ['wheel', 'touchmove', 'keydown']) {
    page.addEventListener(
      type,
      ({ target }) => {
        if (target instanceof Element && target.closest('.panel-body')) stop();
      },
      { capture: true, passive: true, signal },
    );
  }
  signal.addEventListener('abort', () => stop());
}

function heightsIn(part: HTMLElement): ReadonlyMap<Element, number> {
  return new Map([part, ...part.querySelectorAll<HTMLElement>('*')].map((each) => [each, each.offsetHeight]));
}

/** The lowest thing that is new or longer than before: a part can be long, and one more line in it is no reason to leap. */
function grownIn(part: HTMLElement, heights: ReadonlyMap<Element, number>): HTMLElement {
  let grown = part;
  while (heights.get(grown)) {
    const children = [...grown.children] as HTMLElement[];
    const child = children.findLast((each) => each.offsetHeight > (heights.get(each) ?? 0));
    if (!child) break;
    grown = child;
  }
  return grown;
}

/** As far as needed for the end of the answer, but the pressed button stays in sight, with what its part says above it. */
function reveal(scroller: HTMLElement, part: HTMLElement, answer: HTMLElement, button: HTMLElement): void {
  const view = scroller.getBoundingClientRect();
  // A heading that stays at the top covers what lies under it.
  const headingPx = Number.parseFloat(getComputedStyle(scroller).scrollPaddingTop) || 0;
  const partTop = part.getBoundingClientRect().top;
  const pressedTop = (button.isConnected ? button : answer).getBoundingClientRect().top;
  const keepsTop = partTop >= view.top - 1 && pressedTop - partTop < view.height / 2;
  const start = (keepsTop ? partTop : pressedTop) - view.top - headingPx;
  const hidden = answer.getBoundingClientRect().bottom - view.bottom + EDGE_FADE_PX;
  const top = Math.min(hidden, start);
  if (top > 0) scroller.scrollBy({ top, behavior: prefersReducedMotion() ? 'instant' : 'smooth' });
}
