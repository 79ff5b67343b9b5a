import type { RadioStation } from '../../../contract/radio.ts';
import { ToolError } from '../runtime/toolError.ts';
import { resolveArea } from './shared/areas.ts';
import { queryTool } from './shared/queryTool.ts';
import { capRows, inArea, nearestRows, plural, roundPoint, sentence } from './shared/results.ts';
import { layerView } from './shared/views.ts';

export const findRadioStations = queryTool(
  'find_radio_stations',
  ['radio'],
  async ({ query, limit, ...args }, context) => {
    if (!args.area && !query) throw new ToolError('invalid_arguments', 'Give an area, a query or both');
    const { services, signal } = context;
    const area = args.area && (await resolveArea(args.area, context));
    const { stations, stale, degraded } = await services.radio.getDirectory({ signal });
    const words = query?.toLowerCase().split(/\s+/) ?? [];
    const matching = stations.filter(({ name, tags, languages, country, state }) => {
      const text = [name, ...tags, ...languages, country, state].join(' ').toLowerCase();
      return words.every((word) => text.includes(word));
    });
    const rows = area
      ? nearestRows(area, matching, { at: (station) => station, row: stationRow })
      : matching.map(stationRow);
    return {
      summary: sentence(
        `${plural(rows.length, 'radio station')}${query ? ` matching "${query}"` : ''}${inArea(area)}`,
        `from a directory of ${stations.length} popular stations`,
        stale && 'the directory may be stale',
        degraded && 'the directory is incomplete right now',
      ),
      data: {
        view: area ? layerView(services, 'radio', area) : null,
        ...capRows(rows, limit),
        directory_size: stations.length,
        stale,
        degraded,
      },
    };
  },
);

function stationRow(station: RadioStation) {
  return {
    id: station.id,
    name: station.name,
    country: station.country || null,
    state: station.state || null,
    tags: station.tags,
    languages: station.languages,
    codec: station.codec,
    bitrate_kbps: station.bitrate,
    stream_url: station.streamUrl,
    homepage: station.homepage,
    ...roundPoint(station, 4),
  };
}
