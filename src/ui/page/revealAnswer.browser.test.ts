import { afterEach, expect, test, vi } from 'vitest';
import { revealAnswers } from './revealAnswer.ts';

const lifetime = new AbortController();
afterEach(() => {
  lifetime.abort();
  vi.restoreAllMocks();
});

test('scrolls to what a press brings, but not to what comes by itself', async () => {
  // With less motion it scrolls at once.
  vi.spyOn(window, 'matchMedia').mockReturnValue({ matches: true } as MediaQueryList);
  document.body.innerHTML = `<div class="panel-body" style="height: 200px; overflow: auto">
    ${'<div class="data-toggle-row" style="flex: none"><button>ON</button><p></p></div>'.repeat(20)}</div>`;
  const body = document.querySelector<HTMLElement>('.panel-body')!;
  const rows = [...document.querySelectorAll<HTMLElement>('.data-toggle-row')];
  const grow = async (row: HTMLElement, height: number) => {
    row.querySelector('p')!.style.height = `${height}px`;
    // The page hears of new sizes at the end of a frame.
    for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame);
  };
  revealAnswers(document, lifetime.signal);

  await grow(rows[2]!, 150);
  expect(body.scrollTop).toBe(0);
  rows[2]!.querySelector('button')!.click();
  await grow(rows[2]!, 160);
  expect(rows[2]!.getBoundingClientRect().bottom).toBeLessThanOrEqual(body.getBoundingClientRect().bottom + 1);
  // Of an answer that doesn't fit, the pressed button and what stands above it stay in sight, below a heading.
  body.scrollTop = 0;
  rows[2]!.style.paddingTop = '40px';
  body.style.scrollPaddingTop = '30px';
  await grow(rows[2]!, 900);
  const { top } = rows[2]!.getBoundingClientRect();
  expect(Math.abs(top - body.getBoundingClientRect().top - 30)).toBeLessThan(3);

  body.dispatchEvent(new WheelEvent('wheel', { bubbles: true }));
  body.scrollTop = 0;
  await grow(rows[2]!, 950);
  expect(body.scrollTop).toBe(0);

  await grow(rows[2]!, 0);
  rows[2]!.style.paddingBottom = '900px';
  rows[2]!.querySelector('button')!.click();
  await grow(rows[2]!, 20);
  expect(body.scrollTop, 'one more line in a long part').toBe(0);

  // A part whose top is out of view already needn't keep it.
  const row = rows[5]!;
  body.style.scrollPaddingTop = '';
  row.style.paddingTop = '60px';
  body.scrollTop = row.getBoundingClientRect().top - body.getBoundingClientRect().top + 10;
  row.querySelector('button')!.click();
  await grow(row, 130);
  expect(row.getBoundingClientRect().bottom).toBeLessThanOrEqual(body.getBoundingClientRect().bottom + 1);
});
