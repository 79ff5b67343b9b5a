import { afterEach, expect, test, vi } from 'vitest';
import { logoGazeOffset, startLogoGaze } from './logoGaze.ts';

let stop = () => {};

function showLogo(): HTMLElement {
  document.body.innerHTML = '<div data-logo-gaze style="position:fixed;left:0;top:0;width:100px;height:100px">Z</div>';
  stop = startLogoGaze(document);
  return document.querySelector<HTMLElement>('[data-logo-gaze]')!;
}

function movePointer(clientX: number, pointerType = 'mouse'): void {
  window.dispatchEvent(new PointerEvent('pointermove', { clientX, clientY: 50, pointerType }));
}

const nextFrames = () => new Promise((resolve) => setTimeout(resolve, 60));

afterEach(() => {
  stop();
  vi.restoreAllMocks();
});

test('the lean grows with the distance, up to its limit', () => {
  const rect = new DOMRect(100, 100, 80, 80);
  expect(logoGazeOffset(300, 140, rect)).toEqual({ x: 17, y: 0 });
  expect(logoGazeOffset(780, 140, rect)).toEqual({ x: 34, y: 0 });
  expect(logoGazeOffset(140, 140, rect)).toEqual({ x: 0, y: 0 });
  expect(logoGazeOffset(300, Number.NaN, rect)).toEqual({ x: 0, y: 0 });
  expect(logoGazeOffset(300, 140, new DOMRect(100, 100, 0, 80))).toEqual({ x: 0, y: 0 });
});

test('the globe follows the pointer, not a finger, and comes to rest when the pointer leaves', async () => {
  // A busy machine can take a second for each frame, and coming to rest takes dozens.
  vi.spyOn(window, 'requestAnimationFrame').mockImplementation((step) => window.setTimeout(step));
  const logo = showLogo();
  await vi.waitFor(() => expect(logo.querySelector('svg #globe_cage')).not.toBeNull());
  const lean = () => logo.querySelector('#globe')!.getAttribute('transform');
  expect(logo.textContent!.trim()).toBe('');

  movePointer(210);
  await vi.waitFor(() => expect(lean()).toBe('translate(17.00 0.00)'));
  movePointer(5000, 'touch');
  await nextFrames();
  expect(lean()).toBe('translate(17.00 0.00)');
  document.documentElement.dispatchEvent(new PointerEvent('pointerleave'));
  await vi.waitFor(() => expect(lean()).toBe('translate(0.00 0.00)'));
});

test('the logo that came with the page stays where no picture can be had', async () => {
  const fetched = vi.spyOn(window, 'fetch').mockResolvedValue(new Response('<html>not a picture'));
  const logo = showLogo();
  await vi.waitFor(() => expect(fetched).toHaveResolved());
  await nextFrames();
  expect(logo.textContent).toBe('Z');
});

test('nothing is loaded or moved for those who want less motion', async () => {
  vi.spyOn(window, 'matchMedia').mockReturnValue({ matches: true } as MediaQueryList);
  const fetched = vi.spyOn(window, 'fetch');
  const frames = vi.spyOn(window, 'requestAnimationFrame');
  showLogo();
  movePointer(210);
  expect(fetched).not.toHaveBeenCalled();
  expect(frames).not.toHaveBeenCalled();
});
