import {
  Camera,
  Cartesian3,
  Ellipsoid,
  EllipsoidTerrainProvider,
  Event,
  GeographicProjection,
  Matrix4,
  PrimitiveCollection,
  type Scene,
  SceneMode,
} from '@cesium/engine';
import { radians } from '../../../../contract/geo.ts';
import { createSurfaceServices } from '../../../app/ground/surfaceServices.ts';
import type { LayerServices } from '../../../data/layerServices.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { type GlobeClick, type GlobeClickListener, globeClicks } from '../../../overlay/picking/globeClicks.ts';

/** A viewer that draws nothing, with a real camera and real collections, for tests in Node. */
export function createTestViewer() {
  const canvas = Object.assign(new EventTarget(), { clientWidth: 800, clientHeight: 600 });
  const globe = {
    show: true,
    tilesLoaded: true,
    ellipsoid: Ellipsoid.WGS84,
    terrainProvider: new EllipsoidTerrainProvider() as object,
    terrainProviderChanged: new Event(),
    tileLoadProgressEvent: new Event(),
    getHeight: () => undefined,
  };
  const scene = {
    canvas,
    globe,
    drawingBufferWidth: 800,
    drawingBufferHeight: 600,
    mode: SceneMode.SCENE3D,
    ellipsoid: Ellipsoid.WGS84,
    mapProjection: new GeographicProjection(),
    primitives: new PrimitiveCollection(),
    groundPrimitives: new PrimitiveCollection(),
    preRender: new Event(),
    postRender: new Event(),
  } as unknown as Scene;
  const camera = new Camera(scene);
  Object.assign(scene, { camera, frameState: { mode: SceneMode.SCENE3D, camera } });
  const viewer = { scene, camera, canvas, isDestroyed: () => false } as unknown as GlobeViewer;
  return {
    viewer,
    globe,
    /** Looks straight down, or north, and tells the camera's listeners. */
    moveTo(lat: number, lon: number, heightM: number, pitchDeg = -90) {
      const destination = Cartesian3.fromDegrees(lon, lat, heightM);
      const orientation = { heading: 0, pitch: radians(pitchDeg), roll: 0 };
      camera.setView({ destination, orientation, endTransform: Matrix4.IDENTITY });
      camera.changed.raiseEvent(1);
    },
  };
}

/** Land of one height everywhere. */
export function createTestSurface(heightM: number): LayerServices['surface'] {
  const height = { ellipsoid: heightM, elevation: heightM, geoid: 0 };
  return createSurfaceServices({
    terrainSource: { getHeights: async (points) => points.map(() => height) },
    eventTarget: new EventTarget(),
  });
}

/** Stands in for picking, which needs a graphics card. */
export function createTestClicks() {
  let listener: GlobeClickListener | null = null;
  const clicks: LayerServices['clicks'] = {
    ...globeClicks,
    listenForGlobeClicks(_viewer, next) {
      listener = next;
      return () => {
        listener = null;
      };
    },
  };
  const click = (id: string | null) => {
    const event = { id, gesture: { travelPx: 0, durationMs: 50 } } as GlobeClick;
    if (id !== null && listener?.owns(id)) listener.onClick(event);
    else listener?.onGroundClick?.(event);
  };
  return { clicks, click };
}
