import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { createFocusTrap, type FocusTrap } from './focusTrap.ts';

const focused = () => document.activeElement?.id;
const focus = (id: string) => document.getElementById(id)!.focus();
const onEscape = vi.fn();
let isOnTop = true;
let trap: FocusTrap;

beforeEach(() => {
  document.body.innerHTML = `
    <button id="before">before</button>
    <div id="dialog">
      <button disabled>off</button> <button id="first">first</button>
      <input id="middle"> <a>no link</a> <button hidden>hidden</button>
      <span id="last" tabindex="0">last</span> <button tabindex="-1">skipped</button>
    </div>
    <button id="after">after</button>`;
  isOnTop = true;
  focus('before');
  const root = document.getElementById('dialog')!;
  const fallbackFocus = () => document.getElementById('after');
  trap = createFocusTrap({ root, isActive: () => isOnTop, onEscape, fallbackFocus });
  trap.activate();
});
afterEach(() => {
  trap.destroy();
  onEscape.mockClear();
});

test('Tab goes round inside, and comes in from outside', async () => {
  const stops = [];
  for (let step = 0; step < 4; step++) {
    await userEvent.keyboard('{Tab}');
    stops.push(focused());
  }
  expect(stops).toEqual(['first', 'middle', 'last', 'first']);
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}');
  expect(focused()).toBe('last');
  focus('after');
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}');
  expect(focused()).toBe('last');
});

test('Escape belongs to the dialog while nothing lies over it', async () => {
  const others = vi.fn();
  window.addEventListener('keydown', others);
  await userEvent.keyboard('{Escape}');
  expect(onEscape).toHaveBeenCalledOnce();
  expect(others).not.toHaveBeenCalled();
  isOnTop = false;
  await userEvent.keyboard('{Escape}');
  expect(onEscape).toHaveBeenCalledOnce();
  expect(others).toHaveBeenCalledOnce();
  window.removeEventListener('keydown', others);
});

test('the focus returns to where it was, else to the fallback', () => {
  focus('middle');
  trap.deactivate({ restoreFocus: true });
  expect(focused()).toBe('before');
  trap.activate();
  focus('middle');
  document.getElementById('before')!.remove();
  trap.deactivate({ restoreFocus: true });
  expect(focused()).toBe('after');
});
