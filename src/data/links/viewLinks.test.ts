import { describe, expect, test } from 'vitest';
import { parseShareHash } from './shareHash.ts';
import { buildViewLink, normalizeView, normalizeViewAnnotation, parseHashAnnotations } from './viewLinks.ts';

const camera = { lat: 10, lon: 20 };
const hashOf = (link: string) => new URLSearchParams(new URL(link).hash.slice(1));

test('a view needs little and gets the rest', () => {
  expect(normalizeView({ camera: { lat: 95.12345, lon: -200 } })).toEqual({
    camera: { lat: 90, lon: -180, altitude_m: 800_000, heading_deg: 0, pitch_deg: -90 },
    layers: [],
    style: null,
    map: null,
    follow: null,
    annotations: [],
  });
  const odd = { ...camera, altitude_m: 'high', heading_deg: 450, pitch_deg: Number.NaN };
  expect(normalizeView({ camera: odd }).camera).toEqual({
    ...camera,
    altitude_m: 800_000,
    heading_deg: 90,
    pitch_deg: -90,
  });
});

test.each([
  [null, 'A view needs a camera lat and lon'],
  [{ camera: { lat: '45', lon: 1 } }, 'A view needs a camera lat and lon'],
  [{ camera, style: 'sepia' }, 'Unknown view style: sepia'],
  [{ camera, map: { toString: null } }, 'Unknown view map: object'],
  [{ camera, layers: 'flights' }, 'View layers must be a list'],
  [{ camera, follow: { kind: 'ship', id: '1' } }, 'Cannot follow a ship'],
  [{ camera, follow: { kind: 'satellite', id: '25544', cockpit: true } }, 'A satellite has no cockpit view'],
])('a view that makes no sense is refused: %j', (view, message) => {
  expect(() => normalizeView(view)).toThrow(new TypeError(message));
});

test('a link opens the page on the view, with what it follows', () => {
  const view = normalizeView({
    camera: { ...camera, altitude_m: 5000, heading_deg: 30, pitch_deg: -40 },
    layers: ['earthquakes', 'foo'],
    style: 'thermal',
    map: 'osm',
    follow: { kind: 'aircraft', id: 'ABC123' },
    annotations: [{ type: 'pin', target: 'Café & bar' }],
  });
  expect(view.layers).toEqual(['earthquakes', 'flights']);
  const link = buildViewLink('https://globe.example/app/?embed=1#old', view);
  expect(link).toMatch(/^https:\/\/globe\.example\/app\/\?embed=1#v=2&lat=10\.0000&lon=20\.0000&alt=5000&/);
  expect(parseShareHash(new URL(link).hash)).toMatchObject({
    ...{ lat: 10, lon: 20, alt: 5000, heading: 30, pitch: -40, roll: 0, style: 'thermal', mapStack: 'osm' },
    layerState: {
      enabledLayerIds: ['earthquakes', 'flights'],
      options: { flights: { selectedFlightsTrackingId: 'abc123' } },
    },
  });
  expect(parseHashAnnotations(hashOf(link))).toEqual(view.annotations);
});

describe('marks', () => {
  test.each([
    [
      { type: 'arrow', latitude: 10, longitude: 20, toLatitude: 95, toLongitude: 0 },
      { latitude: 10, longitude: 20 },
    ],
    [{ type: 'pin', target: ' Paris ', label: '', color: 'pink' }, { target: 'Paris' }],
    [
      { type: 'route', points: [{ latitude: 1, longitude: 2 }, { latitude: 99 }, { latitude: 3, longitude: 4 }, null] },
      {
        points: [
          { latitude: 1, longitude: 2 },
          { latitude: 3, longitude: 4 },
        ],
      },
    ],
    [{ type: 'circle', latitude: 1, longitude: 2 }, null],
    [{ type: 'pin', label: 'nowhere' }, null],
    ['pin', null],
  ])('keep what has a place: %j', (mark, expected) => {
    expect(normalizeViewAnnotation(mark)).toEqual(expected && { type: (mark as { type: string }).type, ...expected });
  });

  test('too many are cut, and too long a list stays behind', () => {
    const marks = Array.from({ length: 30 }, () => ({ type: 'pin', target: 'x'.repeat(10) }));
    const view = normalizeView({ camera, annotations: marks });
    expect(view.annotations).toHaveLength(24);
    const long = marks.map((mark) => ({ ...mark, target: 'x'.repeat(200), label: 'y'.repeat(120) }));
    const link = buildViewLink('https://globe.example/', normalizeView({ camera, annotations: long }));
    expect(hashOf(link).has('an')).toBe(false);
    for (const an of ['', '{', '{"type":"pin"}', '[7]', `[${' '.repeat(6000)}]`]) {
      expect(parseHashAnnotations(new URLSearchParams({ an }))).toEqual([]);
    }
  });
});
