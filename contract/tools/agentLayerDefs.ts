/** What the agent knows of each data layer, as it is written down. `agentLayers.ts` has the tables made from it. */

/** A type (number, text, flag, or time in milliseconds since 1970) and, for numbers, a unit. */
type AgentFieldDef = readonly [type: 'n' | 't' | 'f' | 'ms', unit?: string];

export interface AgentLayerDef {
  readonly id: string;
  /** What users call the layer. */
  readonly aliases: readonly string[];
  /** What its records are called when they are counted. The first alias unless given. */
  readonly noun?: string;
  /** The agent may switch it. True unless given. */
  readonly toggle?: boolean;
  /** `get_entity_context` may be asked about it. */
  readonly context?: boolean;
  /** Its contacts move, and the camera can follow them. */
  readonly track?: boolean;
  /** Why it has nothing to count. */
  readonly noQuery?: string;
  readonly query?: {
    /** The properties of the layer's analyst records, besides `id`, `lat` and `lon`. `AnalystRecord` is their type. */
    readonly fields: Readonly<Record<string, AgentFieldDef>>;
    /** The field that dates a record. */
    readonly timeField?: string;
    /** The span of time that the data covers. */
    readonly window?: string;
    /** Told with answers that depend on distance. */
    readonly caveat?: string;
    /** Where its source looks, if not everywhere. Told with a count of none. */
    readonly area?: string;
  };
}

const AIRCRAFT_FIELDS = {
  altitudeM: ['n', 'm'],
  speedMps: ['n', 'm/s'],
  verticalRateMps: ['n', 'm/s'],
  heading: ['n', 'deg'],
  callsign: ['t'],
  icao24: ['t'],
  originCountry: ['t'],
  operator: ['t'],
  aircraftClass: ['t'],
  military: ['f'],
  onGround: ['f'],
} as const;

export const AGENT_LAYER_DEFS = [
  {
    id: 'flights',
    aliases: ['planes', 'aircraft', 'air traffic'],
    noun: 'aircraft',
    track: true,
    query: { fields: { ...AIRCRAFT_FIELDS, routeOrigin: ['t'], routeDestination: ['t'] } },
  },
  {
    id: 'military',
    aliases: ['military flights', 'military aircraft', 'military planes'],
    noun: 'military aircraft',
    track: true,
    query: { fields: AIRCRAFT_FIELDS },
  },
  {
    id: 'local-adsb',
    aliases: ['my receiver', 'local adsb', 'local ads-b', 'my antenna', 'my sdr'],
    noun: 'aircraft',
    context: true,
    query: {
      fields: {
        altitudeM: ['n', 'm'],
        speedKts: ['n', 'kn'],
        heading: ['n', 'deg'],
        callsign: ['t'],
        icao24: ['t'],
        onGround: ['f'],
      },
    },
  },
  {
    id: 'ais-live-vessels',
    aliases: ['ships', 'vessels', 'boats', 'ais', 'live vessels'],
    context: true,
    track: true,
    query: {
      fields: {
        speedKts: ['n', 'kn'],
        courseDeg: ['n', 'deg'],
        name: ['t'],
        mmsi: ['t'],
        shipType: ['t'],
        destination: ['t'],
      },
    },
  },
  {
    id: 'satellites',
    aliases: ['satellite', 'sats'],
    noun: 'satellites',
    track: true,
    query: {
      fields: {
        altitudeM: ['n', 'm'],
        speedMps: ['n', 'm/s'],
        name: ['t'],
        noradId: ['t'],
        satelliteClass: ['t'],
        group: ['t'],
      },
      caveat: 'distance is ground distance, not overhead',
    },
  },
  {
    id: 'rocket-launches',
    aliases: ['rocket launches', 'launches', 'space missions', 'space mission', 'missions'],
    noun: 'launches',
    query: {
      fields: {
        name: ['t'],
        provider: ['t'],
        status: ['t'],
        launchSite: ['t'],
        missionName: ['t'],
        launchTimeMs: ['ms'],
        hoursUntil: ['n', 'h'],
      },
      window: 'past 30 d and upcoming',
    },
  },
  {
    id: 'earthquakes',
    aliases: ['quakes', 'seismic'],
    noun: 'earthquakes',
    query: {
      fields: { magnitude: ['n'], depthKm: ['n', 'km'], place: ['t'], timeMs: ['ms'] },
      timeField: 'timeMs',
      window: 'last 24 h',
    },
  },
  {
    id: 'local-firms',
    aliases: ['fires', 'wildfires', 'active fires', 'firms'],
    context: true,
    query: {
      fields: { frp: ['n', 'MW'], confidence: ['n', '0-1'], satellite: ['t'], sensor: ['t'], acqTime: ['ms'] },
      timeField: 'acqTime',
      window: 'last 24 h',
    },
  },
  {
    id: 'fire-perimeters',
    aliases: ['fire perimeters', 'wildfire perimeters', 'burn areas', 'perimeters'],
    query: {
      fields: {
        acres: ['n', 'acres'],
        containedPct: ['n', '%'],
        personnel: ['n'],
        costToDate: ['n', 'USD'],
        name: ['t'],
        state: ['t'],
        county: ['t'],
        cause: ['t'],
        behavior: ['t'],
        complexity: ['t'],
        discoveredTime: ['ms'],
      },
      timeField: 'discoveredTime',
      area: 'the United States only',
    },
  },
  {
    id: 'weather-cyclones',
    aliases: ['cyclones', 'hurricanes', 'typhoons', 'tropical storms'],
    noun: 'storms',
    query: {
      fields: { name: ['t'], classification: ['t'], basin: ['t'], windKt: ['n', 'kn'], pressureHpa: ['n', 'hPa'] },
    },
  },
  {
    id: 'weather-radar',
    aliases: ['weather radar', 'radar', 'rain', 'weather'],
    noQuery: 'map overlay; no countable records',
  },
  {
    id: 'weather-satellite',
    aliases: ['weather satellite', 'clouds', 'cloud imagery'],
    noQuery: 'map overlay; no countable records',
  },
  {
    id: 'weather-lightning',
    aliases: ['lightning', 'lightning strikes'],
    noQuery: 'map overlay; no countable records',
  },
  {
    id: 'wind',
    aliases: ['winds', 'wind map'],
    noQuery: 'map overlay; no countable records',
  },
  {
    id: 'traffic',
    aliases: ['street traffic', 'road traffic', 'congestion'],
    noQuery: 'road-speed overlay; no countable records',
  },
  {
    id: 'transit',
    aliases: ['buses', 'trains', 'public transit', 'trams', 'subway'],
    noun: 'transit vehicles',
    query: {
      fields: {
        mode: ['t'],
        routeId: ['t'],
        speedMps: ['n', 'm/s'],
        courseDeg: ['n', 'deg'],
        status: ['t'],
        occupancy: ['t'],
      },
    },
  },
  {
    id: 'bikeshare',
    aliases: ['bike share', 'bikes', 'bike stations'],
    noun: 'bike stations',
    query: {
      fields: {
        bikesAvailable: ['n'],
        docksAvailable: ['n'],
        capacity: ['n'],
        name: ['t'],
        city: ['t'],
        renting: ['f'],
      },
    },
  },
  {
    id: 'cctv',
    aliases: ['traffic cameras', 'cameras', 'webcams'],
    noQuery: 'use control_cctv',
  },
  {
    id: 'alpr-cameras',
    aliases: [
      'flock cameras',
      'license plate readers',
      'alpr',
      'alpr cameras',
      'license plate cameras',
      'plate readers',
    ],
    noun: 'plate readers',
    context: true,
    query: { fields: { operator: ['t'], manufacturer: ['t'], cameraType: ['t'], directionDeg: ['n', 'deg'] } },
  },
  {
    id: 'radio',
    aliases: ['internet radio', 'radio stations'],
    noQuery: 'use control_radio',
  },
  {
    id: 'street-level',
    aliases: ['street level', 'street-level imagery', 'mapillary'],
    noQuery: 'street-level imagery; no countable records',
  },
  {
    id: 'recent-imagery',
    aliases: ['recent satellite imagery', 'recent imagery', 'latest imagery', 'new imagery'],
    noQuery: 'imagery tiles; no countable records',
  },
  {
    id: 'directions',
    aliases: ['driving directions', 'directions panel'],
    noQuery: 'use annotate_map type=route',
  },
  {
    id: 'military-installations',
    aliases: ['military bases', 'bases', 'installations'],
    context: true,
    query: { fields: { name: ['t'], class: ['t'], kind: ['t'] } },
  },
  {
    id: 'local-datacenters',
    aliases: ['datacenters', 'data centers', 'data centres'],
    context: true,
    query: { fields: { name: ['t'], operator: ['t'], capacity: ['t'] } },
  },
  {
    id: 'local-dams',
    aliases: ['dams'],
    context: true,
    query: { fields: { name: ['t'], operator: ['t'], river: ['t'], output: ['t'] } },
  },
  {
    id: 'telegeography-submarine-cables',
    aliases: ['submarine cables', 'undersea cables', 'cables', 'telegeography'],
    noQuery: 'cable records are not loaded for queries',
  },
  {
    id: 'military-awareness',
    aliases: [],
    toggle: false,
    noQuery: 'use set_context_mode contacts',
  },
] as const satisfies readonly AgentLayerDef[];
