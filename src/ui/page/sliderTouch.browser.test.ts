import { afterEach, expect, test, vi } from 'vitest';
import { keepSlidersWhileScrolling } from './sliderTouch.ts';

const lifetime = new AbortController();
afterEach(() => lifetime.abort());

test('a slider keeps its value when the finger on it scrolls the page, and takes the one that it is dragged to', () => {
  document.body.innerHTML = '<input type="range" value="1">';
  const slider = document.querySelector('input')!;
  const onInput = vi.fn(() => slider.value);
  slider.addEventListener('input', onInput);
  keepSlidersWhileScrolling(document, lifetime.signal);
  /** The browser moves the slider at once. */
  const touch = (value: string, end: 'pointerup' | 'pointercancel') => {
    slider.dispatchEvent(new PointerEvent('pointerdown', { pointerType: 'touch', bubbles: true }));
    slider.value = value;
    slider.dispatchEvent(new PointerEvent(end, { pointerType: 'touch', bubbles: true }));
  };

  touch('29', 'pointercancel');
  expect(slider.value).toBe('1');
  expect(onInput).toHaveReturnedWith('1');
  touch('40', 'pointerup');
  expect(slider.value).toBe('40');
});
