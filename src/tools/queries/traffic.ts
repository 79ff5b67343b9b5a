import type { Box } from '../../../contract/geo.ts';
import { ToolError } from '../runtime/toolError.ts';
import { boxOf, requirePlainBox, resolveArea } from './shared/areas.ts';
import { type QueryContext, queryTool } from './shared/queryTool.ts';
import { roundTo } from './shared/results.ts';
import { clipLineToArea, lineLengthKm } from './shared/shapes.ts';
import { layerView } from './shared/views.ts';

const TRAFFIC_DETAIL_ZOOMS = [12, 11, 10, 9];
/** Of free-flow speed. */
const CONGESTED_BELOW = 0.5;

interface Stretch {
  readonly category: string;
  readonly km: number;
  /** Speed as a share of free-flow speed; not a number where nothing was measured. */
  readonly level: number;
  readonly closure: boolean;
}

export const getTrafficFlow = queryTool('get_traffic_flow', ['traffic'], async (args, context) => {
  const { services, signal } = context;
  const area = await resolveArea(args.area, context);
  requirePlainBox(area);
  const { hasKey } = await services.traffic.getStatus({ signal });
  if (!hasKey) throw new ToolError('unavailable', 'Live traffic needs a TomTom key configured for this server');
  const { segments, partial } = await readFinestFlow(boxOf(area), context);

  const stretches = segments.flatMap(({ coords, roadCategory, level, closure }) =>
    clipLineToArea(coords, area).map((line) => ({
      category: roadCategory || 'other',
      km: lineLengthKm(line),
      level,
      closure,
    })),
  );
  const { road_km: _, ...overall } = measure(stretches);
  const byCategory = [...new Set(stretches.map(({ category }) => category))].map((category) => {
    const { road_km, speed_pct_of_free_flow, congested_km } = measure(
      stretches.filter((each) => each.category === category),
    );
    return { category, road_km, speed_pct_of_free_flow, congested_km };
  });
  const figures = [
    `${overall.speed_pct_of_free_flow ?? 'unknown'}% of free-flow speed on average`,
    `${overall.congested_km} km congested of ${overall.measured_km} km measured`,
    ...(overall.closed_km > 0 ? [`${overall.closed_km} km closed`] : []),
  ];
  const summary =
    stretches.length > 0
      ? `Traffic in ${area.label}: ${figures.join('; ')}.`
      : `No live traffic is reported in ${area.label}.`;
  return {
    summary: partial ? `${summary} Some map tiles did not load, so these figures are partial.` : summary,
    data: {
      view: layerView(services, 'traffic', area),
      area: area.label,
      partial,
      ...overall,
      congested_below_pct: CONGESTED_BELOW * 100,
      by_category: byCategory.sort((a, b) => b.road_km - a.road_km),
    },
  };
});

async function readFinestFlow(box: Box, { services, signal }: QueryContext<'traffic'>) {
  for (const zoom of TRAFFIC_DETAIL_ZOOMS) {
    try {
      return await services.traffic.fetchFlowDetail(box, { zoom, signal });
    } catch (cause) {
      if ((cause as { code?: unknown } | null)?.code !== 'TILE_VIEW_TOO_WIDE') throw cause;
    }
  }
  throw new ToolError('invalid_arguments', 'The area is too large for traffic detail; use a city-sized area');
}

/** The speed is averaged over the measured length: a road without a reading is not a road at a standstill. */
function measure(stretches: readonly Stretch[]) {
  const sum = (list: readonly Stretch[], of = ({ km }: Stretch) => km) =>
    list.reduce((total, each) => total + of(each), 0);
  const lengthKm = (list: readonly Stretch[]) => roundTo(sum(list), 1)!;
  const measured = stretches.filter(({ level }) => Number.isFinite(level));
  return {
    road_km: lengthKm(stretches),
    speed_pct_of_free_flow: roundTo((100 * sum(measured, ({ km, level }) => km * level)) / sum(measured), 0),
    measured_km: lengthKm(measured),
    congested_km: lengthKm(measured.filter(({ level }) => level < CONGESTED_BELOW)),
    closed_km: lengthKm(stretches.filter(({ closure }) => closure)),
  };
}
