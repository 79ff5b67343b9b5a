import type { PerimeterRecord } from '../../../contract/fires.ts';
import { ToolError } from '../runtime/toolError.ts';
import { areaContains, resolveArea } from './shared/areas.ts';
import { queryTool } from './shared/queryTool.ts';
import { capRows, inArea, isoTime, plural, roundPoint, roundTo, STALE_NOTE, sentence } from './shared/results.ts';
import { polygonTouchesArea } from './shared/shapes.ts';
import { layerView } from './shared/views.ts';

export const getEarthquakes = queryTool('get_earthquakes', ['earthquakes'], async (args, context) => {
  const { min_magnitude = 2.5, limit } = args;
  const { services, signal } = context;
  const area = args.area && (await resolveArea(args.area, context));
  const rows = (await services.earthquakes.getSnapshot({ signal }))
    .filter((quake) => quake.mag >= min_magnitude && (!area || areaContains(area, quake)))
    .sort((a, b) => b.mag - a.mag || (b.time ?? 0) - (a.time ?? 0))
    .map(({ usgsId, stableId, mag, place, time, lat, lon, depthKm }) => ({
      id: usgsId ?? stableId,
      magnitude: mag,
      place,
      time: isoTime(time),
      lat,
      lon,
      depth_km: depthKm,
    }));
  const [first] = rows;
  const strongest = first ? `; strongest M${first.magnitude.toFixed(1)}${first.place ? ` ${first.place}` : ''}` : '';
  return {
    summary: `${plural(rows.length, 'earthquake')} of M${min_magnitude}+ in the last 24 hours${inArea(area) || ' worldwide'}${strongest}.`,
    data: { view: layerView(services, 'earthquakes', area), ...capRows(rows, limit) },
  };
});

export const getActiveFires = queryTool('get_active_fires', ['fires'], async (args, context) => {
  const { services, signal } = context;
  const area = await resolveArea(args.area, context);
  const snapshot = await services.fires.getSnapshot({ signal });
  if (snapshot.keyRequired)
    throw new ToolError('unavailable', 'Fire detections need a NASA FIRMS key configured for this server');
  const { stale, sources, fetchedAt, fires } = snapshot;
  const missing = sources.filter(({ ok }) => !ok).map(({ source }) => source);
  const rows = fires
    .filter((fire) => areaContains(area, fire))
    .sort((a, b) => b.frp - a.frp)
    .map(({ lat, lon, frp, confidence, acqDate, acqTime, satellite, daynight }) => ({
      lat,
      lon,
      frp_mw: frp,
      confidence,
      acquired: `${acqDate} ${acqTime}`.trim() || null,
      satellite,
      day_night: daynight,
    }));
  return {
    summary: sentence(
      `${plural(rows.length, 'fire detection')} in ${area.label} in the last 24 hours`,
      stale && STALE_NOTE,
      missing.length > 0 && `no data from ${missing.join(', ')}`,
    ),
    data: {
      view: layerView(services, 'local-firms', area),
      stale,
      missing_sources: missing,
      fetched_at: isoTime(fetchedAt),
      ...capRows(rows, args.limit),
    },
  };
});

export const getFirePerimeters = queryTool('get_fire_perimeters', ['perimeters'], async (args, context) => {
  const { services, signal } = context;
  const area = await resolveArea(args.area, context);
  let stale = false;
  const rows = (await services.perimeters.getSnapshot({ signal, onStale: () => (stale = true) }))
    .filter(({ polygons }) => polygonTouchesArea(polygons, area))
    .map(perimeterRow)
    .sort((a, b) => (b.acres ?? 0) - (a.acres ?? 0));
  return {
    summary: sentence(
      `${plural(rows.length, 'mapped wildfire perimeter')} in ${area.label}`,
      stale && STALE_NOTE,
      rows.length === 0 && 'the source covers the United States only',
    ),
    data: { view: layerView(services, 'fire-perimeters', area), ...capRows(rows, args.limit) },
  };
});

function perimeterRow(fire: PerimeterRecord) {
  const corners = fire.polygons.flatMap(([outline]) => outline ?? []);
  const mean = (axis: 0 | 1) => corners.reduce((sum, corner) => sum + corner[axis], 0) / corners.length;
  return {
    id: fire.stableId,
    name: fire.name ?? null,
    acres: roundTo(fire.acres, 0),
    contained_pct: fire.containedPct ?? null,
    state: fire.state ?? null,
    county: fire.county ?? null,
    category: fire.category ?? null,
    cause: fire.cause ?? null,
    behavior: fire.behavior ?? null,
    personnel: fire.personnel ?? null,
    discovered: isoTime(fire.discoveredTime),
    updated: isoTime(fire.updatedTime),
    ...roundPoint({ lat: mean(1), lon: mean(0) }),
  };
}
