import { expect, onTestFinished, test, vi } from 'vitest';
import { Lifetime } from '../../lib/lifetime.ts';
import type { RealtimeVoiceController } from '../voiceController.ts';
import { PushToTalk } from './pushToTalk.ts';

test('holding Space in a call that a click began leaves its button, which the release would press', () => {
  vi.useFakeTimers();
  class Button extends EventTarget {
    blur = vi.fn();
    closest = (selector: string) => (selector.startsWith('button') ? this : null);
  }
  const button = new Button();
  const page = Object.assign(new EventTarget(), { activeElement: button, hasFocus: () => true });
  vi.stubGlobal('Element', Button);
  vi.stubGlobal('HTMLCanvasElement', class {});
  vi.stubGlobal('window', new EventTarget());
  vi.stubGlobal('document', page);
  onTestFinished(() => {
    vi.unstubAllGlobals();
    vi.useRealTimers();
  });
  const call = { isActive: () => true } as unknown as RealtimeVoiceController;
  new PushToTalk(call).bindPushToTalkShortcut(new Lifetime());
  page.dispatchEvent(Object.assign(new Event('keydown'), { code: 'Space' }));
  vi.advanceTimersByTime(400);
  expect(button.blur).not.toHaveBeenCalled();
  vi.advanceTimersByTime(100);
  expect(button.blur).toHaveBeenCalled();
});
