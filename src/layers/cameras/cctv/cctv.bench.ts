import { Cartesian3, Matrix4, PerspectiveFrustum } from '@cesium/engine';
import { bench, describe } from 'vitest';
import { haversineKm } from '../../../../contract/geo.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { ScreenProjector } from '../screenProjector.ts';
import { findCardCandidates, pickSeparatedCards, selectAmbientCards } from './cards/cardChoice.ts';
import { createCctvSource } from './cctvSource.ts';
import { type CctvParts, type CctvRecord, CctvState } from './cctvState.ts';
import { buildCatalogFromSources } from './model/catalog.ts';
import { Presenter } from './presenter.ts';

/** 10,000 cameras within a degree of 0° N, 0° E, all in view. */
const rows = Array.from({ length: 10_000 }, (_, id) => ({ id, lat: Math.sin(id * 7), lon: Math.cos(id * 13) }));
const state = new CctvState();
state.records = buildCatalogFromSources(rows).map(
  (camera) => ({ camera, position: Cartesian3.fromDegrees(camera.lon, camera.lat) }) as CctvRecord,
);
state.active = state.records[0]!;

const positionWC = Cartesian3.fromDegrees(0, 0, 400_000);
const viewMatrix = Matrix4.computeView(
  positionWC,
  new Cartesian3(-1, 0, 0),
  Cartesian3.UNIT_Z,
  Cartesian3.UNIT_Y,
  new Matrix4(),
);
const frustum = new PerspectiveFrustum({ fov: Math.PI / 3, aspectRatio: 1.6 });
const viewer = {
  camera: { positionWC, viewMatrix, frustum },
  scene: { canvas: { width: 1440, height: 900 }, postProcessStages: [] },
};
const projector = new ScreenProjector().aim(viewer as unknown as GlobeViewer);

/** Keeps the floors from being optimized away. */
const sink = { sum: 0 };

describe('a notice to the panel, with 10,000 cameras', () => {
  const parts = { state, source: createCctvSource(), geometryQueue: {}, cards: {}, projections: {} };
  const presenter = new Presenter(parts as CctvParts);
  presenter.subscribe(() => {});

  bench('floor: one pass over the list', () => {
    let near = 0;
    for (const { camera } of state.records) if (Math.abs(camera.lat) < camera.rangeM / 1e5) near++;
    sink.sum = near;
  });
  bench('notice', () => presenter.notifyListeners());
});

describe('the choice of cards, with 10,000 cameras in view', () => {
  bench('floor: project each and measure its distance', () => {
    let km = 0;
    for (const { camera, position } of state.records) {
      if (projector.isInView(position)) km += haversineKm(0, 0, camera.lat, camera.lon);
    }
    sink.sum = km;
  });
  bench('choice', () => {
    const options = { limit: 40, incumbentIds: new Set<string>(), viewW: 1440, viewH: 900 };
    pickSeparatedCards(selectAmbientCards(findCardCandidates(state, projector), options));
  });
});
