import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { startChrome } from './startChrome.ts';

const welcome = { destroy: vi.fn() };
const settings = { destroy: vi.fn() };
const initializeWelcome = vi.fn(() => welcome);
const initializeSettings = vi.fn(async () => settings);
let loadingScreen: HTMLElement;
let ending: AbortController;

function start(initialRestorePromise: Promise<unknown>, untilMapShows = async () => {}) {
  const controls = { initialRestorePromise };
  const services = { controls, dataManager: {}, signal: ending.signal, untilMapShows };
  return startChrome({ loadingScreen, ...services, initializeWelcome, initializeSettings });
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.clearAllMocks();
  loadingScreen = document.createElement('div');
  ending = new AbortController();
});
afterEach(() => {
  vi.useRealTimers();
});

test('lifts the loading screen once the view stands, then greets once, then leaves no trace', async () => {
  let restored = () => {};
  const stop = start(new Promise<void>((resolve) => (restored = resolve)));
  expect(initializeSettings).toHaveBeenCalledOnce();
  await vi.advanceTimersByTimeAsync(5000);
  expect(loadingScreen.className).toBe('');
  restored();
  await vi.advanceTimersByTimeAsync(0);
  expect(loadingScreen.className).toBe('hidden');
  expect(initializeWelcome).not.toHaveBeenCalled();
  loadingScreen.dispatchEvent(new Event('transitionend'));
  await vi.advanceTimersByTimeAsync(900);
  expect(initializeWelcome).toHaveBeenCalledOnce();
  await stop();
  expect([welcome.destroy, settings.destroy].map((destroy) => destroy.mock.calls.length)).toEqual([1, 1]);
});

test('stays for a second, unless the view could not be restored, and never for long', async () => {
  start(Promise.resolve());
  await vi.advanceTimersByTimeAsync(999);
  expect(loadingScreen.className).toBe('');
  await vi.advanceTimersByTimeAsync(1);
  expect(loadingScreen.className).toBe('hidden');

  loadingScreen = document.createElement('div');
  start(Promise.reject(new Error('This link is broken.')));
  await vi.advanceTimersByTimeAsync(0);
  expect(loadingScreen.className).toBe('hidden');

  loadingScreen = document.createElement('div');
  start(new Promise(() => {}));
  await vi.advanceTimersByTimeAsync(10_000);
  expect(loadingScreen.className).toBe('hidden');
});

test('waits for something to see in the restored view, but not for ever', async () => {
  let restored = () => {};
  let shown = () => {};
  const untilMapShows = vi.fn(() => new Promise<void>((resolve) => (shown = resolve)));
  start(new Promise<void>((resolve) => (restored = resolve)), untilMapShows);
  await vi.advanceTimersByTimeAsync(3000);
  expect(untilMapShows).not.toHaveBeenCalled();
  restored();
  await vi.advanceTimersByTimeAsync(3000);
  expect(loadingScreen.className).toBe('');
  shown();
  await vi.advanceTimersByTimeAsync(0);
  expect(loadingScreen.className).toBe('hidden');

  loadingScreen = document.createElement('div');
  start(Promise.resolve(), () => new Promise(() => {}));
  await vi.advanceTimersByTimeAsync(20_000);
  expect(loadingScreen.className).toBe('hidden');
});

test('greets nobody once the page ends', async () => {
  const stop = start(Promise.resolve());
  await vi.advanceTimersByTimeAsync(1000);
  await stop();
  await vi.advanceTimersByTimeAsync(5000);
  expect(initializeWelcome).not.toHaveBeenCalled();
});
