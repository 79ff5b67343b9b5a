/** What a model is told of the read-only query tools. Their code is in `src/tools/queries/`. */
import {
  ALPR_TOOL_MAX_SPAN_DEG,
  AWARENESS_RADIUS_KM,
  AREA_SCHEMA as area,
  CALLSIGN_SCHEMA,
  choiceSchema,
  ICAO24_SCHEMA,
  IMAGERY_TOOL_MAX_KM,
  INSTALLATION_MAX_SPAN_DEG,
  LIMIT_SCHEMA as limit,
  LOCATION_SCHEMA as location,
  MILITARY_FLAG_SCHEMA,
  MMSI_SCHEMA,
  numberSchema,
  objectSchema,
  PANEL_METHODS,
  POINT_PROPERTIES,
  SATELLITE_GROUP_SCHEMA,
  TERRAIN_MAX_POINTS,
  TRACK_MAX_POINTS,
  textSchema,
} from './queryArguments.ts';
import { toolsForSurface } from './surfaces.ts';
import { type FunctionTool, type ToolDescription, toFunctionTools } from './toolSchema.ts';

const SNAPSHOT_HINT = ' Use get_cctv_snapshot with a camera id to see its current view.';

/** In the catalog's order. */
export const QUERY_TOOLS = {
  get_earthquakes: {
    title: 'Recent earthquakes',
    description:
      'Earthquakes of magnitude 2.5 or more from the USGS feed for the last 24 hours, strongest first. Optionally limited to an area and a minimum magnitude.',
    inputSchema: objectSchema({ area, min_magnitude: numberSchema(2.5, 10), limit }),
  },
  get_active_fires: {
    title: 'Active fires',
    description:
      'Satellite fire detections from NASA FIRMS in the last 24 hours within an area, most intense (fire radiative power) first.',
    inputSchema: objectSchema({ area, limit }, 'area'),
  },
  get_recent_launches: {
    title: 'Recent launches',
    description:
      'Orbital launches from Launch Library 2 over the last 30 days, newest first, with provider, rocket, pad, mission and outcome.',
    inputSchema: objectSchema({ limit }),
  },
  aircraft_in_area: {
    title: 'Aircraft in an area',
    description:
      'Aircraft currently reported inside an area, nearest the center first. Optionally military aircraft only, airborne only, or within an altitude band.',
    inputSchema: objectSchema(
      {
        area,
        military: MILITARY_FLAG_SCHEMA,
        airborne_only: { type: 'boolean' },
        min_altitude_m: numberSchema(-500, 30_000),
        max_altitude_m: numberSchema(-500, 30_000),
        limit,
      },
      'area',
    ),
  },
  find_aircraft: {
    title: 'Find an aircraft',
    description:
      'Find aircraft currently reported anywhere by callsign, ICAO 24-bit address or registration. Registrations are known only for aircraft in the military feed.',
    inputSchema: objectSchema({
      callsign: CALLSIGN_SCHEMA,
      icao24: ICAO24_SCHEMA,
      registration: textSchema(2, 12),
      limit,
    }),
  },
  get_aircraft_track: {
    title: 'Aircraft track',
    description: `Recent positions of one aircraft by ICAO 24-bit address, oldest first. Long tracks are evenly thinned to at most ${TRACK_MAX_POINTS} points.`,
    inputSchema: objectSchema({ icao24: ICAO24_SCHEMA, military: MILITARY_FLAG_SCHEMA }, 'icao24'),
  },
  get_aircraft_info: {
    title: 'Aircraft type and route',
    description:
      'Look up an aircraft type and registration by ICAO 24-bit address, and a flight route by callsign, from adsbdb. Give either or both.',
    inputSchema: objectSchema({ icao24: ICAO24_SCHEMA, callsign: CALLSIGN_SCHEMA }),
  },
  vessels_in_area: {
    title: 'Vessels in an area',
    description:
      'Ships currently reported by AIS inside an area, nearest the center first, optionally filtered by vessel type.',
    inputSchema: objectSchema(
      { area, type: textSchema(1, 40, 'Vessel type to match, such as "tanker" or "cargo".'), limit },
      'area',
    ),
  },
  find_vessel: {
    title: 'Find a vessel',
    description:
      'Find ships currently reported anywhere by MMSI, IMO number or name. Names match when they contain the given text.',
    inputSchema: objectSchema({
      mmsi: MMSI_SCHEMA,
      imo: { type: 'string', pattern: '^\\d{7}$' },
      name: textSchema(2, 60),
      limit,
    }),
  },
  get_vessel_track: {
    title: 'Vessel track',
    description: `Recent positions of one ship by MMSI, oldest first. Long tracks are evenly thinned to at most ${TRACK_MAX_POINTS} points.`,
    inputSchema: objectSchema({ mmsi: MMSI_SCHEMA }, 'mmsi'),
  },
  next_satellite_pass: {
    title: 'Next satellite pass',
    description:
      'When a satellite next rises over an observer, with rise, peak and set times, peak elevation, rise direction and naked-eye visibility. Defaults to the International Space Station.',
    inputSchema: objectSchema(
      {
        location,
        satellite: textSchema(1, 80, 'Satellite name or NORAD catalog number (default the ISS).'),
        group: SATELLITE_GROUP_SCHEMA,
        min_elevation_deg: numberSchema(0, 80),
        visible_only: { type: 'boolean', description: 'Only passes visible to the naked eye.' },
        hours: numberSchema(1, 72),
      },
      'location',
    ),
  },
  satellites_overhead: {
    title: 'Satellites overhead',
    description:
      'Satellites in a group that are above an observer right now, highest first, with elevation and direction.',
    inputSchema: objectSchema(
      { location, group: SATELLITE_GROUP_SCHEMA, min_elevation_deg: numberSchema(0, 90), limit },
      'location',
    ),
  },
  find_cctv_cameras: {
    title: 'Public cameras in an area',
    description: `Public traffic and city cameras in an area, nearest the center first.${SNAPSHOT_HINT}`,
    inputSchema: objectSchema({ area, limit }, 'area'),
  },
  get_cctv_snapshot: {
    title: 'Current camera view',
    description: 'The current image from one public camera, by the id from find_cctv_cameras.',
    inputSchema: objectSchema({ camera_id: textSchema(1, 200) }, 'camera_id'),
  },
  find_alpr_cameras: {
    title: 'License plate reader cameras',
    description: `Automated license plate reader (ALPR) cameras mapped in OpenStreetMap in a US or Canadian area of at most ${ALPR_TOOL_MAX_SPAN_DEG}° per side, nearest the center first, with operator, manufacturer and facing direction.`,
    inputSchema: objectSchema({ area, limit }, 'area'),
  },
  find_radio_stations: {
    title: 'Radio stations',
    description:
      "Internet radio stations from a directory of popular Radio Browser stations, not every station, by area and/or a search term matched against name, tags, language and country. Each result includes the broadcaster's public stream URL.",
    inputSchema: objectSchema({ area, query: textSchema(1, 80, 'Words such as "jazz", "news" or "Tokyo".'), limit }),
  },
  search_places: {
    title: 'Search places',
    description:
      'Find businesses, landmarks and other points of interest matching a query within an area, using Google Places.',
    inputSchema: objectSchema({ query: textSchema(1, 200), area, limit }, 'query', 'area'),
  },
  places_nearby: {
    title: 'Places nearby',
    description: 'Notable places around a point within a radius, most notable first, using Google Places.',
    inputSchema: objectSchema({ location, radius_m: numberSchema(10, 5000), limit }, 'location'),
  },
  plan_route: {
    title: 'Plan a route',
    description:
      'Walking, driving or cycling route between two locations over OpenStreetMap, with distance, duration and a simplified path.',
    inputSchema: objectSchema(
      { from: location, to: location, mode: choiceSchema(['walk', 'drive', 'bike']) },
      'from',
      'to',
    ),
  },
  get_bike_share: {
    title: 'Bike-share stations',
    description:
      'Live bike-share stations in an area from public GBFS feeds, nearest the center first, with bikes and docks available.',
    inputSchema: objectSchema({ area, limit }, 'area'),
  },
  get_transit_vehicles: {
    title: 'Transit vehicles',
    description:
      'Live positions of buses, trains and other transit vehicles in an area from public GTFS-Realtime feeds, optionally for one route.',
    inputSchema: objectSchema(
      { area, route: textSchema(1, 64, 'Route id or vehicle label to match, such as "1" or "Red".'), limit },
      'area',
    ),
  },
  get_traffic_flow: {
    title: 'Traffic flow',
    description:
      'Live road traffic in a city-sized area from TomTom: average speed as a share of free-flow speed, congested and closed road length, and a breakdown by road category.',
    inputSchema: objectSchema({ area }, 'area'),
  },
  get_weather: {
    title: 'Current weather',
    description:
      'Current weather at a location: conditions, temperature, feels-like, precipitation, cloud cover, wind and visibility.',
    inputSchema: objectSchema({ location }, 'location'),
  },
  get_weather_map: {
    title: 'Weather map',
    description:
      'The latest NOAA weather map image over an area: precipitation radar (contiguous US), regional or global infrared satellite clouds, or lightning density (the Americas). Returns the image itself.',
    inputSchema: objectSchema(
      { map: choiceSchema(['radar', 'satellite', 'global_satellite', 'lightning']), area },
      'map',
    ),
  },
  get_wind: {
    title: 'Wind',
    description:
      'Forecast wind 10 m above ground at a location from the GFS or IFS global model: speed and the direction it blows from.',
    inputSchema: objectSchema({ location, model: choiceSchema(['gfs', 'ifs']) }, 'location'),
  },
  get_recent_imagery: {
    title: 'Recent satellite image',
    description: `The most recent clear satellite image of an area from NASA Harmonized Landsat and Sentinel-2 (30 m), falling back to the VIIRS daily overview. Areas up to ${IMAGERY_TOOL_MAX_KM} km across. Returns the image itself.`,
    inputSchema: objectSchema({ area }, 'area'),
  },
  find_submarine_cables: {
    title: 'Submarine cables',
    description:
      'Undersea telecommunication cables and landing points from the TeleGeography map: those passing through or landing in an area, and/or those whose name matches.',
    inputSchema: objectSchema({ area, name: textSchema(2, 80), limit }),
  },
  find_infrastructure: {
    title: 'Datacenters and dams',
    description:
      'Datacenters (with operator and capacity) or dams (with river and power output) mapped in OpenStreetMap within an area, nearest the center first.',
    inputSchema: objectSchema({ kind: choiceSchema(['datacenters', 'dams']), area, limit }, 'kind', 'area'),
  },
  get_bhote_koshi_flood: {
    title: 'Bhote Koshi flood',
    description:
      'The 26 August 2026 Bhote Koshi outburst flood in Nepal as Zelmora maps it: the evidence trail of geolocated public witness posts from the collapse to Devighat in story order, the mapped flood path, and the before and after satellite imagery. A visualization, not an official hazard model; capture times are unverified.',
    inputSchema: objectSchema({ phase: textSchema(1, 40, 'Only evidence in a phase, such as "downstream passage".') }),
  },
  get_regional_brief: {
    title: 'Regional brief',
    description: 'What and where a location is, its current weather, and recent news headlines for the region.',
    inputSchema: objectSchema({ location }, 'location'),
  },
  get_cyclones: {
    title: 'Tropical cyclones',
    description:
      'Active tropical cyclones from the NOAA National Hurricane Center and Central Pacific Hurricane Center, optionally limited to an area.',
    inputSchema: objectSchema({ area }),
  },
  get_fire_perimeters: {
    title: 'Wildfire perimeters',
    description:
      'Mapped wildfire perimeters from the US WFIGS service in an area, largest first, with size, containment, cause and personnel.',
    inputSchema: objectSchema({ area, limit }, 'area'),
  },
  get_terrain_height: {
    title: 'Terrain height',
    description: `Ground elevation above sea level at up to ${TERRAIN_MAX_POINTS} points, with the geoid and ellipsoid heights.`,
    inputSchema: objectSchema(
      {
        points: {
          type: 'array',
          minItems: 1,
          maxItems: TERRAIN_MAX_POINTS,
          items: objectSchema(POINT_PROPERTIES, 'lat', 'lon'),
        },
      },
      'points',
    ),
  },
  find_military_installations: {
    title: 'Military installations',
    description: `Military installations mapped in OpenStreetMap within an area of at most ${INSTALLATION_MAX_SPAN_DEG}° on each side, nearest the center first.`,
    inputSchema: objectSchema({ area, limit }, 'area'),
  },
  get_map_features: {
    title: 'Map features',
    description:
      'Named OpenStreetMap features at a location: the administrative areas containing it, named parks, land uses and water nearby, or monuments and memorials within 2.5 km.',
    inputSchema: objectSchema(
      { location, kind: choiceSchema(['administrative_areas', 'named_places', 'monuments']), limit },
      'location',
      'kind',
    ),
  },
  situation_brief: {
    title: 'Situation brief',
    description:
      'One overview of an area: current weather, recent earthquakes, active fires, aircraft overhead, ships and tropical cyclones, each summarized with its top items. Sections that are unavailable are marked as such.',
    inputSchema: objectSchema({ area }, 'area'),
  },
  military_awareness: {
    title: 'Military awareness',
    description: `Military contacts around a location, as the military awareness panel shows them: military aircraft, other aircraft, ships and mapped military installations within ${AWARENESS_RADIUS_KM} km by default, each nearest first. Sections that are unavailable are marked as such.`,
    inputSchema: objectSchema({ location, radius_km: numberSchema(1, AWARENESS_RADIUS_KM) }, 'location'),
  },
  get_hud_caption: {
    title: 'Heads-up display caption',
    description:
      'The short heads-up display caption Zelmora would show for an area, written by the app from the same overview situation_brief gives.',
    inputSchema: objectSchema({ area }, 'area'),
  },
  // The tool adds the parts of a view (`VIEW_LINK_SCHEMA`), which only the page knows.
  show_in_zelmora: {
    title: 'Show in Zelmora',
    description:
      'Shows a view in Zelmora: in clients that display apps, the live Zelmora globe in the conversation; everywhere, a link that opens it. Pass the view another answer returned, or describe one: an area framed from above or a camera position, with chosen data layers, visual style and map, optionally following an aircraft (or riding in its cockpit view) or a satellite, and with marks drawn on the map.',
    inputSchema: objectSchema({
      view: {
        type: 'object',
        description:
          'A view another answer returned (its data.view), shown as it is; other arguments given with it change that part of it.',
      },
      area,
    }),
  },
  panel_request: {
    title: 'Zelmora panel request',
    description:
      "Loads a file or data for the Zelmora panel from the app's server. Only the panel calls this; it does not answer questions.",
    inputSchema: objectSchema({
      key: { type: 'string', description: "The panel's key, from its own page." },
      path: { type: 'string', description: "A path on the app's server, starting with /." },
      method: choiceSchema(PANEL_METHODS),
      headers: { type: 'object', description: 'Request headers; only Accept and Content-Type are sent.' },
      body: { type: 'string', description: 'The request body, base64.' },
      id: { type: 'string', description: 'Continue a response an earlier call returned in parts.' },
      offset: { type: 'integer', minimum: 0 },
    }),
  },
} as const;

export type QueryToolName = keyof typeof QUERY_TOOLS;

const QUERY_TOOL_DESCRIPTIONS: readonly ToolDescription[] = Object.entries(QUERY_TOOLS).map(([name, tool]) => ({
  name,
  ...tool,
}));

/** The query tools as the server declares them to the voice model, which has no tool for camera stills. */
export function voiceQueryToolDeclarations(): FunctionTool[] {
  return toFunctionTools(toolsForSurface(QUERY_TOOL_DESCRIPTIONS, 'voice')).map((tool) => ({
    ...tool,
    description: tool.description.replace(SNAPSHOT_HINT, ''),
  }));
}
