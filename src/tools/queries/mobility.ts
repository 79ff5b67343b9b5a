/** Bike share and transit. Both come from one feed per city, of which the nearest few are read. */
import type { GbfsSystem } from '../../../contract/gbfsSystems.ts';
import type { LatLon } from '../../../contract/geo.ts';
import { isTransitVehicleExpired } from '../../../contract/transit.ts';
import { parseStationInformation, parseStationStatus } from '../../layers/mobility/bikeshare/gbfsStations.ts';
import { TRANSIT_STALE_AFTER_MS } from '../../layers/mobility/transit/transitStats.ts';
import { ToolError } from '../runtime/toolError.ts';
import { areaCenter, areaRadiusKm, distanceKm, type ResolvedArea, resolveArea } from './shared/areas.ts';
import { nowMs, type QueryContext, queryTool } from './shared/queryTool.ts';
import { askAll, capRows, isoTime, nearestRows, plural, roundPoint, roundTo, sentence } from './shared/results.ts';
import { layerView } from './shared/views.ts';

const MAX_FEEDS_SEARCHED = 3;

interface CityFeed {
  readonly name: string;
  readonly center: LatLon;
  readonly loadRadiusKm: number;
}

export const getBikeShare = queryTool('get_bike_share', ['bikeshare'], async (args, context) => {
  const { services, signal } = context;
  const area = await resolveArea(args.area, context);
  const all = services.bikeshare.systems.map((system) => ({
    ...system,
    name: system.city,
    center: { lat: system.centerLat, lon: system.centerLon },
  }));
  const { selected, leftOut } = selectNearbyFeeds(all, area);
  if (selected.length === 0) {
    return { summary: `No supported bike-share system covers ${area.label}.`, data: { ...capRows([]), systems: [] } };
  }
  const outcomes = await askAll(selected, signal, (system) => readStations(system, context));
  const read = outcomes.filter(({ value }) => value);
  if (read.length === 0) throw new ToolError('unavailable', 'Bike-share feeds are unavailable right now');

  const rows = nearestRows(
    area,
    read.flatMap(({ value }) => value!),
    { at: (row) => row, row: (row) => row, decimals: 2 },
  );
  const bikes = rows.reduce((sum, row) => sum + (row.bikes_available ?? 0), 0);
  return {
    summary: sentence(
      `${plural(rows.length, 'bike-share station')} in ${area.label} with ${plural(bikes, 'bike')} available`,
      unavailableNote(selected.length - read.length, 'system'),
      leftOutNote(leftOut),
    ),
    data: {
      view: layerView(services, 'bikeshare', area),
      ...capRows(rows, args.limit),
      systems: read.map(({ feed }) => feed.city),
      systems_not_searched: leftOut,
      bikes_available: bikes,
    },
  };
});

export const getTransitVehicles = queryTool(
  'get_transit_vehicles',
  ['transit'],
  async ({ route, limit, ...args }, context) => {
    const { services, signal } = context;
    const area = await resolveArea(args.area, context);
    const { selected, leftOut } = selectNearbyFeeds(await services.transit.getFeeds({ signal }), area);
    if (selected.length === 0) {
      return { summary: `No supported transit feed covers ${area.label}.`, data: { ...capRows([]), feeds: [] } };
    }
    const outcomes = await askAll(selected, signal, (feed) => readVehicles(feed, context));
    const read = outcomes.flatMap(({ value }) => value ?? []);
    if (read.length === 0) throw new ToolError('unavailable', 'Transit feeds are unavailable right now');

    const wanted = route?.trim().toLowerCase();
    const onRoute = read
      .flatMap(({ vehicles }) => vehicles)
      .filter(({ route_id, label }) => !wanted || [route_id, label].some((name) => name?.toLowerCase() === wanted));
    const rows = nearestRows(area, onRoute, { at: (row) => row, row: (row) => row, decimals: 2 });
    const staleCount = read.filter(({ stale }) => stale).length;
    return {
      summary: sentence(
        `${plural(rows.length, 'transit vehicle')}${route ? ` on route ${route}` : ''} in ${area.label}`,
        unavailableNote(selected.length - read.length, 'feed'),
        staleCount > 0 && `${plural(staleCount, 'feed')} stale; positions may be out of date`,
        leftOutNote(leftOut),
      ),
      data: {
        view: layerView(services, 'transit', area),
        ...capRows(rows, limit),
        stale: staleCount > 0,
        expired_positions_dropped: read.reduce((sum, { expired }) => sum + expired, 0),
        feeds_not_searched: leftOut,
        feeds: outcomes.map(({ feed: { name, operator = null, attribution = null, license = null }, value }) => ({
          name,
          status: !value ? 'unavailable' : value.stale ? 'stale' : 'current',
          operator,
          attribution,
          license,
        })),
      },
    };
  },
);

/** The feeds to read, and the names of those that reach the area too. */
function selectNearbyFeeds<Feed extends CityFeed>(feeds: readonly Feed[], area: ResolvedArea) {
  const [center, radiusKm] = [areaCenter(area), areaRadiusKm(area)];
  const awayKm = (feed: Feed) => distanceKm(center, feed.center);
  const near = feeds
    .filter((feed) => awayKm(feed) <= radiusKm + feed.loadRadiusKm)
    .sort((a, b) => awayKm(a) - awayKm(b));
  return {
    selected: near.slice(0, MAX_FEEDS_SEARCHED),
    leftOut: near.slice(MAX_FEEDS_SEARCHED).map(({ name }) => name),
  };
}

async function readStations(system: GbfsSystem, { services, signal }: QueryContext<'bikeshare'>) {
  const [stations, statuses] = await Promise.all([
    services.bikeshare.getStations(system.stationInformationUrl, { signal }).then(parseStationInformation),
    services.bikeshare.getStations(system.stationStatusUrl, { signal }).then(parseStationStatus),
  ]);
  if (stations.size === 0 || statuses.size === 0) throw new Error('The feed lists no stations');
  return [...stations.values()].map((station) => {
    const status = statuses.get(station.stationId);
    return {
      system: system.city,
      provider: system.provider,
      station_id: station.stationId,
      name: station.name || null,
      ...roundPoint(station, 6),
      bikes_available: status?.bikesAvailable ?? null,
      docks_available: status?.docksAvailable ?? null,
      capacity: station.capacity,
      renting: (status ?? station).isRenting,
      returning: (status ?? station).isReturning,
      last_reported: isoSeconds(status?.lastReported),
    };
  });
}

async function readVehicles(feed: { id: string; name: string }, context: QueryContext<'transit'>) {
  const snapshot = await context.services.transit.requestSnapshot(feed.id, { signal: context.signal });
  const now = nowMs(context);
  const current = snapshot.vehicles.filter((report) => !isTransitVehicleExpired(report, now, snapshot.fetchedAt));
  return {
    stale: snapshot.stale || now - Math.max(snapshot.fetchedAt, snapshot.contactedAt ?? 0) > TRANSIT_STALE_AFTER_MS,
    expired: snapshot.vehicles.length - current.length,
    vehicles: current.map((report) => ({
      feed: feed.name,
      id: report.id,
      label: report.label ?? null,
      route_id: report.routeId ?? null,
      trip_id: report.tripId ?? null,
      lat: report.lat,
      lon: report.lon,
      bearing_deg: roundTo(report.bearing, 0),
      speed_mps: roundTo(report.speedMps, 1),
      status: report.status ?? null,
      occupancy: report.occupancy ?? null,
      updated: isoSeconds(report.timestamp),
    })),
  };
}

function isoSeconds(seconds: number | null | undefined): string | null {
  return seconds ? isoTime(seconds * 1000) : null;
}

function unavailableNote(count: number, noun: string) {
  return count > 0 && `${plural(count, noun)} unavailable`;
}

function leftOutNote(names: readonly string[]) {
  return names.length > 0 && `${names.length} more not searched: ${names.join(', ')}; use a smaller area`;
}
