import { MPS_PER_KNOT } from '../../../contract/units.ts';
import { type AisQueryArea, isInAreas } from './queryArea.ts';
import type { VesselContact } from './vesselsSource.ts';

/** One object for as long as the vessel is known. */
export interface VesselRecord {
  readonly mmsi: string;
  reference: string;
  lat: number;
  lon: number;
  name: string;
  imo: string;
  type: string;
  destination: string;
  /** Knots. */
  speed: number | null;
  course: number | null;
  heading: number | null;
  /** Seconds since 1970. */
  lastPositionEpoch: number | null;
  /** How many snapshots in a row have left the selected vessel out, although it should lie in their areas. */
  missedRefreshes: number;
  receivedAtMs: number;
}

export interface ReconcileOptions {
  complete?: boolean;
  /** Where vessels were asked for. */
  areas?: readonly AisQueryArea[];
  selectedRecord?: VesselRecord | null;
  /** Beyond it, vessels that are only carried over go. */
  cap?: number;
}

export interface VesselStoreHooks {
  add(record: VesselRecord): void;
  updated(record: VesselRecord): void;
  remove(record: VesselRecord): void;
}

/** How long a vessel outlives incomplete snapshots that leave it out. */
const AIS_UNSEEN_RETENTION_MS = 300_000;
/** How many complete ones the selected vessel outlives. */
const AIS_SELECTED_MISS_LIMIT = 3;

/** The vessels that the layer shows. It knows nothing of drawing. */
export class VesselStore {
  readonly byMmsi = new Map<string, VesselRecord>();
  /** In the order in which they first came. */
  all: readonly VesselRecord[] = [];
  readonly #now: () => number;

  constructor({ now = Date.now }: { now?: () => number } = {}) {
    this.#now = now;
  }

  reconcile(
    contacts: readonly VesselContact[],
    { complete = true, areas = [null], selectedRecord = null, cap = Number.POSITIVE_INFINITY }: ReconcileOptions,
    hooks: VesselStoreHooks,
  ): void {
    const nowMs = this.#now();
    const unseen = new Set(this.all);
    for (const contact of contacts) {
      const fresh = vesselRecordFromContact(contact, nowMs);
      const known = this.byMmsi.get(fresh.mmsi);
      if (known) {
        unseen.delete(known);
        hooks.updated(Object.assign(known, fresh));
      } else {
        this.byMmsi.set(fresh.mmsi, fresh);
        hooks.add(fresh);
      }
    }

    const remove = (record: VesselRecord) => {
      unseen.delete(record);
      this.byMmsi.delete(record.mmsi);
      hooks.remove(record);
    };
    for (const record of unseen) {
      const isRecent = nowMs - record.receivedAtMs < AIS_UNSEEN_RETENTION_MS;
      let stays = !complete && isRecent;
      if (record === selectedRecord && !isInAreas(areas, record)) {
        stays = true; // nobody asked for it
        if (!isRecent) record.missedRefreshes ||= 1;
      } else if (record === selectedRecord) {
        record.missedRefreshes = stays ? Math.max(1, record.missedRefreshes) : record.missedRefreshes + 1;
        stays ||= complete && record.missedRefreshes <= AIS_SELECTED_MISS_LIMIT;
      }
      if (!stays) remove(record);
    }
    for (const record of unseen) if (this.byMmsi.size > cap && record !== selectedRecord) remove(record);
    this.all = [...this.byMmsi.values()];
  }

  clear(): void {
    this.byMmsi.clear();
    this.all = [];
  }
}

export function vesselRecordFromContact(contact: VesselContact, receivedAtMs: number): VesselRecord {
  const { speedMps, observedAtMs } = contact;
  return {
    mmsi: contact.id,
    reference: contact.reference,
    lat: contact.latitude,
    lon: contact.longitude,
    name: contact.name,
    imo: contact.imo,
    type: contact.type,
    destination: contact.destination,
    // Rounded, so that 18 knots are not 17.999… after their way through metres.
    speed: speedMps === null ? null : Math.round((speedMps / MPS_PER_KNOT) * 1000) / 1000,
    course: contact.courseDeg,
    heading: contact.headingDeg,
    lastPositionEpoch: observedAtMs === null ? null : observedAtMs / 1000,
    missedRefreshes: 0,
    receivedAtMs,
  };
}
