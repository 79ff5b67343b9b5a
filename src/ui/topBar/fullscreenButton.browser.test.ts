import { expect, test, vi } from 'vitest';
import { wireFullscreenButton } from './fullscreenButton.ts';
import markup from './topBar.html?raw';

test('fills the screen by the body where the page itself is refused, once for each press', async () => {
  document.body.innerHTML = markup;
  const button = document.getElementById('fullscreen-view-btn')!;
  const refused = vi.spyOn(document.documentElement, 'requestFullscreen').mockRejectedValue(new TypeError('refused'));
  const filled = vi.spyOn(document.body, 'requestFullscreen').mockResolvedValue();
  const keys = vi.fn();
  window.addEventListener('keydown', keys);
  wireFullscreenButton();
  wireFullscreenButton();
  button.click();
  await vi.waitFor(() => expect(filled).toHaveBeenCalledOnce());
  expect(refused).toHaveBeenCalledOnce();
  expect(keys.mock.calls.every(([{ key }]) => key === 'F11')).toBe(true);

  vi.spyOn(document, 'fullscreenElement', 'get').mockReturnValue(document.body);
  document.dispatchEvent(new Event('fullscreenchange'));
  expect(button).toMatchObject({ ariaPressed: 'true', title: 'Exit full screen view in browser (F11)' });
  expect(button.textContent).toBe('fullscreen_exit');
  window.removeEventListener('keydown', keys);
  vi.restoreAllMocks();
});

test('is hidden where no page can fill the screen', () => {
  document.body.innerHTML = markup;
  vi.spyOn(document, 'fullscreenEnabled', 'get').mockReturnValue(undefined as unknown as boolean); // as on an iPhone
  wireFullscreenButton();
  expect(document.getElementById('fullscreen-view-btn')!.hidden).toBe(true);
  vi.restoreAllMocks();
});
