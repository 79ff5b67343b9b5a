import { isInlineEmbed } from '../app/embedBridge.ts';
import { governorRequestRender } from '../app/renderGovernor.ts';
import type { GlobeViewer } from '../engine/globeViewer.ts';

/** Stops drawing while nobody can see the page. Returns how to stop watching. */
export function followPageVisibility(viewer: GlobeViewer, onVisible: () => void): () => void {
  function apply(): void {
    // An embedding page may hide its own document and still show the globe.
    const isHidden = document.hidden && !isInlineEmbed();
    viewer.useDefaultRenderLoop = !isHidden;
    if (isHidden) return;
    onVisible();
    governorRequestRender('visibility-restore');
  }
  document.addEventListener('visibilitychange', apply);
  apply();
  return () => document.removeEventListener('visibilitychange', apply);
}
