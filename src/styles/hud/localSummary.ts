import { degrees, haversineKm, type LatLon, radians } from '../../../contract/geo.ts';
import type { FeedProvenance } from '../../data/feedProvenance.ts';
import type { HudMetrics } from './hudReadouts.ts';

export const AWAITING_TELEMETRY = 'Awaiting telemetry...';

export interface KnownPoint extends LatLon {
  readonly city: string;
  readonly name: string;
}

/** Edges in radians, as the engine gives them. West exceeds east across the antimeridian. */
type ViewRectangle = Readonly<Record<'west' | 'south' | 'east' | 'north', number>>;

export interface LocalSummaryInput {
  mode: string;
  metrics: HudMetrics;
  /** Undefined when the camera sees nothing of the globe. */
  rectangle: ViewRectangle | undefined;
  knownPoints: readonly KnownPoint[];
  feeds: FeedProvenance;
}

const NEAR_KM = 150;
const KM_PER_DEGREE = 111;
const BANDS = [
  [1200, 'STREET'],
  [5000, 'CITY'],
  [30_000, 'METRO'],
  [250_000, 'REGIONAL'],
] as const;
/** The first that holds the point names it. */
const REGIONS = [
  { name: 'NORTH AMERICA', south: 5, north: 83, west: -170, east: -50 },
  { name: 'SOUTH AMERICA', south: -60, north: 15, west: -90, east: -30 },
  { name: 'EUROPE', south: 34, north: 72, west: -25, east: 45 },
  { name: 'AFRICA', south: -35, north: 38, west: -20, east: 55 },
  { name: 'ASIA', south: 5, north: 80, west: 45, east: 180 },
  { name: 'OCEANIA', south: -50, north: 5, west: 110, east: 180 },
];

/** The summary line as the page can write it without the server. */
export function composeLocalSummary({ mode, metrics, rectangle, knownPoints, feeds }: LocalSummaryInput): string {
  const { latDeg, lonDeg, altM, altMslM, sunEl, ona } = metrics;
  const band = BANDS.find(([belowM]) => altM < belowM)?.[1] ?? 'GLOBAL';
  // From so high, no single landmark is what one sees.
  const landmarks = band === 'GLOBAL' ? [] : knownPoints;
  const offsetHours = Math.round(lonDeg / 15);
  const parts = [
    `${mode} ${band} ${hudLocationLabel(latDeg, lonDeg, landmarks)}`,
    regionOf(latDeg, lonDeg),
    `ALT ${altMslM >= 1000 ? `${(altMslM / 1000).toFixed(1)}KM` : `${Math.round(altMslM)}M`}`,
    `WINDOW ${rectangle ? formatWindow(rectangle, latDeg) : 'N/A'}`,
    `SUN ${Math.round(sunEl)}°`,
    `ONA ${Math.round(ona)}°`,
    `UTC${offsetHours >= 0 ? '+' : ''}${offsetHours}`,
    feedNote(feeds),
  ];
  return parts.filter(Boolean).join(' | ');
}

/** The state that a summary has to name; null while all is well. */
export function troubleOf({ overall }: Pick<FeedProvenance, 'overall'>): string | null {
  return !overall || overall === 'nominal' || overall === 'off' ? null : overall.toUpperCase();
}

function hudLocationLabel(lat: number, lon: number, knownPoints: readonly KnownPoint[]): string {
  const [nearest] = knownPoints
    .map((point) => ({ ...point, km: haversineKm(lat, lon, point.lat, point.lon) }))
    .sort((a, b) => a.km - b.km);
  if (nearest && nearest.km <= NEAR_KM) {
    return `NEAR ${nearest.name} (${nearest.city}) ${Math.round(nearest.km)}KM`.toUpperCase();
  }
  return `SECTOR ${Math.abs(lat).toFixed(2)}${lat >= 0 ? 'N' : 'S'} ${Math.abs(lon).toFixed(2)}${lon >= 0 ? 'E' : 'W'}`;
}

function regionOf(lat: number, lon: number): string {
  if (lat > 72) return 'ARCTIC';
  if (lat < -60) return 'ANTARCTIC';
  const region = REGIONS.find(
    ({ south, north, west, east }) => lat >= south && lat <= north && lon >= west && lon <= east,
  );
  return region?.name ?? (lat >= 0 ? 'NORTHERN OCEANIC GRID' : 'SOUTHERN OCEANIC GRID');
}

function formatWindow({ west, south, east, north }: ViewRectangle, latDeg: number): string {
  const spanDeg = degrees(east - west) + (east < west ? 360 : 0);
  const toKm = (sideDeg: number) => Math.max(1, Math.round(sideDeg * KM_PER_DEGREE));
  return `${toKm(spanDeg * Math.cos(radians(latDeg)))}x${toKm(degrees(north - south))}KM`;
}

function feedNote(feeds: FeedProvenance): string | null {
  const trouble = troubleOf(feeds);
  const troubled = feeds.layers.filter(({ feedState }) => feedState !== 'nominal' && feedState !== 'off');
  const names = troubled.slice(0, 2).map(({ name }) => (name || 'LAYER').toUpperCase());
  return trouble && `${trouble} ${names.join('/')}`;
}
