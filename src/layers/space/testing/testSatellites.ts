import { Clock, EntityCollection, Event, JulianDate, PrimitiveCollection } from '@cesium/engine';
import { formatNoradId } from '../../../../contract/tle.ts';
import { createTestOverlay, createTestServices } from '../../../catalog/testing/testServices.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { createSatelliteSource } from '../satellites/satelliteSource.ts';
import { createSatellitesLayer } from '../satellites/satellitesLayer.ts';

export const ISS_2014 = {
  line1: '1 25544U 98067A   14020.93268519  .00009878  00000-0  18200-3 0  5082',
  line2: '2 25544  51.6498 109.4756 0003572  55.9686 274.8005 15.49815350868473',
};

/** A satellite somewhere on the orbit of the ISS. */
export function tle(name: string, noradId: number, anomalyDeg = noradId % 360): string {
  const lines = `${ISS_2014.line1}\n${ISS_2014.line2}`.replaceAll('25544', formatNoradId(noradId)!);
  return `${name}\n${lines.replace('274.8005', anomalyDeg.toFixed(4).padStart(8))}\n`;
}

/** The layer, initialised, over a feed that the test fills and a globe that draws nothing. A number is a status. */
export function createTestSatellites(groups: Record<string, string | number> = {}) {
  const feed: Record<string, string | number> = {
    stations: tle('ISS (ZARYA)', 25_544, 0) + tle('FERRY', 100_123, 0),
    visual: tle('ISS (ZARYA)', 25_544, 0) + tle('UPPER STAGE', 20),
    'gps-ops': tle('GPS 1', 30),
    'glo-ops': tle('GLONASS 1', 40),
    galileo: tle('GALILEO 1', 50),
    geo: tle('GEOCOM 1', 60),
    starlink: tle('STARLINK-1', 70) + tle('STARLINK-2', 80),
    ...groups,
  };
  const asked: string[] = [];
  const source = createSatelliteSource({
    async fetchImpl(url) {
      asked.push(String(url).split('/').at(-1)!);
      const answer = feed[asked.at(-1)!];
      return typeof answer === 'string' ? new Response(answer) : new Response(null, { status: answer });
    },
  });
  const viewer = {
    clock: new Clock(),
    entities: new EntityCollection(),
    trackedEntityChanged: new Event(),
    camera: { cancelFlight() {} },
    scene: { primitives: new PrimitiveCollection(), preRender: new Event() },
  } as unknown as GlobeViewer;
  let nowMs = Date.UTC(2014, 0, 21);
  const services = createTestServices();
  const { overlay, entriesOf } = createTestOverlay();
  const layer = createSatellitesLayer({
    ...services,
    overlay,
    clicks: { ...services.clicks, listenForGlobeClicks: () => () => {} },
    camera: { ...services.camera, applyTrackedCameraFrame: () => undefined },
    focus: { ...services.focus, publishFocusTargetFromCachedPosition: () => null },
    source,
    now: () => nowMs,
  });
  layer.init(viewer);
  return {
    layer,
    viewer,
    feed,
    asked,
    entriesOf,
    refresh: (signal: AbortSignal | null = null) => layer.update(viewer, { signal }),
    frame(stepMs: number): void {
      nowMs += stepMs;
      viewer.clock.currentTime = JulianDate.fromDate(new Date(nowMs));
      viewer.scene.preRender.raiseEvent();
    },
  };
}
