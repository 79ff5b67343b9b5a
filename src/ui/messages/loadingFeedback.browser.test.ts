import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { LoadingFeedback } from './loadingFeedback.ts';
import markup from './messages.html?raw';
import { cancelSplitFlap, setSplitFlapText } from './splitFlap.ts';
import '../page/page.css';

const traffic = { id: 'traffic', name: 'Street Traffic', enabled: true, lifecycleState: 'enabled' };
let stats: Record<string, unknown>;
let feedback: LoadingFeedback;

const element = (id: string) => document.getElementById(id)!;

beforeEach(() => {
  document.body.innerHTML = markup;
  stats = { count: 0, loading: false };
  feedback = new LoadingFeedback({ readLayers: () => [{ ...traffic, stats }] as never });
});

afterEach(() => feedback.destroy());

test('notices by itself that a layer loads, and when it is done', async () => {
  stats = { count: 0, loading: true, loadingLabel: 'roads 3/9' };
  await vi.waitFor(() => expect(element('global-loading-label').textContent).toContain('LOADING LIVE DATA'));
  expect(element('traffic-sync-chip').innerHTML).toContain('roads 3/9');
  expect(element('traffic-sync-chip').classList).toContain('visible');
  stats = { count: 9, loading: false };
  await vi.waitFor(() => expect(element('global-loading-status').dataset.state).toBe('complete'));
  await vi.waitFor(() => expect(element('global-loading-status').hidden).toBe(true));
  expect(element('traffic-sync-chip').classList).not.toContain('visible');
});

test('shows the roads for a moment after a jump to another city', () => {
  stats = { count: 9, loadingLabel: 'roads synced' };
  feedback.updateTrafficSyncChip(true, 1000);
  expect(element('traffic-sync-chip').classList).toContain('visible');
  feedback.updateTrafficSyncChip(false, 2499);
  expect(element('traffic-sync-chip').classList).toContain('visible');
  feedback.updateTrafficSyncChip(false, 2500);
  expect(element('traffic-sync-chip').classList).not.toContain('visible');
});

test('a newer toast gets its full time', () => {
  vi.useFakeTimers();
  feedback.showToast('Link copied!');
  vi.advanceTimersByTime(1500);
  feedback.showToast('North up');
  vi.advanceTimersByTime(1999);
  expect(element('toast').className).toContain('visible');
  vi.advanceTimersByTime(1);
  expect(element('toast').className).not.toContain('visible');
  vi.useRealTimers();
});

test('a label holds its new text at once, and nothing but that after it turned', async () => {
  const label = element('toast');
  label.textContent = 'LOADING';
  expect(setSplitFlapText(label, 'LOADED')).toBe(false); // nobody sees it
  label.classList.add('visible');
  await vi.waitFor(() => expect(getComputedStyle(label).opacity).toBe('1'));
  expect(setSplitFlapText(label, 'FAILED')).toBe(true);
  expect(label.querySelector('.zlm-flap-text')!.textContent).toBe('FAILED');
  expect(label.querySelectorAll('.zlm-flap-cell')).toHaveLength(6);
  expect(setSplitFlapText(label, 'FAILED')).toBe(false);
  await vi.waitFor(() => expect(label.textContent).toBe('FAILED'));
  setSplitFlapText(label, 'READY');
  cancelSplitFlap(label);
  expect(label.textContent).toBe('READY');
  expect(label.style.width).toBe('');
});
