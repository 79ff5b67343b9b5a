import { type NamedArea, NEIGHBOURHOODS, REGIONS, SEAS } from '../earth/namedAreas.ts';
import type { WorldService } from '../service.ts';

export const naturalEarth: WorldService = {
  name: 'natural-earth',
  settings: { ZLM_NATURAL_EARTH_URL: '/geojson' },
  handle(_, path) {
    if (path === '/geojson/ne_10m_geography_marine_polys.geojson') {
      return collection(SEAS, ({ name, kind }) => ({ name, featurecla: kind }));
    }
    if (path === '/geojson/ne_10m_geography_regions_polys.geojson') {
      return collection(REGIONS, ({ name, kind }) => ({ NAME: name, NAMEALT: null, FEATURECLA: kind }));
    }
    return new Response('404: Not Found', { status: 404 });
  },
};

export const dataSf: WorldService = {
  name: 'data-sf',
  settings: { ZLM_DATA_SF_URL: '/resource' },
  handle: (_, path) =>
    path === '/resource/j2bu-swwd.geojson'
      ? collection(NEIGHBOURHOODS, ({ name }) => ({ nhood: name }))
      : new Response(null, { status: 404 }),
};

function collection(areas: readonly NamedArea[], propertiesOf: (area: NamedArea) => object): Response {
  const features = areas.map((area) => ({
    type: 'Feature',
    properties: propertiesOf(area),
    geometry: { type: 'MultiPolygon', coordinates: [[area.ring]] },
  }));
  return Response.json({ type: 'FeatureCollection', features });
}
