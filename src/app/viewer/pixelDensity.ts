import type { GlobeViewer } from '../../engine/globeViewer.ts';

/** As many as a laptop's dense screen has. Beyond that, sharper pictures cost more frames than they are worth. */
const MAX_PIXELS = 6_000_000;

/**
 * Draws the globe at the screen's own density, also after the window has moved to another screen or the page was
 * zoomed, within a bounded number of pixels. Returns a function that undoes it.
 */
export function installPixelDensity(viewer: GlobeViewer, { mostPixels = MAX_PIXELS } = {}): () => void {
  const removal = new AbortController();
  viewer.useBrowserRecommendedResolution = false;

  const adapt = () => {
    const { clientWidth, clientHeight } = viewer.canvas;
    const pixels = clientWidth * clientHeight * devicePixelRatio ** 2;
    viewer.resolutionScale = pixels > mostPixels ? Math.sqrt(mostPixels / pixels) : 1;
  };
  const watchDensity = () => {
    const options = { once: true, signal: removal.signal };
    matchMedia(`(resolution: ${devicePixelRatio}dppx)`).addEventListener(
      'change',
      () => {
        adapt();
        watchDensity();
      },
      options,
    );
  };
  const size = new ResizeObserver(adapt);
  size.observe(viewer.canvas);
  watchDensity();
  adapt();
  return () => {
    removal.abort();
    size.disconnect();
  };
}
