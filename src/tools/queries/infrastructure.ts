import { INSTALLATION_MAX_SPAN_DEG } from '../../../contract/tools/queryArguments.ts';
import { linesOf } from '../../layers/infrastructure/cables/cableStems.ts';
import type { CableFeature } from '../../layers/infrastructure/cables/cablesSource.ts';
import { joinSignals, raceWithAbort } from '../../lib/abort.ts';
import { ToolError } from '../runtime/toolError.ts';
import { areaContains, boxOf, pointOf, requireSmallBox, resolveArea } from './shared/areas.ts';
import { queryTool } from './shared/queryTool.ts';
import { capRows, inArea, nearestRows, plural, roundPoint, sentence } from './shared/results.ts';
import { lineTouchesArea, toLatLon } from './shared/shapes.ts';
import { layerView } from './shared/views.ts';

const OSM_ATTRIBUTION = '© OpenStreetMap contributors (ODbL 1.0)';
const INFRASTRUCTURE_KINDS = {
  datacenters: { layerId: 'local-datacenters', noun: 'datacenter', attribution: OSM_ATTRIBUTION },
  dams: { layerId: 'local-dams', noun: 'dam', attribution: `${OSM_ATTRIBUTION}, via Open Infrastructure Map` },
} as const;
const CABLE_ATTRIBUTION = '© TeleGeography — https://www.submarinecablemap.com/ (CC BY-NC-SA 3.0)';
const INSTALLATION_NAMES_WAIT_MS = 5_000;
/** Until the user fetches the full packs, the page comes with small samples of some. */
const SAMPLE_NOTE = 'from a small sample, not the full map';

export const findInfrastructure = queryTool('find_infrastructure', ['infrastructure'], async (args, context) => {
  const { services, signal } = context;
  const { layerId, noun, attribution } = INFRASTRUCTURE_KINDS[args.kind];
  const area = await resolveArea(args.area, context);
  const rows = nearestRows(area, await services.infrastructure.getRecords(layerId, { signal }), {
    at: (site) => site,
    row: ({ name, operator, capacity, river, output, ...site }) => ({
      name,
      operator,
      ...(args.kind === 'dams' ? { river, output } : { capacity }),
      ...roundPoint(site),
    }),
  });
  return {
    summary: `${plural(rows.length, `mapped ${noun}`)} in ${area.label}.`,
    data: { view: layerView(services, layerId, area), ...capRows(rows, args.limit), attribution },
  };
});

export const findSubmarineCables = queryTool(
  'find_submarine_cables',
  ['cables'],
  async ({ name, limit, ...args }, context) => {
    if (!args.area && !name) throw new ToolError('invalid_arguments', 'Give an area, a name or both');
    const area = args.area && (await resolveArea(args.area, context));
    const { cables, landingPoints, label } = await context.services.cables.fetch(context.signal);
    const rows = cables.features
      .filter((cable) => !area || linesOf(cable).some((line) => lineTouchesArea(line, area)))
      .map(namedRow)
      .filter((row) => row.name !== '' && row.name.toLowerCase().includes(name?.toLowerCase() ?? ''))
      .sort((a, b) => a.name.localeCompare(b.name));
    const landings =
      area &&
      landingPoints.features
        .flatMap((point) =>
          point.geometry.type === 'Point' ? [{ ...namedRow(point), ...toLatLon(point.geometry.coordinates) }] : [],
        )
        .filter((row) => row.name && areaContains(area, row));
    const found = `${plural(rows.length, 'submarine cable')}${name ? ` matching "${name}"` : ''}${inArea(area)}`;
    return {
      summary: sentence(
        landings ? `${found}, with ${plural(landings.length, 'landing point')}` : found,
        cables.sample && SAMPLE_NOTE,
      ),
      data: {
        view: layerView(context.services, 'telegeography-submarine-cables', area),
        ...capRows(rows, limit),
        landing_points: landings ? capRows(landings, limit) : null,
        attribution: cables.sample ? label : CABLE_ATTRIBUTION,
      },
    };
  },
);

export const findMilitaryInstallations = queryTool(
  'find_military_installations',
  ['installations'],
  async (args, context) => {
    const { services, signal } = context;
    const area = await resolveArea(args.area, context);
    requireSmallBox(area, INSTALLATION_MAX_SPAN_DEG);
    const first = await services.installations.getMappedSites(boxOf(area), { exact: true, thinned: false, signal });
    const named =
      first.enrichment &&
      (await raceWithAbort(
        first.enrichment,
        joinSignals(signal, AbortSignal.timeout(INSTALLATION_NAMES_WAIT_MS)),
      ).catch(() => null));
    signal?.throwIfAborted();
    const { records, saturated, isSample, source = null } = named ?? first;
    const namesPending = named === null;
    const rows = nearestRows(area, records, {
      at: pointOf,
      row: (site) => ({
        id: site.id,
        name: site.name || null,
        kind: site.kind,
        class: site.class,
        ...roundPoint(pointOf(site)),
      }),
    });
    return {
      summary: sentence(
        `${plural(rows.length, 'mapped military installation')} in ${area.label}`,
        saturated && 'partial: the source returned only some sites',
        namesPending && 'site names are still loading',
        isSample && SAMPLE_NOTE,
      ),
      data: {
        view: layerView(services, 'military-installations', area),
        ...capRows(rows, args.limit),
        complete: !saturated && !isSample,
        names_pending: namesPending,
        source,
      },
    };
  },
);

function namedRow({ id, properties }: CableFeature) {
  return { id: properties.id ?? id ?? null, name: properties.name ?? '' };
}
