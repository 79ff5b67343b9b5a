import type { CesiumWidget } from '@cesium/engine';

/** The one view of the globe that everything draws on. */
export type GlobeViewer = CesiumWidget;
