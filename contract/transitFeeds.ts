/** The public-transit feeds, and how a route's id tells its mode. The feeds' addresses are the server's matter. */
import { haversineKm, type LatLon } from './geo.ts';

const TRANSIT_MODES = ['bus', 'tram', 'subway', 'rail', 'ferry', 'unknown'] as const;
export type TransitMode = (typeof TRANSIT_MODES)[number];

export interface TransitFeed {
  readonly id: string;
  readonly name: string;
  readonly operator: string;
  readonly region: string;
  readonly center: LatLon;
  /** The feed is loaded while the middle of the view is this near. */
  readonly loadRadiusKm: number;
  /** The server keeps each vehicle's last quarter of an hour. */
  readonly historyRetention?: boolean;
  /** What the operator demands with every request. */
  readonly headers?: Readonly<Record<string, string>>;
  readonly license: string;
  readonly licenseUrl: string;
  readonly attribution: string;
  /** Without a rule every vehicle counts as a bus. */
  readonly routeMode?: (routeId: string) => TransitMode;
}

const CC_BY = { license: 'CC BY 4.0', licenseUrl: 'https://creativecommons.org/licenses/by/4.0/' };

/** All are credited as text: several licences forbid the use of logos and trademarks. */
export const TRANSIT_FEEDS: readonly TransitFeed[] = [
  {
    id: 'mbta',
    name: 'MBTA',
    operator: 'Massachusetts Bay Transportation Authority',
    region: 'Boston, MA',
    center: { lat: 42.3601, lon: -71.0589 },
    loadRadiusKm: 70,
    historyRetention: true,
    license: 'MassDOT Developers License Agreement',
    licenseUrl: 'https://www.mbta.com/developers',
    attribution: 'MBTA / MassDOT',
    routeMode: mbtaRouteMode,
  },
  {
    id: 'capmetro-austin',
    name: 'CapMetro',
    operator: 'Capital Metropolitan Transportation Authority',
    region: 'Austin, TX',
    center: { lat: 30.2672, lon: -97.7431 },
    loadRadiusKm: 60,
    license: 'CapMetro Developer Tools license',
    licenseUrl: 'https://www.capmetro.org/metrolabs',
    attribution: 'Capital Metropolitan Transportation Authority — data.texas.gov',
  },
  {
    id: 'metrotransit-msp',
    name: 'Metro Transit',
    operator: 'Metro Transit (Metropolitan Council)',
    region: 'Minneapolis–St Paul, MN',
    center: { lat: 44.9778, lon: -93.265 },
    loadRadiusKm: 70,
    license: 'Public Metro Transit vehicle position data',
    licenseUrl: 'https://svc.metrotransit.org/',
    attribution: 'Metro Transit — Metropolitan Council',
    routeMode: metroTransitRouteMode,
  },
  {
    id: 'hsl-helsinki',
    name: 'HSL',
    operator: 'Helsinki Region Transport (HSL)',
    region: 'Helsinki, Finland',
    center: { lat: 60.1699, lon: 24.9384 },
    loadRadiusKm: 70,
    ...CC_BY,
    attribution: 'HSL (Helsinki Region Transport)',
    routeMode: hslRouteMode,
  },
  {
    id: 'ovapi-nl',
    name: 'OVapi',
    operator: 'Stichting OpenGeo (NDOV data)',
    region: 'Netherlands',
    center: { lat: 52.2, lon: 5.3 },
    loadRadiusKm: 220,
    license: 'Free to use per the OVapi README (best effort, no SLA)',
    licenseUrl: 'https://gtfs.ovapi.nl/README',
    attribution: 'OVapi / Stichting OpenGeo — Dutch integrated real-time transit data',
  },
  {
    id: 'entur-norway',
    name: 'Entur',
    operator: 'Entur AS (Norwegian national transit data)',
    region: 'Norway',
    center: { lat: 64, lon: 11.5 },
    loadRadiusKm: 720,
    headers: { 'ET-Client-Name': 'zelmora-transit' },
    license: 'Norwegian Licence for Open Government Data (NLOD)',
    licenseUrl: 'https://data.norge.no/nlod/en/2.0',
    attribution: 'Entur — data under NLOD',
    routeMode: enturRouteMode,
  },
  {
    id: 'translink-seq',
    name: 'TransLink',
    operator: 'TransLink (Queensland Government)',
    region: 'South East Queensland, Australia',
    center: { lat: -27.4698, lon: 153.0251 },
    loadRadiusKm: 150,
    ...CC_BY,
    attribution: 'TransLink — Queensland Government (CC BY 4.0)',
  },
];

export function transitFeedById(id: string): TransitFeed | null {
  return TRANSIT_FEEDS.find((feed) => feed.id === id) ?? null;
}

/** The nearest first. */
export function transitFeedsNear(lat: number, lon: number, extraKm = 0): TransitFeed[] {
  const distanceKm = ({ center }: TransitFeed) => haversineKm(lat, lon, center.lat, center.lon);
  return TRANSIT_FEEDS.filter((feed) => distanceKm(feed) <= feed.loadRadiusKm + Math.max(0, extraKm)).sort(
    (a, b) => distanceKm(a) - distanceKm(b),
  );
}

export function resolveTransitMode({ routeMode }: TransitFeed, routeId?: string): TransitMode {
  return routeMode && routeId ? routeMode(routeId) : 'bus';
}

/** False when the mode is only a guess. */
export function hasRouteMode({ routeMode }: TransitFeed, routeId?: string): boolean {
  return Boolean(routeMode && routeId);
}

function mbtaRouteMode(id: string): TransitMode {
  if (/^(Red|Orange|Blue)\b/.test(id)) return 'subway';
  if (/^(Green|Mattapan)/.test(id)) return 'tram';
  return id.startsWith('CR-') ? 'rail' : id.startsWith('Boat-') ? 'ferry' : 'bus';
}

function metroTransitRouteMode(id: string): TransitMode {
  return id === '901' || id === '902' ? 'tram' : id === '888' ? 'rail' : 'bus';
}

function hslRouteMode(id: string): TransitMode {
  if (id.startsWith('31M')) return 'subway';
  if (/^10(0[1-9]|10|15)/.test(id)) return 'tram';
  return id.startsWith('1019') ? 'ferry' : /^300[\dA-Z]/.test(id) ? 'rail' : 'bus';
}

function enturRouteMode(id: string): TransitMode {
  return /^(VYG|GJB|SJN|FLT|GOA|NSB|VYT|FLB)(:|$)/.test(id) ? 'rail' : 'bus';
}
