import { isInlineEmbed } from '../app/embedBridge.ts';
import { governorRequestRender } from '../app/renderGovernor.ts';
import type { GlobeViewer } from '../engine/globeViewer.ts';

/** Stops drawing while the page is hidden. Returns a function that stops watching. */
export function followPageVisibility(viewer: GlobeViewer, onVisible: () => void): () => void {
  function apply(): void {
    const isHidden = isPageHidden();
    viewer.useDefaultRenderLoop = !isHidden;
    if (isHidden) return;
    onVisible();
    governorRequestRender('visibility-restore');
  }
  document.addEventListener('visibilitychange', apply);
  apply();
  return () => document.removeEventListener('visibilitychange', apply);
}

/** An embedding page may hide its own document and still show the globe. */
export function isPageHidden(): boolean {
  return document.hidden && !isInlineEmbed();
}
