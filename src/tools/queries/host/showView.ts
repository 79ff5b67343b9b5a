import { degrees, type LatLon, radians, wrapLongitude } from '../../../../contract/geo.ts';
import { ICAO24_SCHEMA } from '../../../../contract/tools/queryArguments.ts';
import { QUERY_TOOLS } from '../../../../contract/tools/queryTools.ts';
import type { SchemaValue } from '../../../../contract/tools/toolSchema.ts';
import { buildViewLink, normalizeView, VIEW_LINK_SCHEMA, type ViewLink } from '../../../data/links/viewLinks.ts';
import { clamp } from '../../../lib/clamp.ts';
import { ToolError } from '../../runtime/toolError.ts';
import { MEAN_EARTH_RADIUS_KM, resolveArea } from '../shared/areas.ts';
import { type QueryContext, queryTool } from '../shared/queryTool.ts';
import { appBaseUrl, areaCamera } from '../shared/views.ts';

const GLOBE_APP_URI = 'ui://zelmora/globe';
const FOLLOW_FALLBACK_ALTITUDE_M = 20_000;

const { inputSchema: declared } = QUERY_TOOLS.show_in_zelmora;
const inputSchema = { ...declared, properties: { ...declared.properties, ...VIEW_LINK_SCHEMA } };

type ShowArgs = SchemaValue<typeof inputSchema>;
type Camera = NonNullable<ShowArgs['camera']>;

export const showInZelmora = queryTool(
  'show_in_zelmora',
  ['app'],
  async (args, context) => {
    const base = appBaseUrl(context.services);
    if (!base) throw new ToolError('unavailable', "The app's address is not configured");
    const { view, label } = await buildShowView(args, context);
    const url = buildViewLink(base, view);
    return { summary: `Open ${label} in Zelmora: ${url}`, data: { url, view } };
  },
  { inputSchema, ui: { resourceUri: GLOBE_APP_URI } },
);

async function buildShowView({ view: earlier, area: areaArgument, ...changes }: ShowArgs, context: QueryContext) {
  // No schema has checked the earlier view: `normalizeView` does.
  const given = (earlier ?? {}) as Partial<ViewLink>;
  const follow = changes.follow ?? given.follow;
  let camera: Camera = { ...(!areaArgument && given.camera), ...changes.camera };
  let label: string | undefined;

  if (areaArgument) {
    const area = await resolveArea(areaArgument, context);
    const isPlaced = camera.lat !== undefined || camera.lon !== undefined;
    const above = { ...areaCamera(area), ...camera };
    camera = isPlaced ? above : pitchedCamera(above);
    label = area.label;
  }
  if (!Number.isFinite(camera.lat) || !Number.isFinite(camera.lon)) {
    if (!follow) throw new ToolError('invalid_arguments', 'Give a view, an area, or a camera with lat and lon');
    const position = await followPosition(follow, context);
    if (!position) {
      throw new ToolError(
        'invalid_arguments',
        `${follow.id} is not reported now; give an area or a camera with lat and lon too`,
      );
    }
    camera = { altitude_m: FOLLOW_FALLBACK_ALTITUDE_M, ...camera, lat: position.lat, lon: position.lon };
    label = `${follow.kind.replace('_', ' ')} ${follow.id}`;
  }

  try {
    const view = normalizeView({ ...given, ...changes, camera });
    return { view, label: label ?? `${view.camera.lat.toFixed(3)}, ${view.camera.lon.toFixed(3)}` };
  } catch (cause) {
    throw new ToolError('invalid_arguments', (cause as TypeError).message);
  }
}

/** A feed that fails fails the call: that is not the same as an aircraft that nobody reports. */
async function followPosition({ kind, id }: { kind: string; id: string }, { tools }: QueryContext) {
  const isAircraft = (kind === 'aircraft' || kind === 'military_aircraft') && RegExp(ICAO24_SCHEMA.pattern).test(id);
  if (!isAircraft || !tools.has('find_aircraft')) return undefined;
  const { data } = await tools.call('find_aircraft', { icao24: id });
  return (data as { rows: LatLon[] }).rows[0];
}

/** Moves a tilted camera back from the place that it stands above, so that it looks at that place. */
function pitchedCamera(camera: Camera & LatLon & { altitude_m: number }): Camera {
  const { lat, lon, altitude_m, heading_deg = 0, pitch_deg = -90 } = camera;
  if (pitch_deg <= -89.5) return camera;
  const backDeg = degrees(altitude_m / Math.tan(radians(-Math.min(pitch_deg, -5))) / (MEAN_EARTH_RADIUS_KM * 1000));
  return {
    ...camera,
    lat: clamp(lat - backDeg * Math.cos(radians(heading_deg)), -90, 90),
    lon: wrapLongitude(lon - (backDeg * Math.sin(radians(heading_deg))) / Math.cos(radians(lat))),
  };
}
