import { NAMED_FIRES } from '../earth/fires.ts';
import { type Spot, spotAt } from '../earth/sphere.ts';
import type { WorldService } from '../service.ts';

const DAY_MS = 86_400_000;
const discoveredAt = (nowMs: number) => (Math.floor(nowMs / DAY_MS) - 5) * DAY_MS;

/** The outlines of wildfires. Like the real service, it sends a fire of several parts as one polygon, a speck first. */
export const wfigs: WorldService = {
  name: 'wfigs',
  settings: { ZLM_WFIGS_URL: '' },
  handle(_, path, { clock }) {
    if (path !== '/query') return Response.json({ error: { code: 400, message: 'Invalid URL' } });
    const features = NAMED_FIRES.map((fire, index) => {
      const { radiusM } = fire;
      const speck = outline(spotAt(fire, 40, 1.6 * radiusM), 30);
      const unburnt = outline(spotAt(fire, 200, 0.3 * radiusM), radiusM / 6).reverse();
      return {
        type: 'Feature',
        geometry: { type: 'Polygon', coordinates: [speck, outline(fire, radiusM), unburnt] },
        properties: {
          poly_IncidentName: `${fire.name} `,
          poly_GISAcres: (Math.PI * radiusM ** 2) / 4047,
          poly_DateCurrent: discoveredAt(clock.now()) + 5 * DAY_MS,
          attr_UniqueFireIdentifier: `2026-${fire.state}ZLM-00010${index}`,
          attr_PercentContained: fire.containedPct,
          attr_POOState: `US-${fire.state}`,
          attr_POOCounty: fire.county,
          attr_IncidentTypeCategory: 'WF',
          attr_FireCause: 'Natural',
          attr_TotalIncidentPersonnel: radiusM / 10,
          attr_EstimatedCostToDate: radiusM * 1300,
          attr_FireDiscoveryDateTime: discoveredAt(clock.now()),
        },
      };
    });
    return Response.json({ type: 'FeatureCollection', features });
  },
};

/** The list of incident pages; the smallest fire has none. */
export const inciweb: WorldService = {
  name: 'inciweb',
  settings: { ZLM_INCIWEB_URL: '' },
  handle(_, path, { clock }) {
    if (path !== '/api/map_data') return new Response(null, { status: 404 });
    const created = new Date(discoveredAt(clock.now()) + DAY_MS).toJSON();
    return Response.json(
      NAMED_FIRES.slice(0, -1).map(({ name, state }, index) => ({
        id: String(330_000 + index),
        title: `${name} Fire `,
        field_unit_code: `${state}ZLM`,
        created: `<time datetime="${created}">${created.slice(0, 10)}</time>\n`,
        changed: '1 day 3 hours ago',
      })),
    );
  },
};

/** Ragged, closed and clockwise. */
function outline(middle: Spot, radiusM: number): number[][] {
  return Array.from({ length: 121 }, (_, index) => {
    const course = (index % 120) * 3;
    const angle = (course * Math.PI) / 180 + middle.lon;
    const { lon, lat } = spotAt(
      middle,
      course,
      radiusM * (1 + 0.25 * Math.sin(3 * angle) + 0.08 * Math.sin(11 * angle)),
    );
    return [lon, lat];
  });
}
