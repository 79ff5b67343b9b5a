import { afterAll, expect, test, vi } from 'vitest';
import { PAGE_ADDRESSES } from '../../contract/pageAddresses.ts';
import { pageMarkup } from '../ui/page/testing/testPage.ts';

afterAll(() => vi.restoreAllMocks());

const nobody = Object.fromEntries(Object.keys(PAGE_ADDRESSES).map((name) => [name, 'http://127.0.0.1:9']));
const environment = `<script type="application/json" id="zlm-env">${JSON.stringify({ addresses: nobody })}</script>`;

test('a destroyed application leaves nothing running, however often one starts', { timeout: 120_000 }, async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const frames = vi.spyOn(window, 'requestAnimationFrame');
  for (let round = 0; round < 3; round++) {
    document.body.innerHTML = environment + pageMarkup;
    // A page holds one application for good, so each round takes the module anew.
    const address = `./standaloneApplication.ts?round=${round}`;
    const module: typeof import('./standaloneApplication.ts') = await import(/* @vite-ignore */ address);
    const application = module.createStandaloneApplication();
    const { scene } = await application.start();
    expect(window.__zelmora?.viewer).toBe(scene.viewer);
    expect(() => module.createStandaloneApplication()).toThrow('already owns this page');
    await application.destroy();
    expect(window.__zelmora).toBeUndefined();
    expect(document.querySelector('canvas:not(#cctv-video), #globe-credits, #key-setup')).toBeNull();
  }
  frames.mockClear();
  await new Promise((resolve) => setTimeout(resolve, 1500));
  expect(frames).not.toHaveBeenCalled();
});
