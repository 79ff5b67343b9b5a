import { classifyAisFeedSnapshot } from '../../layers/vessels/feedStatus.ts';
import { aisShipTypeName } from '../../layers/vessels/vesselLook.ts';
import type { VesselContact, VesselSnapshot } from '../../layers/vessels/vesselsSource.ts';
import { ToolError } from '../runtime/toolError.ts';
import { areaCenter, areaRadiusKm, pointOf, type ResolvedArea, resolveArea } from './shared/areas.ts';
import { describeTrack, feedMeta } from './shared/contactFeeds.ts';
import { type QueryContext, queryTool } from './shared/queryTool.ts';
import {
  capRows,
  exactlyOne,
  isoTime,
  nearestRows,
  plural,
  roundPoint,
  roundTo,
  STALE_NOTE,
  sentence,
} from './shared/results.ts';
import { layerView, toolView } from './shared/views.ts';

/** More than the server ever holds. */
const VESSEL_QUERY_MAX_ROWS = 1_000_000;
const LAYER = 'ais-live-vessels';

export const vesselsInArea = queryTool('vessels_in_area', ['vessels'], async ({ type, limit, ...args }, context) => {
  const area = await resolveArea(args.area, context);
  const snapshot = await vesselSnapshot(context, area);
  const wanted = snapshot.records.filter((ship) =>
    aisShipTypeName(ship.type)
      .toLowerCase()
      .includes(type?.toLowerCase() ?? ''),
  );
  const rows = nearestRows(area, wanted, { at: pointOf, row: vesselRow });
  return {
    summary: sentence(
      `${plural(rows.length, type ? `${type} vessel` : 'vessel')} in ${area.label}`,
      staleNote(snapshot),
    ),
    data: { view: layerView(context.services, LAYER, area), ...capRows(rows, limit), ...feedMeta(snapshot) },
  };
});

export const findVessel = queryTool('find_vessel', ['vessels'], async (args, context) => {
  const [key, value] = exactlyOne(args, 'mmsi', 'imo', 'name');
  const needle = value.trim().toUpperCase();
  const isMatch = {
    mmsi: ({ id }: VesselContact) => id === needle,
    imo: ({ imo }: VesselContact) => imo.replace(/^IMO\s*/i, '') === needle,
    name: ({ name }: VesselContact) => name.toUpperCase().includes(needle),
  }[key];
  const snapshot = await vesselSnapshot(context);
  const rows = snapshot.records.filter(isMatch).map(vesselRow);
  return {
    summary:
      rows.length > 0
        ? `Found ${plural(rows.length, 'vessel')} with ${key} ${value}.`
        : sentence(`No vessel with ${key} ${value} is currently reported`, staleNote(snapshot)),
    data: {
      view:
        rows.length === 1 ? toolView(context.services, { point: rows[0]!, layers: [LAYER], altitudeM: 5_000 }) : null,
      ...capRows(rows, args.limit),
      ...feedMeta(snapshot),
    },
  };
});

export const getVesselTrack = queryTool('get_vessel_track', ['vessels'], async ({ mmsi }, context) => {
  const { services, signal } = context;
  const { records } = await services.vessels.getTrack!(mmsi, { signal });
  // An empty track doesn't tell whether the server hears any ship at all. A snapshot does, and fails if not.
  if (records.length === 0) await vesselSnapshot(context);
  const { summary, newest, track } = describeTrack(mmsi, records);
  const view = newest && toolView(services, { point: newest, layers: [LAYER], altitudeM: 20_000 });
  return { summary, data: { view, mmsi, ...track } };
});

/** The server answers 200 also while it hears nothing from the AIS service. That is no empty sea. */
async function vesselSnapshot(
  { services, signal }: QueryContext<'vessels'>,
  area?: ResolvedArea,
): Promise<VesselSnapshot> {
  const circle = area && { ...areaCenter(area), radiusKm: areaRadiusKm(area) };
  const snapshot = await services.vessels.getSnapshot({ maxRows: VESSEL_QUERY_MAX_ROWS, area: circle }, { signal });
  const { error } = classifyAisFeedSnapshot(snapshot);
  if (!error) return snapshot;
  if (snapshot.records.length === 0)
    throw new ToolError('unavailable', `Ship positions are unavailable right now: ${error}`);
  return { ...snapshot, freshness: 'stale' };
}

function staleNote({ freshness }: VesselSnapshot) {
  return freshness === 'stale' && STALE_NOTE;
}

function vesselRow(ship: VesselContact) {
  return {
    mmsi: ship.id,
    name: ship.name || null,
    imo: ship.imo || null,
    type: aisShipTypeName(ship.type) || null,
    destination: ship.destination || null,
    ...roundPoint(pointOf(ship)),
    speed_mps: roundTo(ship.speedMps, 1),
    course_deg: roundTo(ship.courseDeg, 0),
    heading_deg: roundTo(ship.headingDeg, 0),
    observed_at: isoTime(ship.observedAtMs),
  };
}
