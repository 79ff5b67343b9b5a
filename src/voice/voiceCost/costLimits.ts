import { attempt } from '../../lib/attempt.ts';
import { readJson, type SafeStorage } from '../../lib/storage.ts';
import { formatUsd } from './rates.ts';

/** A limit that is off is infinite. */
export interface CostLimits {
  readonly warnUsd: number;
  readonly capUsd: number;
}

/** As typed into the console, or stored: numbers, or "off". */
export type GivenCostLimits = { readonly [Name in keyof CostLimits]?: unknown } | null;

const DEFAULT_COST_LIMITS: CostLimits = { warnUsd: 2, capUsd: 5 };
const COST_LIMIT_OFF = 'off';
const VOICE_LIMITS_STORAGE_KEY = 'zelmora.voiceCost.limits';

export const formatLimit = (usd: number): string => (Number.isFinite(usd) ? formatUsd(usd) : 'no limit');

export function normalizeCostLimits(limits: GivenCostLimits): CostLimits {
  return {
    warnUsd: normalizeLimit(limits?.warnUsd) ?? DEFAULT_COST_LIMITS.warnUsd,
    capUsd: normalizeLimit(limits?.capUsd) ?? DEFAULT_COST_LIMITS.capUsd,
  };
}

export function readStoredCostLimits(storage: SafeStorage): CostLimits {
  const stored = readJson(storage, VOICE_LIMITS_STORAGE_KEY) as GivenCostLimits;
  return attempt(() => normalizeCostLimits(stored)) ?? DEFAULT_COST_LIMITS;
}

export function writeStoredCostLimits(storage: SafeStorage, limits: CostLimits): boolean {
  const text = JSON.stringify(limits, (_, value) => (value === Infinity ? COST_LIMIT_OFF : value));
  return storage.write(VOICE_LIMITS_STORAGE_KEY, text);
}

function normalizeLimit(value: unknown): number | null {
  if (value == null) return null;
  if (String(value).trim().toLowerCase() === COST_LIMIT_OFF) return Infinity;
  const usd = Number(value);
  if (Number.isNaN(usd) || usd === -Infinity) return null;
  return usd > 0 ? usd : Infinity;
}
