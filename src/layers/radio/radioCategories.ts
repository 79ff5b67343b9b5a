import { normalizeCountry } from '../../../contract/countries.ts';
import { haversineKm, type LatLon } from '../../../contract/geo.ts';
import type { RadioStation } from '../../../contract/radio.ts';

/** In the order in which they are offered. */
// biome-ignore format: a table
const CATEGORIES: Readonly<Record<string, { label: string; color: string; badge?: string; keywords?: string[] }>> = {
  all: { label: 'All', color: '#b9fbff' },
  news: { label: 'News', color: '#44adff', badge: 'NEWS', keywords: ['news', 'current affairs', 'journalism'] },
  talk: { label: 'Talk', color: '#f2b84b', badge: 'TALK', keywords: ['talk', 'spoken word', 'interview', 'podcast'] },
  weather: { label: 'Weather / Emergency', color: '#ff5c78', badge: 'WEATHER', keywords: ['weather', 'emergency', 'noaa'] },
  'public-safety': { label: 'Public Safety', color: '#ff8b4a', badge: 'SAFETY', keywords: ['public safety', 'scanner', 'police', 'fire', 'ems', 'dispatch', 'emergency'] },
  'aviation-marine': { label: 'Aviation / Marine', color: '#a87cff', badge: 'AIR / SEA', keywords: ['aviation', 'air traffic', 'atc', 'airport', 'marine', 'maritime', 'coast guard'] },
  'traffic-transit': { label: 'Traffic / Transit', color: '#ffd166', badge: 'TRANSIT', keywords: ['traffic', 'transit', 'transport', 'rail', 'metro'] },
  music: { label: 'Music', color: '#54d17a', badge: 'MUSIC', keywords: ['music', 'hits', 'songs'] },
  other: { label: 'Other', color: '#9aa7b3', badge: 'OTHER' },
};

// biome-ignore format: a table
const RADIO_GENRES = [
  'Alternative', 'Ambient', 'Blues', 'Classical', 'Country', 'Dance', 'Electronic', 'Folk', 'Funk', 'Hip-Hop', 'House', 'Indie',
  'Jazz', 'Latin', 'Metal', 'Oldies', 'Pop', 'Punk', 'R&B', 'Reggae', 'Rock', 'Soul', 'Techno', 'Trance', 'World',
].map((label) => ({ key: normalizeRadioTag(label), label }));

/** Decides a station's own category, where several fit. */
const RADIO_CATEGORY_PRIORITY = [
  'news',
  'public-safety',
  'weather',
  'aviation-marine',
  'traffic-transit',
  'talk',
  'music',
  'other',
];

export interface RadioCategory {
  readonly id: string;
  readonly label: string;
  readonly color: string;
  readonly count: number;
}

const known = new WeakMap<RadioStation, ReadonlySet<string>>();

function normalizeRadioTag(value: string | null | undefined): string {
  return (value ?? '').trim().toLowerCase().replace(/[_-]+/g, ' ').replace(/\s+/g, ' ').slice(0, 80);
}

function categoriesOf(station: RadioStation): ReadonlySet<string> {
  let ids = known.get(station);
  if (ids) return ids;
  const tags = station.tags.map(normalizeRadioTag).join('\n');
  const genres = RADIO_GENRES.filter(({ key }) => tags.includes(key)).map(({ key }) => `genre:${key}`);
  const kinds = Object.keys(CATEGORIES).filter((id) => CATEGORIES[id]!.keywords?.some((word) => tags.includes(word)));
  if (genres.length > 0) kinds.push('music');
  ids = new Set(['all', ...genres, ...(kinds.length > 0 ? kinds : ['other'])]);
  known.set(station, ids);
  return ids;
}

function stationMatchesRadioCategory(station: RadioStation, categoryId: string): boolean {
  return categoriesOf(station).has(categoryId);
}

export function filterRadioStations(stations: readonly RadioStation[], categoryId = 'all'): RadioStation[] {
  return stations.filter((station) => stationMatchesRadioCategory(station, categoryId));
}

/** The fixed ones always, and the genres that some station plays. */
export function buildRadioCategories(stations: readonly RadioStation[]): RadioCategory[] {
  const entry = (id: string, label: string) => ({
    id,
    label,
    color: radioCategoryColor(id),
    count: filterRadioStations(stations, id).length,
  });
  const fixed = Object.entries(CATEGORIES).map(([id, { label }]) => entry(id, label));
  const genres = RADIO_GENRES.map(({ key, label }) => entry(`genre:${key}`, label)).filter(({ count }) => count > 0);
  return fixed.toSpliced(-1, 0, ...genres);
}

const lookOf = (categoryId: string) =>
  CATEGORIES[categoryId.startsWith('genre:') ? 'music' : categoryId] ?? CATEGORIES.other!;

export function radioCategoryColor(categoryId: string): string {
  return lookOf(categoryId).color;
}

export function radioClusterBadgeText(categoryId: string, count: number): string {
  return `${count} ${lookOf(categoryId).badge}`;
}

export function radioStationCategoryId(station: RadioStation): string {
  return RADIO_CATEGORY_PRIORITY.find((id) => stationMatchesRadioCategory(station, id))!;
}

/** What most of them are; under a filter, that. */
export function radioClusterCategoryId(stations: readonly RadioStation[], filter = 'all'): string {
  if (filter !== 'all') return filter;
  const own = stations.map(radioStationCategoryId);
  const counts = RADIO_CATEGORY_PRIORITY.map((id) => own.filter((each) => each === id).length);
  return RADIO_CATEGORY_PRIORITY[counts.indexOf(Math.max(...counts))]!;
}

/** The nearest first. */
export function rankRadioStationsForViewport(
  stations: readonly RadioStation[],
  anchor: LatLon | null,
  { preferEnglish = false } = {},
): RadioStation[] {
  return stations
    .map((station) => ({
      station,
      tier:
        preferEnglish && !station.languages.some((language) => /^(en|eng)$|^english/.test(normalizeRadioTag(language)))
          ? 1
          : 0,
      km: anchor ? haversineKm(anchor.lat, anchor.lon, station.lat, station.lon) : 0,
    }))
    .sort((a, b) => a.tier - b.tier || a.km - b.km)
    .map(({ station }) => station);
}

export interface RadioRequest {
  readonly categoryId?: string;
  readonly anchor?: LatLon | null;
  /** One that names no country finds nothing. */
  readonly country?: string | null;
  readonly stationQuery?: string | null;
}

export function rankRadioStationsForRequest(stations: readonly RadioStation[], request: RadioRequest): RadioStation[] {
  const { valid, empty, code } = normalizeCountry(request.country);
  if (!valid) return [];
  const query = normalizeRadioTag(request.stationQuery);
  const matching = filterRadioStations(stations, request.categoryId).filter(
    ({ id, name, state, country, countryCode, tags }) => {
      if (!empty && countryCode.toUpperCase() !== code && normalizeCountry(country).code !== code) return false;
      return [id, name, state, country, countryCode, ...tags].some((text) => normalizeRadioTag(text).includes(query));
    },
  );
  return rankRadioStationsForViewport(matching, request.anchor ?? null);
}
