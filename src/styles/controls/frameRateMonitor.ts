import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { listenToScene } from '../../engine/sceneEvents.ts';
import { element } from '../../lib/element.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import { isTypedIntoField } from './shortcuts.ts';

const NO_RATE = 'FPS —';

/** Counts the frames that the globe really draws, so a globe at rest reads 0. The backquote key shows and hides it. */
export function createFrameRateMonitor({ viewer }: { viewer: Pick<GlobeViewer, 'scene'> }): { destroy(): void } {
  const title = 'Rendered globe frames per second · toggle with `';
  const readout = element('span', { class: 'frame-rate-readout', title, hidden: true }, NO_RATE);
  const lifetime = new Lifetime();
  let stopSampling: (() => void) | null = null;

  function show(): void {
    let frames = 0;
    let since = performance.now();
    const stopCounting = listenToScene(viewer.scene.postRender, 'Frame rate', () => {
      frames += 1;
    });
    const timer = setInterval(() => {
      const elapsedMs = performance.now() - since;
      const isKnown = !document.hidden && elapsedMs > 0;
      readout.textContent = isKnown ? `FPS ${Math.round((frames * 1000) / elapsedMs)}` : NO_RATE;
      frames = 0;
      since += elapsedMs;
    }, 1000);
    stopSampling = () => {
      stopCounting();
      clearInterval(timer);
    };
    readout.textContent = NO_RATE;
    readout.hidden = false;
  }

  function hide(): void {
    stopSampling?.();
    stopSampling = null;
    readout.hidden = true;
  }

  document.getElementById('title-bar')?.append(readout);
  lifetime.add(() => readout.remove());
  lifetime.add(hide);
  lifetime.listen(document, 'keydown', (event) => {
    if (event.key !== '`' && event.code !== 'Backquote') return;
    if (event.defaultPrevented || event.repeat || event.isComposing || isTypedIntoField(event)) return;
    if (event.ctrlKey || event.altKey || event.metaKey || event.shiftKey) return;
    event.preventDefault();
    if (stopSampling) hide();
    else show();
  });
  return { destroy: () => lifetime.destroy() };
}
