import { attempt } from '../../lib/attempt.ts';
import { withoutQueries } from '../../lib/withoutQueries.ts';

/** One line for whatever a failed start threw. */
export function describeStartError(error: unknown): string {
  return withoutQueries(describe(error));
}

function describe(error: unknown): string {
  if (!error) return 'Unknown initialization error';
  if (error instanceof Error) return error.message.trim() || error.name || 'Initialization error';
  if (typeof error !== 'object') return String(error).trim() || String(error);

  const { message, error: inner } = error as { message?: unknown; error?: unknown };
  const told = String(message || inner || '').trim();
  return told || toJson(error) || String(error);
}

function toJson(value: object): string | undefined {
  const json = attempt(() => JSON.stringify(value)); // fails for a circular object, for one
  return json === '{}' ? undefined : json;
}
