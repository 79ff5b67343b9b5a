/** One scene as CMR lists it, covering the given longitudes between the equator and 2° north. */
export function cmrItem(time: string, cloud: number | null, [west, east] = [0, 2]) {
  const Points = [west, east, east, west].map((Longitude, corner) => ({ Longitude, Latitude: corner < 2 ? 0 : 2 }));
  return {
    meta: { 'concept-id': `G-${time}` },
    umm: {
      TemporalExtent: { RangeDateTime: { BeginningDateTime: time } },
      AdditionalAttributes: [{ Name: 'CLOUD_COVERAGE', Values: [cloud === null ? '' : String(cloud)] }],
      SpatialExtent: { HorizontalSpatialDomain: { Geometry: { GPolygons: [{ Boundary: { Points } }] } } },
    },
  };
}

export const TEST_BOX = { west: 0.5, south: 0.5, east: 1.5, north: 1.5 };
export const TEST_NOW = Date.parse('2026-01-10T12:00:00Z');
export const asksForSentinel = (url: unknown) => String(url).includes('C2021957295');
