/** A vehicle's recent fixes, as binary records in a ring buffer: thousands of vehicles are read without garbage. */
import { TRANSIT_FIX_FLAGS, TRANSIT_RETENTION_MS, type TripContext } from '../../../../../contract/transit.ts';
import { clamp } from '../../../../lib/clamp.ts';

export const TRACK_RECORD_BYTES = 44;
const MAX_CAPACITY = 128;

export interface Fix {
  /** Milliseconds since 1970. */
  t: number;
  lat: number;
  lon: number;
  receivedAt?: number;
  bearingDeg?: number;
  /** Of `TRANSIT_FIX_FLAGS`. */
  flags?: number;
  /** Names the run that the fix belongs to. */
  epoch?: number;
}

/** What isn't known is NaN. */
export interface TrackRecord extends Required<Fix> {
  seq: number;
}

/** The memory that all tracks of a layer share. */
export interface HistoryBudget {
  readonly maxBytes: number;
  allocatedBytes: number;
}

export function createHistoryBudget(maxBytes = 32 * 1024 * 1024): HistoryBudget {
  return { maxBytes, allocatedBytes: 0 };
}

export function blankRecord(): TrackRecord {
  const { NaN: unknown } = Number;
  return {
    t: unknown,
    lat: unknown,
    lon: unknown,
    receivedAt: unknown,
    bearingDeg: unknown,
    flags: 0,
    epoch: 0,
    seq: -1,
  };
}

/** Whether the vehicle drove from one record to the next, so that the way between them may be drawn. */
export function isJoined(earlier: TrackRecord, later: TrackRecord): boolean {
  return earlier.epoch === later.epoch && !(later.flags & TRANSIT_FIX_FLAGS.BREAK);
}

/** Records stand in strictly rising time, the oldest at index 0. */
export class TransitTrack {
  readonly capacity: number;
  readonly epochs = new Map<number, TripContext>();
  count = 0;
  /** The sequence number of the oldest record. */
  baseSeq = 0;
  /** Rises with every change of a record. */
  revision = 0;
  /** Some history has been dropped. */
  truncated = false;
  /** The time that is shown, set by the playback clock. The records around it are never evicted. */
  displayT = Number.NaN;
  readonly #budget: HistoryBudget | null;
  #storage = new DataView(new ArrayBuffer(0));
  #slots = 0;
  #head = 0;

  constructor({ capacity = MAX_CAPACITY, budget = null }: { capacity?: number; budget?: HistoryBudget | null } = {}) {
    this.capacity = clamp(Math.floor(capacity), 2, MAX_CAPACITY);
    this.#budget = budget;
  }

  timeAt(index: number): number {
    return this.#storage.getFloat64(this.#offsetOf(index));
  }

  read(index: number, out = blankRecord()): TrackRecord {
    const storage = this.#storage;
    const at = this.#offsetOf(index);
    out.t = storage.getFloat64(at);
    out.lat = storage.getFloat64(at + 8);
    out.lon = storage.getFloat64(at + 16);
    out.receivedAt = storage.getFloat64(at + 24);
    out.bearingDeg = storage.getFloat32(at + 32);
    out.flags = storage.getUint32(at + 36);
    out.epoch = storage.getUint32(at + 40);
    out.seq = this.baseSeq + index;
    return out;
  }

  readAll(): TrackRecord[] {
    return Array.from({ length: this.count }, (_, index) => this.read(index));
  }

  /** False when there is no room. */
  append(fix: Fix): boolean {
    if (this.count === this.#slots && this.#slots < this.capacity) {
      this.#resize(Math.min(this.capacity, Math.max(8, 2 * this.#slots)));
    }
    if (this.count === this.#slots && !this.#makeRoom()) return false;
    this.#write(this.count++, fix);
    return true;
  }

  /** Keeps one record from before the retention window, so that the window's edge can be interpolated. */
  prune(nowMs: number, limit = this.capacity): void {
    while (
      this.count > 2 &&
      (this.count > limit || this.timeAt(1) < nowMs - TRANSIT_RETENTION_MS) &&
      !this.#isShowingOldest()
    ) {
      this.#dropOldest();
    }
    if (limit < this.#slots && this.count <= limit) this.#resize(Math.max(2, this.count));
    if (this.epochs.size < 2) return;
    const used = new Set(this.readAll().map(({ epoch }) => epoch));
    for (const epoch of this.epochs.keys()) if (!used.has(epoch)) this.epochs.delete(epoch);
  }

  /** Empties the buffer. No sequence number is used again. */
  restart(): void {
    this.count = 0;
    this.#head = 0;
    this.baseSeq += MAX_CAPACITY;
    this.revision++;
  }

  /** Gives the memory back to the budget. */
  release(): void {
    this.count = 0;
    this.#resize(0);
    this.epochs.clear();
  }

  #makeRoom(): boolean {
    if (this.count < 2) return false;
    if (!this.#isShowingOldest()) {
      this.#dropOldest();
      return true;
    }
    if (this.count < 4) return false;
    for (const [index, record] of this.readAll().slice(3).entries()) {
      if (index === 0) record.flags |= TRANSIT_FIX_FLAGS.BREAK;
      this.#write(index + 2, record);
    }
    this.count--;
    this.truncated = true;
    return true;
  }

  #isShowingOldest(): boolean {
    return this.timeAt(1) > this.displayT;
  }

  #dropOldest(): void {
    this.#head = (this.#head + 1) % this.#slots;
    this.count--;
    this.baseSeq++;
    this.revision++;
    this.truncated = true;
  }

  #resize(slots: number): void {
    const growth = (slots - this.#slots) * TRACK_RECORD_BYTES;
    if (this.#budget) {
      if (growth > 0 && this.#budget.allocatedBytes + growth > this.#budget.maxBytes) return;
      this.#budget.allocatedBytes += growth;
    }
    const records = this.readAll();
    this.#storage = new DataView(new ArrayBuffer(slots * TRACK_RECORD_BYTES));
    this.#slots = slots;
    this.#head = 0;
    for (const [index, record] of records.entries()) this.#write(index, record);
  }

  #write(index: number, fix: Fix): void {
    const storage = this.#storage;
    const at = this.#offsetOf(index);
    storage.setFloat64(at, fix.t);
    storage.setFloat64(at + 8, fix.lat);
    storage.setFloat64(at + 16, fix.lon);
    storage.setFloat64(at + 24, fix.receivedAt ?? Number.NaN);
    storage.setFloat32(at + 32, fix.bearingDeg ?? Number.NaN);
    storage.setUint32(at + 36, fix.flags ?? 0);
    storage.setUint32(at + 40, fix.epoch ?? 0);
    this.revision++;
  }

  #offsetOf(index: number): number {
    return ((this.#head + index) % this.#slots) * TRACK_RECORD_BYTES;
  }
}
