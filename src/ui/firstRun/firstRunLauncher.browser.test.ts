import { afterEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { safeStorage } from '../../lib/storage.ts';
import '../page/page.css';
import markup from './firstRunLauncher.html?raw';
import { type FirstRunLauncher, type FirstRunOptions, initFirstRunLauncher } from './firstRunLauncher.ts';

let launcher: FirstRunLauncher | null = null;
afterEach(() => {
  launcher?.destroy();
  localStorage.clear();
  sessionStorage.clear();
});

function open({ hasShareState = false, ...options }: Partial<FirstRunOptions> & { hasShareState?: boolean } = {}) {
  launcher?.destroy();
  document.body.innerHTML = markup;
  launcher = initFirstRunLauncher({
    controls: {
      hasShareState,
      setContextMode: async () => ({ ok: true }),
      setPanelCollapsed() {},
      resetToGlobeView: async () => {},
    },
    dataManager: { setEnabled: async (id) => id !== 'earthquakes' },
    search: '',
    ...options,
  });
  return launcher;
}

const find = (selector: string) => document.querySelector<HTMLInputElement>(selector)!;
const untilShown = () => vi.waitFor(() => expect(launcher?.isTopmost()).toBe(true));

test('Escape keeps it away for the session, the box for good; the URL can force or skip it', async () => {
  open();
  await untilShown();
  // Reloaded, when the page has written its view into the address.
  open({ hasShareState: true });
  await untilShown();
  await userEvent.keyboard('{Escape}');
  expect(open()).toBeNull();
  sessionStorage.clear();
  expect(open({ search: '?welcome=0' })).toBeNull();
  open();
  find('[data-first-run-suppress]').click();
  expect(open()).toBeNull();
  open({ search: '?welcome=1' })!.dismiss();
  expect(open({ search: '?welcome=1', hasShareState: true })).toBeNull();
});

test('it waits for the clean view to end, and stays open to tell what failed', async () => {
  document.body.classList.add('ui-clean-view');
  open({ storage: safeStorage(() => null as never) });
  expect(find('#first-run-launcher').hidden).toBe(true);
  document.body.classList.remove('ui-clean-view');
  await untilShown();

  const status = () => find('[data-first-run-status]').textContent;
  find('[data-first-run-choice="environmental"]').click();
  await expect.poll(status).toBe('Could not open that mission (earthquakes). Retry or explore manually.');
  find('[data-first-run-suppress]').click();
  expect([find('[data-first-run-suppress]').checked, status()]).toEqual([
    false,
    expect.stringContaining('blocking storage'),
  ]);
  find('[data-first-run-choice="explore"]').click();
  await expect.poll(() => find('#first-run-launcher')).toBeNull();
});
