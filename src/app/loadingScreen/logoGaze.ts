/** How far the globe may lean, in the logo's own drawing units. */
const MAX_OFFSET = 34;
/** The pointer's distance from the logo's centre at which the globe leans all the way. */
const FULL_GAZE_PX = 320;
const EASING_PER_FRAME = 0.2;
const SNAP_WITHIN = 0.08;

interface Offset {
  x: number;
  y: number;
}

interface Gaze {
  readonly element: Element;
  /** The logo's globe and its cage, once the picture is loaded. */
  parts: readonly Element[];
  readonly offset: Offset;
  target: Offset;
}

/** Lets the globe in every `data-logo-gaze` element lean towards the pointer, until the returned function is called. */
export function startLogoGaze(document: Document): () => void {
  const window = document.defaultView;
  const gazes = [...document.querySelectorAll('[data-logo-gaze]')].map(
    (element): Gaze => ({ element, parts: [], offset: { x: 0, y: 0 }, target: { x: 0, y: 0 } }),
  );
  if (!window || gazes.length === 0) return () => {};

  const stop = new AbortController();
  const { signal } = stop;
  const lessMotion = window.matchMedia('(prefers-reduced-motion: reduce)');
  let frame = 0;

  function look(targetOf: (gaze: Gaze) => Offset): void {
    for (const gaze of gazes) gaze.target = targetOf(gaze);
    frame ||= window!.requestAnimationFrame(lean);
  }

  function lean(): void {
    const stillMoving = gazes.map(step).includes(true);
    frame = stillMoving ? window!.requestAnimationFrame(lean) : 0;
  }

  const rest = () => look(() => ({ x: 0, y: 0 }));
  window.addEventListener('blur', rest, { signal });
  document.documentElement.addEventListener('pointerleave', rest, { signal });
  window.addEventListener(
    'pointermove',
    ({ clientX, clientY, pointerType }) => {
      if (lessMotion.matches || pointerType === 'touch') return;
      look(({ element }) => logoGazeOffset(clientX, clientY, element.getBoundingClientRect()));
    },
    { signal, passive: true },
  );
  if (!lessMotion.matches) {
    // Without the picture, the logo that came with the page stays and keeps still.
    loadLogo(gazes, signal).catch(() => {});
  }

  return () => {
    stop.abort();
    window.cancelAnimationFrame(frame);
  };
}

/** Where the globe leans for a pointer at a place on the page. */
export function logoGazeOffset(
  x: number,
  y: number,
  rect: Pick<DOMRectReadOnly, 'left' | 'top' | 'width' | 'height'>,
  largest = MAX_OFFSET,
): Offset {
  const dx = x - (rect.left + rect.width / 2);
  const dy = y - (rect.top + rect.height / 2);
  const distance = Math.hypot(dx, dy);
  const usable = Number.isFinite(distance + largest) && rect.width > 0 && rect.height > 0 && largest >= 0;
  if (!usable || distance === 0) return { x: 0, y: 0 };
  const length = largest * Math.min(distance / FULL_GAZE_PX, 1);
  return { x: (dx / distance) * length, y: (dy / distance) * length };
}

async function loadLogo(gazes: readonly Gaze[], signal: AbortSignal): Promise<void> {
  const response = await fetch(gazes[0]!.element.getAttribute('data-logo-src') || '/logo.svg', { signal });
  if (!response.ok) return;
  const picture = new DOMParser().parseFromString(await response.text(), 'image/svg+xml');
  if (signal.aborted || picture.querySelector('parsererror')) return;

  for (const gaze of gazes) {
    const logo = gaze.element.ownerDocument.importNode(picture.documentElement, true);
    logo.querySelector('title')?.remove();
    logo.removeAttribute('role');
    logo.removeAttribute('aria-labelledby');
    logo.setAttribute('aria-hidden', 'true');
    logo.setAttribute('focusable', 'false');
    gaze.parts = [...logo.querySelectorAll('#globe, #globe_cage')];
    show(gaze);
    gaze.element.replaceChildren(logo);
  }
}

/** Moves a globe some of the way to its target; tells whether it has yet to arrive. */
function step(gaze: Gaze): boolean {
  const { offset, target } = gaze;
  const dx = target.x - offset.x;
  const dy = target.y - offset.y;
  const arrives = Math.max(Math.abs(dx), Math.abs(dy)) <= SNAP_WITHIN;
  offset.x = arrives ? target.x : offset.x + dx * EASING_PER_FRAME;
  offset.y = arrives ? target.y : offset.y + dy * EASING_PER_FRAME;
  show(gaze);
  return !arrives;
}

function show({ parts, offset }: Gaze): void {
  for (const part of parts) {
    part.setAttribute('transform', `translate(${offset.x.toFixed(2)} ${offset.y.toFixed(2)})`);
  }
}
