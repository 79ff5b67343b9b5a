import { expect, test, vi } from 'vitest';
import { createSwipeSlider } from './swipeSlider.ts';

test('follows the pointer and the keys, and gives the scene its split back', () => {
  const scene = { splitPosition: 0.1 };
  const onChange = vi.fn();
  const slider = createSwipeSlider({ scene, onChange, cssProperty: '--split', getViewportWidth: () => 1200 });
  const handle = document.querySelector('[role=slider]')!;
  const point = (type: string, clientX: number, button = 0) =>
    handle.dispatchEvent(new PointerEvent(type, { clientX, button }));

  point('pointerdown', 900, 2);
  point('pointermove', 900);
  expect(scene.splitPosition).toBe(0.5);

  point('pointerdown', 600);
  point('pointermove', 300);
  point('pointerup', 300);
  point('pointermove', 0);
  expect(handle.ariaValueText).toBe('A 25 percent, B 75 percent');
  expect(document.documentElement.style.getPropertyValue('--split')).toBe('25%');

  expect([slider.setValue(0.98), slider.setValue(0.98)]).toEqual([true, false]);
  for (const key of ['ArrowRight', 'End', 'Home', 'ArrowLeft', 'x']) {
    handle.dispatchEvent(new KeyboardEvent('keydown', { key, shiftKey: true }));
  }
  expect(onChange.mock.calls.flat()).toEqual([0.25, 1, 0]);

  slider.destroy();
  expect([slider.setValue(0.7), scene.splitPosition, handle.isConnected]).toEqual([false, 0.1, false]);
});
