import {
  isWindModel,
  isWindScalar,
  type UnavailableWind,
  WIND_SCALARS,
  type WindManifest,
  type WindModel,
  type WindScalarKind,
} from '../../../contract/wind.ts';
import { HttpError } from '../../http/httpError.ts';
import { busyPause } from '../../upstream/refusals.ts';
import { DAY_MS, HOUR_MS, MINUTE_MS, SECOND_MS, STALE_MS } from '../../upstream/upstream.ts';
import { UpstreamError } from '../../upstream/upstreamError.ts';
import { inWorker } from '../../workers/inWorker.ts';
import type { Feed, FeedServices } from '../feed.ts';
import { type FieldName, FORECAST_MODELS, type Forecast, forecastsFor, runName } from './forecastModels.ts';
import type * as windWork from './windWork.ts';
import { SERVED_GRID } from './windWork.ts';

const work = inWorker<typeof windWork>(new URL('./windWork.ts', import.meta.url));

/** From the files' m/s, K and Pa to m/s, °C and hPa. */
const CONVERSIONS = { u: [1, 0], v: [1, 0], temperature: [1, -273.15], pressure: [0.01, 0] } as const;

/** The surface wind of GFS and IFS. Of their large files only the fields that we show are fetched, by byte range. */
export const wind: Feed = (services) => [
  {
    method: 'GET',
    path: '/api/wind/manifest',
    timeLimitMs: 42 * SECOND_MS,
    async handle(request) {
      const query = new URL(request.url).searchParams;
      const [model, overlay] = [query.get('model'), query.get('overlay') ?? undefined];
      if (!isWindModel(model)) throw new HttpError(400, '"model" must be gfs or ifs.');
      if (overlay !== undefined && !isWindScalar(overlay)) throw new HttpError(400, 'There is no such overlay.');
      return Response.json(await describeForecast(services, model, overlay));
    },
  },
  {
    method: 'GET',
    path: '/api/wind/grid/:name',
    timeLimitMs: 30 * SECOND_MS,
    async handle(_, { segments }) {
      const { forecast, scalar } = readGridName(segments.name!, services.now());
      const names: FieldName[] = scalar ? ['u', 'v', scalar] : ['u', 'v'];
      const fields = await Promise.all(names.map((name) => loadField(services, forecast, name)));
      return new Response(Buffer.concat(fields.map(({ buffer }) => new Uint8Array(buffer))), {
        headers: { 'content-type': 'application/octet-stream', 'cache-control': 'max-age=86400, immutable' },
      });
    },
  },
];

/** Every field that the manifest promises is decoded by now, so the grid follows at once. */
async function describeForecast(
  services: FeedServices,
  model: WindModel,
  overlay: WindScalarKind | undefined,
): Promise<WindManifest | UnavailableWind> {
  const kept = await currentForecast(services, model).catch((error: UpstreamError) => error);
  if (kept instanceof Error) return { unavailable: true, reason: kept.message };
  const { runMs, forecastHour } = kept.value;
  const { date, hour } = runName(runMs);
  const hasScalar = overlay && (await loadField(services, kept.value, overlay).then(Boolean, () => false));
  const { error: scalarError, ...scalar } = WIND_SCALARS[overlay ?? 'temperature'];
  const name = `${model}-${date}${hour}-f${forecastHour}${hasScalar ? `-${overlay}` : ''}`;
  return {
    model,
    overlay,
    level: '10 m above ground',
    units: 'm/s',
    stale: kept.stale,
    gridUrl: `/api/wind/grid/${name}.bin?model=${model}${overlay ? `&overlay=${overlay}` : ''}`,
    cycle: {
      runIso: new Date(runMs).toISOString(),
      validIso: new Date(runMs + forecastHour * HOUR_MS).toISOString(),
      forecastHour,
      date,
      hour,
    },
    grid: SERVED_GRID,
    ...(overlay && (hasScalar ? { scalar: { kind: overlay, ...scalar } } : { scalarError })),
  };
}

/** The newest run that is out. */
function currentForecast(services: FeedServices, model: WindModel) {
  return services.upstream.share({
    key: `wind forecast ${model}`,
    timeLimitMs: 40 * SECOND_MS,
    patienceMs: 22 * SECOND_MS,
    freshMs: 20 * MINUTE_MS,
    staleMs: STALE_MS.weather,
    async make() {
      for (const forecast of forecastsFor(model, services.now())) {
        if (!(await loadIndex(services, forecast))) continue;
        await Promise.all([loadField(services, forecast, 'u'), loadField(services, forecast, 'v')]);
        return forecast;
      }
      throw new UpstreamError('failed', 'No recent forecast has been published.');
    },
  });
}

/** Null for a run that isn't out yet, for which the stores answer 403 or 404. */
async function loadIndex({ settings, upstream }: FeedServices, forecast: Forecast) {
  const { paths, readIndex } = FORECAST_MODELS[forecast.model];
  const { value } = await upstream.get({
    url: settings.addresses[forecast.model] + paths(forecast).index,
    accept: [403, 404],
    pauseAfter: busyPause,
    freshMs: 10 * MINUTE_MS,
    read(answer) {
      if (answer.status >= 400) return null;
      const ranges = readIndex(answer.text());
      if (!ranges.u || !ranges.v) throw new Error('The index names no wind.');
      return ranges;
    },
  });
  return value;
}

async function loadField(services: FeedServices, forecast: Forecast, name: FieldName): Promise<Float32Array> {
  const { settings, upstream } = services;
  const url = settings.addresses[forecast.model] + FORECAST_MODELS[forecast.model].paths(forecast).file;
  const { value } = await upstream.share({
    key: `wind field ${name} ${url}`,
    timeLimitMs: 30 * SECOND_MS,
    patienceMs: 19 * SECOND_MS,
    freshMs: DAY_MS,
    async make() {
      const range = (await loadIndex(services, forecast))?.[name];
      if (!range) throw new UpstreamError('failed', 'The forecast lacks this field.');
      const answer = await upstream.fetch({ url, headers: { range }, timeLimitMs: 20 * SECOND_MS, retry: true });
      // A store that ignores the range sends the whole file, which begins with some other field.
      if (answer.status !== 206) throw new UpstreamError('unreadable', 'The forecast store sent something unexpected.');
      const [factor, offset] = CONVERSIONS[name];
      // In an object, or it would be kept among the pictures, which push each other out quickly.
      return { values: await work('decodeField', answer.bytes, factor, offset) };
    },
  });
  return value.values;
}

function readGridName(name: string, nowMs: number): { forecast: Forecast; scalar?: WindScalarKind } {
  const [, model, year, month, day, hour, ahead, scalar] =
    /^(\w+)-(\d{4})(\d\d)(\d\d)(00|06|12|18)-f(\d\d?)(?:-(temperature|pressure))?\.bin$/.exec(name) ?? [];
  const runMs = Date.parse(`${year}-${month}-${day}T${hour}:00Z`);
  if (!isWindModel(model) || !(runMs <= nowMs && runMs > nowMs - 2 * DAY_MS)) {
    throw new HttpError(404, 'There is no such forecast.');
  }
  return { forecast: { model, runMs, forecastHour: Number(ahead) }, scalar: isWindScalar(scalar) ? scalar : undefined };
}
