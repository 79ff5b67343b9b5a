import { Cartesian3, Color } from '@cesium/engine';
import type { LayerServices } from '../../../data/layerServices.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import type { OrbitRings } from './orbitRings.ts';
import type { SatelliteCatalog } from './satelliteCatalog.ts';
import { pointStyleFor } from './satelliteClasses.ts';
import type { SatelliteTracking } from './satelliteTracking.ts';

const SAT_PROPAGATION_INTERVAL_MS = 1_000;
const TRACKED_PROPAGATION_INTERVAL_MS = 200;
const ORBIT_RING_ROTATION_INTERVAL_MS = 1_000;
const FOCUS_INTERVAL_MS = 80;

export interface SatelliteTickOptions extends Pick<LayerServices, 'focus'> {
  catalog: SatelliteCatalog;
  rings: OrbitRings;
  tracking: SatelliteTracking;
  now: () => number;
}

/** What the layer does before each frame. Each job has its own pace, and what is hidden costs nothing. */
export function createSatelliteTick({ catalog, rings, tracking, focus, now }: SatelliteTickOptions) {
  const lastMs = { core: 0, rings: 0, focus: 0 };
  const date = new Date();
  const color = new Color();
  let dimmedCount = 0;

  function isDue(job: keyof typeof lastMs, nowMs: number, intervalMs: number): boolean {
    if (Math.abs(nowMs - lastMs[job]) < intervalMs) return false;
    lastMs[job] = nowMs;
    return true;
  }

  /** Dims the points that lie over the followed subject, and brings the others back. */
  function dimPoints({ scene, camera }: GlobeViewer, nowMs: number): void {
    const target = focus.getFocusTarget();
    if (!focus.focusPassIsNeeded(target, dimmedCount) || !isDue('focus', nowMs, FOCUS_INTERVAL_MS)) return;
    const eye = camera.positionWC;
    dimmedCount = 0;
    for (const satellite of catalog.byId.values()) {
      const { point } = satellite;
      if (!point?.show) continue;
      const scale = focus.nearFarScalarValueAtDistance(point.scaleByDistance, Cartesian3.distance(eye, point.position));
      const halfPx = (point.pixelSize * scale) / 2;
      const state = focus.advanceProjectedSpriteFocus(
        point,
        point.position,
        scene,
        camera,
        nowMs,
        target,
        undefined,
        halfPx,
      );
      if (state.active) dimmedCount += 1;
      const base = pointStyleFor(satellite).color;
      const alpha = base.alpha * state.factor;
      if (focus.focusAlphaNeedsWrite(point.color.alpha, alpha)) point.color = base.withAlpha(alpha, color);
    }
  }

  return (viewer: GlobeViewer): void => {
    const nowMs = date.setTime(now());
    if (catalog.points.show) {
      if (isDue('core', nowMs, tracking.satellite ? TRACKED_PROPAGATION_INTERVAL_MS : SAT_PROPAGATION_INTERVAL_MS)) {
        catalog.propagateCore(date);
        tracking.scanDocked(date);
      }
      catalog.propagateDenseSlice(date);
    }
    tracking.update(nowMs);
    if (catalog.points.show) dimPoints(viewer, focus.focusNowMs(nowMs));
    if (rings.primitives.show && isDue('rings', nowMs, ORBIT_RING_ROTATION_INTERVAL_MS)) rings.rotate(date);
  };
}
