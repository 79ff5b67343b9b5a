/**
 * A browser moves a slider as soon as a finger touches it, and leaves it there when the finger goes on to scroll the
 * page. This puts the old value back, for every slider of the page.
 */
export function keepSlidersWhileScrolling(page: Document, signal: AbortSignal): void {
  let touched: { slider: HTMLInputElement; value: string } | null = null;
  const options = { capture: true, signal };
  page.addEventListener(
    'pointerdown',
    ({ target, pointerType }) => {
      const isSlider = pointerType === 'touch' && target instanceof HTMLInputElement && target.type === 'range';
      touched = isSlider ? { slider: target, value: target.value } : null;
    },
    options,
  );
  // The browser takes the finger over when it begins to scroll.
  page.addEventListener(
    'pointercancel',
    ({ target }) => {
      const { slider, value } = touched ?? {};
      touched = null;
      if (!slider || target !== slider || slider.value === value) return;
      slider.value = value!;
      for (const type of ['input', 'change']) slider.dispatchEvent(new Event(type, { bubbles: true }));
    },
    options,
  );
}
