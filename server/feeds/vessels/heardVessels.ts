import * as v from 'valibot';
import { haversineKm, type LatLon } from '../../../contract/geo.ts';
import type { VesselRow, VesselTrack } from '../../../contract/vessels.ts';
import { MINUTE_MS } from '../../upstream/upstream.ts';
import type { VesselDetails, VesselPosition, VesselReport } from './aisMessages.ts';

export interface VesselQuery {
  readonly maxRows: number;
  readonly area?: LatLon & { readonly radiusKm: number };
}

interface Ship {
  readonly mmsi: number;
  position: VesselPosition;
  positionAtMs: number;
  heardAtMs: number;
  /** Latitude, longitude and time of each fix, oldest first. As objects, two hours of all ships would take 400 MB. */
  readonly track: Uint32Array;
  trackLength: number;
}

const UNHEARD_LIMIT_MS = 30 * MINUTE_MS;
const TRACK_STEP_S = 60;
const MAX_TRACK_FIXES = 120;
/** Fixes are kept in millionths of a degree, counted from the south pole and the antimeridian. */
const TRACK_SCALE = 1e6;
const MAX_DETAILS = 100_000;

const text = v.optional(v.string());
const SavedDetails = v.array(v.tuple([v.number(), v.object({ name: text, imo: text, type: text, destination: text })]));

/** Every ship heard in the last half hour, merged from its position and static messages. */
export class HeardVessels {
  readonly #now: () => number;
  readonly #ships = new Map<number, Ship>();
  /** Outlives the positions, since a ship tells its type only every six minutes. */
  readonly #details = new Map<number, VesselDetails>();
  newestPositionAt: number | null = null;
  /** Since when the store has not been empty. */
  filledSince: number | null = null;

  constructor(now: () => number) {
    this.#now = now;
  }

  get size(): number {
    return this.#ships.size;
  }

  add({ mmsi, atMs, position, details }: VesselReport): void {
    const nowMs = this.#now();
    this.#details.set(mmsi, Object.assign(this.#details.get(mmsi) ?? {}, details));
    let ship = this.#ships.get(mmsi);
    if (ship) ship.heardAtMs = nowMs;

    const positionAtMs = atMs > 0 && atMs < nowMs ? atMs : nowMs;
    if (!position || (ship && positionAtMs < ship.positionAtMs)) return;
    if (!ship) {
      const track = new Uint32Array(3 * MAX_TRACK_FIXES);
      ship = { mmsi, position, positionAtMs, heardAtMs: nowMs, track, trackLength: 0 };
      this.#ships.set(mmsi, ship);
    }
    ship.position = position;
    ship.positionAtMs = positionAtMs;
    extendTrack(ship);
    this.newestPositionAt = Math.max(this.newestPositionAt ?? 0, positionAtMs);
    this.filledSince ??= nowMs;
  }

  /** Drops the ships that have fallen silent, and the oldest details beyond the limit. */
  sweep(): void {
    const oldestMs = this.#now() - UNHEARD_LIMIT_MS;
    for (const ship of this.#ships.values()) if (ship.heardAtMs < oldestMs) this.#ships.delete(ship.mmsi);
    if (this.#ships.size === 0) this.filledSince = null;
    for (const mmsi of this.#details.keys()) {
      if (this.#details.size <= MAX_DETAILS) break;
      if (!this.#ships.has(mmsi)) this.#details.delete(mmsi);
    }
  }

  /** The nearest first. Without an area, in an order that depends on the MMSI alone, so that every poll gets the same ships. */
  select({ maxRows, area }: VesselQuery): VesselRow[] {
    const found: { ship: Ship; rank: number }[] = [];
    for (const ship of this.#ships.values()) {
      const { lat, lon } = ship.position;
      const rank = area ? haversineKm(area.lat, area.lon, lat, lon) : Math.imul(ship.mmsi, 0x9e3779b1);
      if (!area || rank <= area.radiusKm) found.push({ ship, rank });
    }
    // Sorting bare numbers is several times quicker, and tells which ships are worth sorting at all.
    const lastRank = new Float64Array(found.map(({ rank }) => rank)).sort()[maxRows - 1] ?? Number.POSITIVE_INFINITY;
    const chosen = found.filter(({ rank }) => rank <= lastRank).sort((a, b) => a.rank - b.rank);
    return chosen.slice(0, maxRows).map(({ ship }) => this.#rowOf(ship));
  }

  trackOf(mmsi: number): VesselTrack['samples'] {
    const ship = this.#ships.get(mmsi);
    if (!ship) return [];
    const oldestS = this.#now() / 1000 - MAX_TRACK_FIXES * TRACK_STEP_S;
    return Array.from({ length: ship.trackLength }, (_, index) => ({
      lat: (ship.track[3 * index]! - 90 * TRACK_SCALE) / TRACK_SCALE,
      lon: (ship.track[3 * index + 1]! - 180 * TRACK_SCALE) / TRACK_SCALE,
      t: ship.track[3 * index + 2]!,
    })).filter(({ t }) => t >= oldestS);
  }

  /** For the disk. Names alone are left out: every position report brings one. */
  saveDetails(): v.InferInput<typeof SavedDetails> {
    return [...this.#details].filter(([, { type }]) => type);
  }

  /** What has been heard meanwhile wins. */
  restoreDetails(saved: unknown): void {
    const { success, output } = v.safeParse(SavedDetails, saved);
    if (!success) return;
    for (const [mmsi, details] of output) this.#details.set(mmsi, { ...details, ...this.#details.get(mmsi) });
  }

  #rowOf({ mmsi, position: { lat, lon, speed, course, heading }, positionAtMs }: Ship): VesselRow {
    const { name, imo, type, destination } = this.#details.get(mmsi) ?? {};
    return {
      mmsi: String(mmsi),
      lat: Math.round(lat * 1e6) / 1e6,
      lon: Math.round(lon * 1e6) / 1e6,
      name,
      imo,
      type,
      destination,
      speed,
      course,
      heading,
      last_position_epoch: Math.floor(positionAtMs / 1000),
    };
  }
}

function extendTrack(ship: Ship): void {
  const { track, position } = ship;
  const timeS = Math.floor(ship.positionAtMs / 1000);
  if (ship.trackLength > 0 && timeS - track[3 * ship.trackLength - 1]! < TRACK_STEP_S) return;
  if (ship.trackLength === MAX_TRACK_FIXES) track.copyWithin(0, 3);
  else ship.trackLength++;
  const at = 3 * (ship.trackLength - 1);
  track[at] = Math.round((position.lat + 90) * TRACK_SCALE);
  track[at + 1] = Math.round((position.lon + 180) * TRACK_SCALE);
  track[at + 2] = timeS;
}
