import { Cartesian3 } from '@cesium/engine';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createTestServices } from '../../../catalog/testing/testServices.ts';
import { createTestGlobe, drawnFrames } from '../../../engine/testing/testGlobe.ts';
import type { TrackedEntity } from '../../../overlay/selection/trackedEntity.ts';
import { localRecord } from '../testing/localRecord.ts';
import { createDecoderFeedPoller } from './decoderFeeds.ts';
import { createLocalAdsbLayer } from './localAdsbLayer.ts';

test('selects, looks up official addresses only, gives a broken model up, and evicts the silent', async () => {
  const viewer = createTestGlobe();
  viewer.camera.setView({ destination: Cartesian3.fromDegrees(0, 0, 60_000) });
  let time = 0;
  const now = () => time;
  const records = [
    localRecord(0, { callsign: 'UAL123', category: 'A3', verticalRateFpm: 1_216 }),
    localRecord(0, { icao: '~a1b2c3', band: '978', source: 'feed' }),
  ];
  const feeds = createDecoderFeedPoller({ now, fetchImpl: async () => Response.json({ configured: true, records }) });
  const getEnrichment = vi.fn(async () => ({ found: false as const }));
  const resolveAsset = vi.fn(() => 'data:model/gltf-binary,broken');
  const services = createTestServices({ resolveAsset });
  const layer = createLocalAdsbLayer({ ...services, feeds, enrichment: { getEnrichment }, now });
  const cleared = vi.fn();
  window.addEventListener('zlm:entity-selection-cleared', ({ detail }) => cleared(detail.reason));
  onTestFinished(() => layer.destroy().then(() => viewer.destroy()));

  await layer.enable(viewer);
  await vi.waitUntil(() => layer.selectAircraft('a1b2c3'), { timeout: 30_000 });
  const entity: TrackedEntity = services.context.getSelectedEntityContext()!.entity;
  expect(entity.zlmLabelModel!.details).toEqual([
    'ICAO A1B2C3 · UAL123',
    'Airliner · A3',
    'ALT 35,000 FT · GS 400 KT · TRK 90°',
    'V/S +1,216 FPM',
    'POSITION 0 S AGO · 1 MSG',
    'Heard by your receiver · 1090 MHz · browser SDR',
  ]);
  expect(viewer.dataSources.get(0).entities.values.map(({ point }) => Boolean(point))).toEqual([false, true]);
  const withOwnCard = layer.getDetectableObjects().filter(({ skipLabel }) => skipLabel);
  expect(withOwnCard.map(({ sourceId }) => sourceId)).toEqual(['a1b2c3']);

  for (time = 0; time < 59_000; time += 2_000) {
    await drawnFrames(viewer);
    layer.update();
  }
  expect(resolveAsset.mock.calls.length).toBeOneOf([1, 2, 3]);
  expect(getEnrichment.mock.calls.map((call: unknown[]) => call[0])).toEqual([
    { kind: 'route', id: 'UAL123' },
    { kind: 'type', id: 'a1b2c3' },
  ]);

  layer.update();
  expect([layer.getAllPositions(), cleared.mock.calls]).toEqual([[], [['evicted']]]);
});
