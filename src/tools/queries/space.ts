import * as v from 'valibot';
import { compassName } from '../../../contract/geo.ts';
import { RawLaunches } from '../../../contract/launches.ts';
import { parseTleText, tleNoradId } from '../../../contract/tle.ts';
import { predictSatellitePass, satelliteLookAngles } from '../../layers/space/orbits/passes.ts';
import { satelliteRecordOf } from '../../layers/space/orbits/propagation.ts';
import { ToolError } from '../runtime/toolError.ts';
import { resolveLocation } from './shared/areas.ts';
import { nowMs, type QueryContext, queryTool } from './shared/queryTool.ts';
import { capRows, isoTime, plural, roundTo, STALE_NOTE, sentence } from './shared/results.ts';
import { layerView, toolView } from './shared/views.ts';

const ISS_NORAD_ID = 25544;
const SATELLITE_VIEW_ALTITUDE_M = 3_000_000;
const STALE_ORBITS_NOTE = 'orbit data may be stale';

export const getRecentLaunches = queryTool(
  'get_recent_launches',
  ['launches'],
  async ({ limit }, { services, signal }) => {
    const { payload, stale } = await services.launches.getLaunchSnapshot({ signal });
    const rows = v
      .parse(RawLaunches, Array.isArray(payload) ? payload : payload.results)
      .filter(({ name }) => name)
      .map(({ id, name, net, status, launch_service_provider, rocket, pad, mission }) => ({
        id: id ?? null,
        name,
        time: net ?? null,
        status: status?.name ?? null,
        provider: launch_service_provider?.name ?? null,
        rocket: rocket?.configuration?.full_name ?? rocket?.configuration?.name ?? null,
        pad: pad?.name ?? null,
        location: pad?.location?.name ?? null,
        mission: mission?.name ?? null,
        orbit: (typeof mission?.orbit === 'string' ? mission.orbit : mission?.orbit?.name) || null,
      }))
      .sort((a, b) => (b.time ?? '').localeCompare(a.time ?? ''));
    const latest = rows[0] ? `; latest ${rows[0].name}` : '';
    return {
      summary: sentence(
        `${plural(rows.length, 'launch', 'launches')} in the last 30 days${latest}`,
        stale && STALE_NOTE,
      ),
      data: { view: layerView(services, 'rocket-launches'), ...capRows(rows, limit), stale },
    };
  },
);

export const nextSatellitePass = queryTool('next_satellite_pass', ['satellites'], async (args, context) => {
  const { satellite, group = 'stations', min_elevation_deg = 10, hours = 24, visible_only = false } = args;
  const location = await resolveLocation(args.location, context);
  const { entries, stale } = await readSatelliteGroup(group, context);
  const wanted = satellite?.trim().toUpperCase() ?? String(ISS_NORAD_ID);
  const entry =
    entries.find(({ norad }) => /^\d+$/.test(wanted) && norad === Number(wanted)) ??
    entries.find(({ name }) => name.toUpperCase() === wanted) ??
    entries.find(({ name }) => name.toUpperCase().includes(wanted));
  if (!entry)
    throw new ToolError('invalid_arguments', `No satellite matching "${satellite ?? 'ISS'}" is in the ${group} group`);

  const { name, norad, satrec } = entry;
  const found = predictSatellitePass({
    satrec,
    latDeg: location.lat,
    lonDeg: location.lon,
    fromMs: nowMs(context),
    minElevDeg: min_elevation_deg,
    horizonHours: hours,
    requireVisible: visible_only,
  });
  const pass = found && {
    rise: isoTime(found.riseMs),
    peak: isoTime(found.maxElevMs),
    set: isoTime(found.setMs),
    max_elevation_deg: roundTo(found.maxElevDeg, 1),
    rise_azimuth_deg: roundTo(found.riseAzDeg, 0),
    rise_direction: compassName(found.riseAzDeg),
    visible: found.visible,
  };
  const text = pass
    ? `${name} next rises over ${location.label} at ${pass.rise} in the ${pass.rise_direction}, peaking at ${Math.round(found.maxElevDeg)}°${pass.visible ? '; visible to the naked eye' : ''}`
    : `${name} has no ${visible_only ? 'visible ' : ''}pass over ${location.label} in the next ${hours} hours`;
  const follow = { kind: 'satellite', id: String(norad) } as const;
  const view =
    norad === null
      ? null
      : toolView(context.services, { point: location, altitudeM: SATELLITE_VIEW_ALTITUDE_M, follow });
  return {
    summary: sentence(text, stale && STALE_ORBITS_NOTE),
    data: { view, stale, location, satellite: name, norad, pass },
  };
});

export const satellitesOverhead = queryTool('satellites_overhead', ['satellites'], async (args, context) => {
  const { group = 'stations', min_elevation_deg = 10 } = args;
  const location = await resolveLocation(args.location, context);
  const { entries, stale } = await readSatelliteGroup(group, context);
  const now = nowMs(context);
  const rows = entries
    .flatMap(({ name, norad, satrec }) => {
      const look = satelliteLookAngles(satrec, now, location.lat, location.lon);
      if (!look || look.elevDeg < min_elevation_deg) return [];
      const { elevDeg, azDeg } = look;
      return {
        name,
        norad,
        elevation_deg: roundTo(elevDeg, 1)!,
        azimuth_deg: roundTo(azDeg, 0),
        direction: compassName(azDeg),
      };
    })
    .sort((a, b) => b.elevation_deg - a.elevation_deg);
  const at = isoTime(now);
  const subject = `${plural(rows.length, 'satellite')} from the ${group} group ${rows.length === 1 ? 'is' : 'are'}`;
  const view = toolView(context.services, {
    point: location,
    altitudeM: SATELLITE_VIEW_ALTITUDE_M,
    layers: ['satellites'],
  });
  return {
    summary: sentence(
      `${subject} at least ${min_elevation_deg}° above ${location.label} at ${at}`,
      stale && STALE_ORBITS_NOTE,
    ),
    data: { view, ...capRows(rows, args.limit), stale, location, group, at },
  };
});

async function readSatelliteGroup(group: string, { services, signal }: QueryContext<'satellites'>) {
  const { ok, status, text, stale } = await services.satellites.readGroup(group, { signal });
  if (!ok) throw new ToolError('unavailable', `The ${group} satellite catalog is unavailable (HTTP ${status})`);
  const entries = parseTleText(text).flatMap((entry) => {
    const satrec = satelliteRecordOf(entry);
    return satrec ? [{ name: entry.name, norad: tleNoradId(entry.line1), satrec }] : [];
  });
  return { entries, stale };
}
