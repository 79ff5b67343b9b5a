import { isRecord, safeNumber } from '../../../contract/values.ts';
import { buildResultCard } from '../speech/speechBuilders.ts';
import { textOf } from './args.ts';

const MAX_REFERENTS = 5;

/** An item of the last numbered list. */
export interface Referent {
  /** From 1. */
  readonly n: number;
  readonly id?: string;
  readonly label: string;
  readonly layerId?: string;
  readonly lat?: number;
  readonly lon?: number;
  /** By which the list is sorted. */
  readonly value?: string;
}

/** Keeps the numbered items of the last result, so that a later command can say "the second one". */
export class ReferentStore {
  readonly #max: number;
  #list: Referent[] = [];
  #generation = 0;

  constructor({ max = MAX_REFERENTS }: { max?: number } = {}) {
    this.#max = max;
  }

  generation(): number {
    return this.#generation;
  }

  /** True when the list was replaced by one that is not empty. `since` is the generation at which the call began. */
  recordResult(toolName: string, result: unknown, { since = this.#generation }: { since?: number } = {}): boolean {
    if (since !== this.#generation || !isRecord(result) || result.ok === false) return false;
    const card = buildResultCard(toolName, result);
    // A query that found nothing is a list too: its numbers must not reach the list before it.
    if (!card || (card.referents.length === 0 && !card.resultSet)) return false;
    this.#list = normalizeReferents(card.referents, this.#max);
    return this.#list.length > 0;
  }

  /** 1 is the first item and -1 the last. */
  get(n: unknown): Referent | undefined {
    const position = Number(n);
    if (!Number.isInteger(position) || position === 0) return undefined;
    return this.#list.at(position > 0 ? position - 1 : position);
  }

  list(): Referent[] {
    return [...this.#list];
  }

  clear(): void {
    this.#list = [];
    this.#generation++;
  }
}

/** The usable ones among the first `max` entries, numbered from 1. */
export function normalizeReferents(list: unknown, max = MAX_REFERENTS): Referent[] {
  return (Array.isArray(list) ? list.slice(0, max) : [])
    .flatMap((entity, index) => normalizeReferent(entity, index) ?? [])
    .map((referent, index) => ({ ...referent, n: index + 1 }));
}

function normalizeReferent(entity: unknown, index: number): Referent | undefined {
  if (!isRecord(entity)) return undefined;
  const idSource = entity.icao24 ?? entity.mmsi ?? entity.noradId ?? entity.id;
  const id = idSource == null ? undefined : String(idSource);
  const label = textOf(entity.label ?? entity.callsign ?? entity.name ?? entity.place ?? entity.id) || id;
  if (label === undefined) return undefined;
  return {
    n: index + 1,
    id,
    label,
    layerId: textOf(entity.layerId ?? entity.layerKey) || undefined,
    lat: safeNumber(entity.lat ?? entity.latitude),
    lon: safeNumber(entity.lon ?? entity.longitude),
    value: textOf(entity.value) || undefined,
  };
}
