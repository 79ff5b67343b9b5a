import { allPlaces, type Place } from '../earth/places.ts';
import type { WorldService } from '../service.ts';

const TAGS = [
  'pop,hits',
  'news,talk',
  'jazz',
  'rock',
  'classical',
  'talk',
  '',
  'Hip-Hop',
  'weather',
  'scanner,police',
  'atc',
  'folk',
];

/** A station in each large town. Their streams must be public addresses, so none of them sounds unless a test answers it. */
export const radioBrowser: WorldService = {
  name: 'radio-browser',
  settings: { ZLM_RADIO_BROWSER_URL: '', ZLM_ANY_RADIO_BROWSER_URL: '' },
  handle(_request, path) {
    if (path.startsWith('/json/url/')) return Response.json({ ok: true });
    return Response.json(allPlaces().slice(0, 3_300).map(stationOf));
  },
};

/** With the oddities of the real directory, each in its turn. */
function stationOf({ name, country, lat, lon }: Place, rank: number) {
  const url = `https://radio.example/${rank}.mp3`;
  return {
    stationuuid: `5a1d0000-0000-4000-8000-${rank.toString(16).padStart(12, '0')}`,
    name: rank % 3 === 0 ? ` Radio ${name}\t${(88 + (rank % 199) / 10).toFixed(1)} FM` : `Voice of ${name}`,
    url,
    url_resolved: rank % 2 === 0 ? url : '',
    homepage: rank % 4 === 0 ? 'https://radio.example/' : '',
    tags: TAGS[rank % TAGS.length],
    country: '',
    countrycode: rank % 7 === 0 ? country.toLowerCase() : country,
    state: name,
    language: ['US', 'GB', 'AU'].includes(country) ? 'english' : '',
    codec: rank % 29 === 28 ? 'UNKNOWN' : 'MP3',
    bitrate: rank % 5 === 4 ? 0 : 128,
    hls: Number(rank % 31 === 30),
    lastcheckok: 1,
    geo_lat: lat,
    geo_long: rank % 97 === 96 ? null : lon,
  };
}
