import { createGlobeViewer } from '../../app/viewer/createViewer.ts';
import type { GlobeViewer } from '../globeViewer.ts';

/**
 * The page's own globe, alone in the top left corner of the page. Small and without smooth edges and air, since the
 * processor draws it.
 */
export function createTestGlobe({ width = 300, height = 200 } = {}): GlobeViewer {
  document.body.innerHTML = `
    <div id="globe" style="position: absolute; inset: 0 auto auto 0; width: ${width}px; height: ${height}px"></div>
    <div id="credits"></div>`;
  const viewer = createGlobeViewer({
    container: document.querySelector<HTMLElement>('#globe')!,
    creditContainer: document.querySelector<HTMLElement>('#credits')!,
  });
  viewer.scene.msaaSamples = 1;
  viewer.scene.skyAtmosphere!.show = false;
  return viewer;
}

/** Asks for so many frames, and waits until they are drawn. */
export async function drawnFrames({ scene }: GlobeViewer, count = 1): Promise<void> {
  for (let i = 0; i < count; i++) {
    await new Promise<void>((resolve) => {
      const remove = scene.postRender.addEventListener(() => {
        remove();
        resolve();
      });
      scene.requestRender();
    });
  }
}
