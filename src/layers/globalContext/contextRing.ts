import { Cartesian3, Cartographic, Color, Matrix4, PolylineCollection, Transforms } from '@cesium/engine';
import { EARTH_RADIUS_M } from '../../../contract/geo.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { AWARENESS_RADIUS_M } from './cohorts.ts';
import { AWARENESS_MOVE_THRESHOLD_M } from './subject.ts';

const AWARENESS_RING_HEIGHT_M = 2_500;
const CORNERS = 180;

/** The edge of the window, on the globe. It is made once, and moved as a whole. */
export function createContextRing({ scene }: GlobeViewer) {
  const lines = scene.primitives.add(new PolylineCollection({ show: false })) as PolylineCollection;
  lines.add({ positions: ringAroundOrigin(), width: 1.5 }).material.uniforms.color =
    Color.fromCssColorString('#62b5ff').withAlpha(0.72);
  let centre: Cartesian3 | null = null;

  return {
    /** Null hides it. Says whether anything changed. */
    moveTo(position: Cartesian3 | undefined): boolean {
      const place = position && Cartographic.fromCartesian(position);
      const ground = place ? Cartesian3.fromRadians(place.longitude, place.latitude) : null;
      if (ground && centre ? Cartesian3.distance(ground, centre) < AWARENESS_MOVE_THRESHOLD_M : ground === centre)
        return false;
      centre = ground;
      lines.show = ground !== null;
      if (ground) lines.modelMatrix = Transforms.eastNorthUpToFixedFrame(ground, undefined, new Matrix4());
      return true;
    },
    destroy: () => void scene.primitives.remove(lines),
  };
}

/** East, north and up from the centre; so far out, the Earth has curved away by kilometres. */
function ringAroundOrigin(): Cartesian3[] {
  const angle = AWARENESS_RADIUS_M / EARTH_RADIUS_M;
  const outM = (EARTH_RADIUS_M + AWARENESS_RING_HEIGHT_M) * Math.sin(angle);
  const upM = (EARTH_RADIUS_M + AWARENESS_RING_HEIGHT_M) * Math.cos(angle) - EARTH_RADIUS_M;
  return Array.from({ length: CORNERS + 1 }, (_, corner) => {
    const turn = (2 * Math.PI * corner) / CORNERS;
    return new Cartesian3(outM * Math.cos(turn), outM * Math.sin(turn), upM);
  });
}
