import type { DataPackDescriptor, SceneDocument } from '../document/sceneProject.ts';
import type { SceneAsset } from '../packs/assets.ts';

export const TRIANGLE: SceneAsset = geoJsonAsset({
  type: 'Polygon',
  coordinates: [
    [
      [9, 49, 500],
      [11, 49, 500],
      [10, 51, 500],
      [9, 49, 500],
    ],
  ],
});

/** The start of a picture of one pixel, which is all that is looked at before it is decoded. */
// biome-ignore format: bytes
export const TINY_PNG = Uint8Array.of(137, 80, 78, 71, 13, 10, 26, 10, 0, 0, 0, 13, 73, 72, 68, 82, 0, 0, 0, 1, 0, 0, 0, 1);

export function geoJsonAsset(geometry: unknown, id: unknown = 'zone'): SceneAsset {
  const text = JSON.stringify({ type: 'FeatureCollection', features: [{ type: 'Feature', id, geometry }] });
  return { bytes: new TextEncoder().encode(text), mimeType: 'application/geo+json' };
}

export function testPack(id: string, more: Partial<DataPackDescriptor> = {}): DataPackDescriptor {
  return {
    id,
    version: 1,
    format: 'geojson',
    source: { adapter: 'assets', path: `data/${id}` },
    attribution: { text: 'Our <b>own</b>', license: 'CC0', url: 'https://example.org/data' },
    placement: { altitudeReference: 'ellipsoid' },
    ...more,
  };
}

/** A project that uses every field of the current version. */
export function fullProject(): SceneDocument {
  const target = { packId: 'zones', featureId: 'zone' };
  const altitudeReference = 'ellipsoid';
  return JSON.parse(
    JSON.stringify({
      version: 6,
      installedBuiltInSceneIds: ['bhote-koshi-nepal-scene'],
      scenes: [
        {
          id: 'tour',
          title: 'Tour',
          releaseLayerIds: ['ships'],
          appliedShotPacks: [{ id: 'other', version: 2, shotBindings: { First: 'a' } }],
          anchors: [{ id: 'hill', lat: 50, lon: 10, alt: 600_000, altitudeReference }],
          dataPacks: [
            testPack('zones'),
            testPack('map', { format: 'image', placement: { bounds: [7, 49, 8, 50], height: 500, altitudeReference } }),
            testPack('sound', { format: 'media', placement: { anchorId: 'hill' } }),
          ],
          shots: [
            {
              id: 'a',
              title: 'First',
              durationSec: 0.2,
              holdSec: 1,
              camera: { anchorId: 'hill', pitch: -90 },
              move: { from: { lat: 49, lon: 9, alt: 900_000, altitudeReference }, easing: 'linear' },
              visual: { style: 'noir', bloom: { enabled: true, intensity: 30 }, scope: { featherPct: 5 } },
              layers: { ships: { enabled: true, params: { size: 2 } } },
              dataPackIds: ['zones', 'map', 'sound'],
              interactions: [
                {
                  id: 'tell',
                  label: 'Tell',
                  target,
                  action: { type: 'card', text: '<i>Zone</i>', url: 'https://example.org/' },
                },
                { id: 'next', label: 'Next', target, action: { type: 'shot', shotId: 'b' } },
                { id: 'hide', label: 'Hide', target, action: { type: 'layer', layerId: 'ships', enabled: false } },
                { id: 'look', label: 'Look', target, action: { type: 'focus', anchorId: 'hill' } },
              ],
            },
            { id: 'b', camera: { lat: 1, lon: 2, alt: 3_000 }, layers: { ships: false } },
          ],
        },
      ],
    }),
  );
}
