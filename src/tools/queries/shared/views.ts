/** The `view` of a result, with which a host can show the answer on the globe. */
import type { LatLon } from '../../../../contract/geo.ts';
import { buildViewLink, normalizeView, type ViewLink } from '../../../data/links/viewLinks.ts';
import { clamp } from '../../../lib/clamp.ts';
import { areaCenter, areaRadiusKm, type ResolvedArea } from './areas.ts';
import type { QueryContext } from './queryTool.ts';

const AREA_CAMERA_FILL = 0.55;
const DEFAULT_VIEW_ALTITUDE_M = 50_000;
const WORLD_ALTITUDE_M = 15_000_000;

type Services = QueryContext['services'];
type ViewOptions = ({ area: ResolvedArea } | { point: LatLon; altitudeM?: number }) &
  Partial<Pick<ViewLink, 'layers' | 'follow'>>;

export function toolView(services: Services, options: ViewOptions): ViewLink & { url: string | null } {
  const camera =
    'area' in options
      ? areaCamera(options.area)
      : { lat: options.point.lat, lon: options.point.lon, altitude_m: options.altitudeM ?? DEFAULT_VIEW_ALTITUDE_M };
  const view = normalizeView({ camera, layers: options.layers, follow: options.follow });
  const base = appBaseUrl(services);
  return { ...view, url: base && buildViewLink(base, view) };
}

/** One layer over an area, or over the whole Earth without one. */
export function layerView(services: Services, layerId: string, area?: ResolvedArea) {
  const where = area ? { area } : { point: { lat: 20, lon: 0 }, altitudeM: WORLD_ALTITUDE_M };
  return toolView(services, { ...where, layers: [layerId] });
}

export function areaCamera(area: ResolvedArea) {
  return {
    ...areaCenter(area),
    altitude_m: clamp((areaRadiusKm(area) * 1000) / AREA_CAMERA_FILL, 500, WORLD_ALTITUDE_M),
  };
}

export function appBaseUrl({ app }: Services): string | null {
  return app && URL.canParse(app.baseUrl) ? new URL(app.baseUrl).href : null;
}
