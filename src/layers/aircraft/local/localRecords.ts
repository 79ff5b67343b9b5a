import {
  HEARD_WINDOW_MS,
  RECEIVER_BANDS,
  RECEIVER_SOURCES,
  type ReceiverBand,
  type ReceiverSource,
  type SdrAircraftRecord,
} from '../../../../contract/localReceivers.ts';
import { isHeard } from '../../../sdr/heardAircraft.ts';

export interface LocalAircraftRecord extends SdrAircraftRecord {
  /** Where it was heard within the last minute. */
  readonly bands: readonly ReceiverBand[];
  readonly sources: readonly ReceiverSource[];
}

/** By address: when it was last heard on each band and by each source. */
export type ReceptionMemory = Map<string, Map<ReceiverBand | ReceiverSource, number>>;

/** One record for each address that is heard: the newest, and on a tie the first. */
export function mergeLocalAircraft(
  records: readonly SdrAircraftRecord[],
  memory: ReceptionMemory,
  now: number,
): LocalAircraftRecord[] {
  const chosen = new Map<string, SdrAircraftRecord>();
  const categories = new Map<string, string | null>();
  for (const record of records.filter((each) => isHeard(each, now))) {
    const { icao, band, source, lastMessageAt } = record;
    const other = chosen.get(icao);
    if (!other || isNewer(record, other)) chosen.set(icao, record);
    categories.set(icao, categories.get(icao) ?? record.category);
    const heardAt = memory.get(icao) ?? new Map();
    for (const way of [band, source]) heardAt.set(way, Math.max(heardAt.get(way) ?? lastMessageAt, lastMessageAt));
    memory.set(icao, heardAt);
  }
  for (const [icao, heardAt] of memory) {
    for (const [way, at] of heardAt) if (now - at >= HEARD_WINDOW_MS) heardAt.delete(way);
    if (heardAt.size === 0) memory.delete(icao);
  }
  return Array.from(chosen, ([icao, record]) => ({
    ...record,
    category: record.category ?? categories.get(icao) ?? null,
    bands: RECEIVER_BANDS.filter((band) => memory.get(icao)?.has(band)),
    sources: RECEIVER_SOURCES.filter((source) => memory.get(icao)?.has(source)),
  }));
}

/** By the position's time, then by the message's. */
export function isNewer(a: SdrAircraftRecord, b: SdrAircraftRecord): boolean {
  if (a.lastPositionAt === b.lastPositionAt) return a.lastMessageAt > b.lastMessageAt;
  return (a.lastPositionAt ?? Number.NEGATIVE_INFINITY) > (b.lastPositionAt ?? Number.NEGATIVE_INFINITY);
}
