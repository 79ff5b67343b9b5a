import { clamp } from '../../lib/clamp.ts';
import './swipeSlider.css';

const KEY_STEP = 0.01;
const SHIFT_KEY_STEP = 0.05;

export interface SwipeSliderOptions {
  /** Its split position follows the divider, and is put back when the divider is destroyed. */
  scene?: { splitPosition: number } | null;
  /** 0 is the left edge, 1 the right edge. */
  initialValue?: number;
  id?: string;
  handleClass?: string;
  /** A custom property of the page that receives the position as a percentage. */
  cssProperty?: string;
  beforeLabel?: string;
  afterLabel?: string;
  beforeTitle?: string;
  afterTitle?: string;
  ariaLabel?: string;
  /** What a screen reader says, from the whole percentages of the two sides. */
  formatValueText?: (left: number, right: number) => string;
  getViewportWidth?: () => number;
  /** Called when the user moves the divider, but not for `setValue`. */
  onChange?: (position: number) => void;
  requestRender?: () => void;
}

export interface SplitControl {
  getValue(): number;
  /** True when the position changed. */
  setValue(value: number): boolean;
  setVisible(visible: boolean): void;
  destroy(): void;
}

/** A vertical line over the globe that cuts two imagery layers apart, moved by pointer or keyboard. */
export function createSwipeSlider({
  scene,
  initialValue = 0.5,
  cssProperty,
  formatValueText = (left, right) => `A ${left} percent, B ${right} percent`,
  getViewportWidth = () => document.documentElement.clientWidth || window.innerWidth,
  onChange,
  requestRender,
  ...look
}: SwipeSliderOptions = {}): SplitControl {
  const { line, handle } = buildElements(look);
  const sceneSplitBefore = scene?.splitPosition;
  const listening = new AbortController();
  const { signal } = listening;
  let position = Number.NaN;
  let dragPointerId: number | null = null;

  function apply(value: number): boolean {
    const next = clamp(Number(value) || 0, 0, 1);
    if (scene) scene.splitPosition = next;
    if (next === position) return false;
    position = next;
    line.style.left = `${next * 100}%`;
    if (cssProperty) document.documentElement.style.setProperty(cssProperty, `${next * 100}%`);
    const percent = Math.round(next * 100);
    handle.setAttribute('aria-valuenow', String(percent));
    handle.setAttribute('aria-valuetext', formatValueText(percent, 100 - percent));
    return true;
  }

  function setValue(value: number): boolean {
    if (signal.aborted || !apply(value)) return false;
    requestRender?.();
    return true;
  }

  function move(event: Event, value: number): void {
    event.preventDefault();
    if (Number.isFinite(value) && setValue(value)) onChange?.(position);
  }

  function followPointer(event: PointerEvent): void {
    if (event.pointerId === dragPointerId) move(event, event.clientX / getViewportWidth());
  }

  function startDrag(event: PointerEvent): void {
    if (event.button !== 0) return;
    dragPointerId = event.pointerId;
    if (event.isTrusted) handle.setPointerCapture(event.pointerId);
    followPointer(event);
  }

  // The browser releases the capture by itself, also when the handle is removed.
  function endDrag(event: PointerEvent): void {
    if (event.pointerId === dragPointerId) dragPointerId = null;
  }

  function onKey(event: KeyboardEvent): void {
    const step = event.shiftKey ? SHIFT_KEY_STEP : KEY_STEP;
    const target = { Home: 0, End: 1, ArrowLeft: position - step, ArrowRight: position + step }[event.key];
    if (target !== undefined) move(event, target);
  }

  handle.addEventListener('pointerdown', startDrag, { signal });
  handle.addEventListener('pointermove', followPointer, { signal });
  handle.addEventListener('pointerup', endDrag, { signal });
  handle.addEventListener('pointercancel', endDrag, { signal });
  handle.addEventListener('keydown', onKey, { signal });
  document.body.append(line);
  apply(initialValue);

  return {
    getValue: () => position,
    setValue,
    setVisible(visible) {
      line.hidden = !visible;
    },
    destroy() {
      if (signal.aborted) return;
      listening.abort();
      line.remove();
      if (cssProperty) document.documentElement.style.removeProperty(cssProperty);
      if (scene && sceneSplitBefore !== undefined) scene.splitPosition = sceneSplitBefore;
    },
  };
}

function buildElements({ id, handleClass, ariaLabel, ...sides }: SwipeSliderOptions) {
  const side = (className: string, textContent: string, title = '') =>
    Object.assign(document.createElement('span'), { className, textContent, title });
  const handle = Object.assign(document.createElement('button'), {
    type: 'button',
    className: `swipe-handle ${handleClass ?? ''}`.trim(),
    textContent: '↔',
    role: 'slider',
    ariaLabel: ariaLabel ?? null,
    ariaValueMin: '0',
    ariaValueMax: '100',
    ariaOrientation: 'horizontal',
  });
  const line = Object.assign(document.createElement('div'), { className: 'swipe-line' });
  if (id) line.id = id;
  line.append(
    side('before', sides.beforeLabel ?? 'A', sides.beforeTitle),
    handle,
    side('after', sides.afterLabel ?? 'B', sides.afterTitle),
  );
  return { line, handle };
}
