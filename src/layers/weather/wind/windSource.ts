import * as v from 'valibot';
import {
  isWindModel,
  isWindScalar,
  type UnavailableWind,
  WIND_SCALARS,
  type WindManifest,
  type WindModel,
  type WindScalarKind,
} from '../../../../contract/wind.ts';
import { readBoundedBody } from '../../../app/sources/boundedReaders.ts';
import { fetchWeather, type WeatherSourceOptions } from '../weatherRequests.ts';
import type { WindSnapshot } from './windField.ts';

export interface WindRequest {
  model?: WindModel;
  overlay?: 'none' | WindScalarKind;
  signal?: AbortSignal | null;
}

export type WindSource = ReturnType<typeof createWindSource>;

const MAX_MANIFEST_BYTES = 16_384;
const MAX_CELLS = 1_000_000;

/** One global forecast: a small manifest, then the grid that it names. The time limit is for both together. */
export function createWindSource({ fetchImpl, timeoutMs = 45_000 }: WeatherSourceOptions = {}) {
  return {
    async getSnapshot({
      model = 'gfs',
      overlay = 'none',
      signal,
    }: WindRequest = {}): Promise<WindSnapshot | UnavailableWind> {
      if (!isWindModel(model)) throw new Error('Unknown wind model');
      if (overlay !== 'none' && !isWindScalar(overlay)) throw new Error('Unknown weather overlay');
      const query = overlay === 'none' ? `model=${model}` : `model=${model}&overlay=${overlay}`;
      const options = { label: 'Wind', timeoutMs, fetchImpl };

      return fetchWeather(
        `/api/wind/manifest?${query}`,
        { ...options, signal, cache: 'no-store' },
        async (response, signal) => {
          const given = JSON.parse(new TextDecoder().decode(await readWindBody(response, MAX_MANIFEST_BYTES, signal)));
          if (given?.unavailable) return given as UnavailableWind;
          if (!isManifest(given, model, overlay, query)) throw new Error('Malformed wind manifest');
          return fetchWeather(given.gridUrl, { ...options, signal }, (grid) => readGrid(given, grid, signal));
        },
      );
    },
  };
}

async function readWindBody(
  response: Response,
  maxBytes: number,
  signal?: AbortSignal,
): Promise<Uint8Array<ArrayBuffer>> {
  if (!response.body) throw new Error('Wind response has no readable body');
  return readBoundedBody(response, maxBytes, signal).catch((error) => {
    throw error?.code === 'RESPONSE_TOO_LARGE' ? new Error('Wind response exceeds byte budget') : error;
  });
}

const count = v.pipe(v.number(), v.integer(), v.minValue(1));
const step = v.pipe(v.number(), v.gtValue(0));
const Manifest = v.object({
  cycle: v.object({ runIso: v.string(), validIso: v.string() }),
  grid: v.pipe(
    v.object({ nx: count, ny: count, lo1: v.number(), la1: v.number(), dx: step, dy: step }),
    v.check(({ nx, ny, dx }) => nx * ny <= MAX_CELLS && Math.abs(nx * dx - 360) <= 0.01),
  ),
});

function isManifest(given: WindManifest, model: WindModel, overlay: 'none' | WindScalarKind, query: string): boolean {
  if (!v.safeParse(Manifest, given).success || given.model !== model || (given.overlay ?? 'none') !== overlay)
    return false;
  if (!new RegExp(`^/api/wind/grid/${model}-[\\w.-]+\\.bin\\?${query}$`).test(given.gridUrl)) return false;
  const { scalar, scalarError } = given;
  if (overlay === 'none') return !scalar && !scalarError;
  const { units, level, error } = WIND_SCALARS[overlay];
  if (!scalar) return scalarError === error;
  return !scalarError && scalar.kind === overlay && scalar.units === units && scalar.level === level;
}

async function readGrid(
  { scalar, ...manifest }: WindManifest,
  response: Response,
  signal: AbortSignal,
): Promise<WindSnapshot> {
  const cells = manifest.grid.nx * manifest.grid.ny;
  const size = cells * (scalar ? 12 : 8);
  const { buffer } = await readWindBody(response, size, signal);
  const floats = buffer.byteLength === size ? new Float32Array(buffer) : null;
  if (!floats?.every(Number.isFinite)) throw new Error('Malformed wind grid');
  const block = (index: number) => floats.subarray(index * cells, (index + 1) * cells);
  return { ...manifest, u: block(0), v: block(1), scalar: scalar && { ...scalar, values: block(2) } };
}
