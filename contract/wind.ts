/** The wind forecast, as the server offers it under `/api/wind/`. */

const WIND_MODELS = ['gfs', 'ifs'] as const;
export type WindModel = (typeof WIND_MODELS)[number];

/** The fields that can be sent along with the wind, and what the manifest says when one is missing. */
export const WIND_SCALARS = {
  temperature: { units: '°C', level: '2 m above ground', error: 'Temperature field unavailable' },
  pressure: { units: 'hPa', level: 'mean sea level', error: 'Mean sea level pressure field unavailable' },
} as const;
export type WindScalarKind = keyof typeof WIND_SCALARS;

/** Column i lies at `lo1 + i * dx` degrees east, row j at `la1 - j * dy` degrees north. */
export interface WindGrid {
  readonly nx: number;
  readonly ny: number;
  readonly lo1: number;
  readonly la1: number;
  readonly dx: number;
  readonly dy: number;
}

export interface WindManifest {
  readonly unavailable?: false;
  readonly model: WindModel;
  readonly overlay?: WindScalarKind;
  readonly level: string;
  readonly units: string;
  readonly stale: boolean;
  readonly reason?: string;
  /** Little-endian float32 without a header: all of u, all of v, then the scalar if there is one. */
  readonly gridUrl: string;
  readonly cycle: {
    readonly runIso: string;
    readonly validIso: string;
    readonly forecastHour: number;
    readonly date: string;
    readonly hour: number | string;
  };
  readonly grid: WindGrid;
  readonly scalar?: { readonly kind: WindScalarKind; readonly units: string; readonly level: string };
  readonly scalarError?: string;
}

export interface UnavailableWind {
  readonly unavailable: true;
  readonly reason?: string;
}

export const isWindModel = (name: unknown): name is WindModel => WIND_MODELS.includes(name as WindModel);
export const isWindScalar = (name: unknown): name is WindScalarKind => name === 'temperature' || name === 'pressure';
