import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import markup from '/src/ui/cockpit/cockpit.html?raw';
import { Lifetime } from '../../../lib/lifetime.ts';
import { BriefingPages } from './briefingPages.ts';

test('cycles though the pressed button keeps the focus', async () => {
  document.body.innerHTML = markup;
  const elsewhere = document.createElement('button');
  elsewhere.textContent = 'elsewhere';
  document.body.replaceChildren(elsewhere, document.getElementById('cockpit-signal-stream')!);
  const lifetime = new Lifetime();
  const timeout = vi.spyOn(lifetime, 'timeout');
  new BriefingPages({ lifetime, isInSight: () => true, onResize() {} });
  const button = document.getElementById('cockpit-brief-auto')!;
  await userEvent.click(button);
  await userEvent.hover(elsewhere);
  expect(document.activeElement).toBe(button);
  timeout.mock.calls.at(-1)![0]();
  expect(document.getElementById('cockpit-brief-position')!.textContent).toBe('2 / 3');
  lifetime.destroy();
});
