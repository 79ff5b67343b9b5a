import { beforeEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { RecordingMode } from './recordingMode.ts';
import markup from './safeFrame.html?raw';
import '../page/page.css';

const hud = {
  mode: 'off',
  variant: 'operator',
  get visible() {
    return this.mode === 'on';
  },
  getMode: () => hud.mode,
  setMode: (mode: string) => Object.assign(hud, { mode }),
  getVariant: () => hud.variant,
  setVariant: (variant: string) => Object.assign(hud, { variant }),
};

beforeEach(() => {
  Object.assign(hud, { mode: 'off', variant: 'operator' });
  document.body.innerHTML = `<button id="hud-toggle"></button>${markup}<header id="title-bar">Zelmora</header>`;
});

test('clears the page, shows the frame, and gives the HUD back as it was before the first take', () => {
  const syncShareState = vi.fn();
  const recording = new RecordingMode({ readHud: () => hud, syncShareState });
  const isSeen = (id: string) => document.getElementById(id)!.checkVisibility();
  const frame = () => document.getElementById('safe-frame-box')!.getBoundingClientRect();

  recording.setRecordingMode(true, { hudMode: 'full' });
  expect(hud).toMatchObject({ mode: 'on', variant: 'tactical' });
  expect(document.getElementById('hud-toggle')!.ariaPressed).toBe('true');
  expect(isSeen('title-bar')).toBe(false);
  expect(frame().width / frame().height).toBeCloseTo(16 / 9, 1);

  recording.setRecordingMode(true, { hidePanels: false, safeFrame: '9:16' });
  expect(hud.variant).toBe('minimal');
  expect(isSeen('title-bar')).toBe(true);
  expect(frame().width / frame().height).toBeCloseTo(9 / 16, 1);

  recording.destroy();
  expect(document.getElementById('hud-toggle')!.ariaPressed).toBe('false');
  expect(hud).toMatchObject({ mode: 'off', variant: 'operator' });
  expect(isSeen('safe-frame-box')).toBe(false);
  expect(syncShareState).toHaveBeenCalledTimes(3);
});

test("the frame's lines stop where the HUD writes, also on a page that changes its size", async () => {
  document.body.insertAdjacentHTML(
    'beforeend',
    '<div id="intel-hud" class="active"><div class="hud-corner" style="position: fixed; top: 9px; right: 0; width: 40px"><div>REC</div></div></div>',
  );
  const recording = new RecordingMode({ readHud: () => hud });
  recording.setRecordingMode(true);
  const frame = document.getElementById('safe-frame-overlay')!;
  for (const width of [1000, 700]) {
    await page.viewport(width, 600);
    await expect.poll(() => frame.style.clipPath).toMatch(new RegExp(`M ?${width - 46} 9 `));
  }
  recording.destroy();
});
