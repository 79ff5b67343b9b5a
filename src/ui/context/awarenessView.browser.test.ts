import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import type { GlobalContextLayer } from '../../layers/globalContext/globalContextLayer.ts';
import { createAwarenessView } from './awarenessView.ts';

const turn = vi.hoisted(() => vi.fn());
vi.mock('./cohortPages.ts', () => ({ createCohortPages: () => ({ turn, reset() {} }) }));
vi.mock('./awarenessPanel.ts', () => ({ createAwarenessPanel: () => () => {} }));
vi.mock('./compass.ts', () => ({ createCompass: () => ({ update() {}, destroy() {} }) }));

test('the list keeps its page while the pointer is on it', async () => {
  document.body.innerHTML =
    '<p>elsewhere</p><aside><div class="military-awareness-rows"><button>UAL1</button></div></aside>';
  const setTimer = vi.spyOn(globalThis, 'setInterval');
  const layer = {
    getContextSnapshot: () => ({ cohorts: [], subject: {} }),
    isOn: () => true,
    subscribe(render: () => void) {
      render();
      return () => {};
    },
  } as unknown as GlobalContextLayer;
  const view = createAwarenessView({ viewer: {} as GlobeViewer, layer, panel: document.querySelector('aside')! });
  const turnPages = setTimer.mock.calls.find(([, everyMs]) => everyMs === 10_000)![0] as () => void;
  await userEvent.hover(document.querySelector('button')!);
  turnPages();
  expect(turn).not.toHaveBeenCalled();
  await userEvent.hover(document.querySelector('p')!);
  turnPages();
  expect(turn).toHaveBeenCalledOnce();
  view.destroy();
  vi.restoreAllMocks();
});
