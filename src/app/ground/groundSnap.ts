import type { Cartesian3 } from '@cesium/engine';
import type { GlobeViewer } from '../../engine/globeViewer.ts';

/** Holds objects exactly on the surface that is shown. */
export interface GroundSnap {
  /** Metres above the ellipsoid; null while unknown. `excluded` names what doesn't count as ground. */
  heightFor(
    viewer: GlobeViewer,
    key: string,
    position: Cartesian3,
    excluded?: () => readonly object[] | undefined,
  ): number | null;
  forget(key: string): void;
  clear(): void;
}
