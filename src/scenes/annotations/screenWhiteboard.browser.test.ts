import { Cartesian3 } from '@cesium/engine';
import { expect, test } from 'vitest';
import type { LonLat } from '../../../contract/geo.ts';
import { createTestGlobe, drawnFrames } from '../../engine/testing/testGlobe.ts';
import './whiteboard.css';
import type { AnnotationRecord } from './annotation.ts';
import { buildRecord } from './annotationRecord.ts';
import { createScreenWhiteboard } from './screenWhiteboard.ts';

test('draws areas and routes flat, through the points that can be seen', async () => {
  const viewer = createTestGlobe();
  viewer.camera.setView({ destination: Cartesian3.fromDegrees(0, 0, 3_000_000) });
  await drawnFrames(viewer);
  const whiteboard = createScreenWhiteboard(viewer);
  const anchor = { lon: 0, lat: 0, height: 0 };
  const show = (kind: 'area' | 'route', geometry: Partial<AnnotationRecord>) => {
    const record = buildRecord({ label: kind }, { anchor, source: 'manual' }, { id: kind, now: 0, persist: true });
    whiteboard.show({ record: Object.assign(record, geometry, { alpha: 1 }), kind, anchor });
  };
  const ring: LonLat[] = [
    [-2, -2],
    [2, -2],
    [2, 2],
    [-2, 2],
  ];
  show('area', { ring });
  show('route', { path: [...ring, [180, 0]].map(([lon, lat]) => ({ lon: lon!, lat: lat!, height: 0 })) });
  whiteboard.sync();

  const pointsOf = (tag: string) =>
    document
      .querySelector(`.zlm-anno ${tag}`)!
      .getAttribute('points')!
      .split(' ')
      .map((point) => point.split(',').map(Number));
  const area = pointsOf('polygon');
  expect(area).toHaveLength(4);
  expect(area[0]![0]).toBeLessThan(area[1]![0]!);
  expect(area[0]![1]).toBeGreaterThan(area[2]![1]!);
  expect(pointsOf('polyline')).toEqual(area);
  expect([...document.querySelectorAll<SVGElement>('.zlm-anno-dot')].map(({ style }) => style.display)).toEqual([
    ...['', '', '', ''],
    'none',
  ]);
  whiteboard.destroy();
  viewer.destroy();
});
