import { GBFS_CITIES, type GbfsSystem } from '../../../../contract/gbfsSystems.ts';
import { haversineKm, type LatLon } from '../../../../contract/geo.ts';
import type { LayerStats } from '../../../data/dataLayer.ts';
import type { Circle } from '../../../data/loadedArea.ts';
import type { GbfsSource } from './gbfsSource.ts';
import {
  type GbfsStation,
  type GbfsStationStatus,
  parseStationInformation,
  parseStationStatus,
} from './gbfsStations.ts';
import type { StationPoints } from './stationPoints.ts';

export const BIKESHARE_GATE_OPEN_M = 48_000;
const BIKESHARE_MIN_RANGE_KM = 100;
/** Farther out, other towns may have systems of their own. */
const CITY_RADIUS_KM = 30;

/** What has been learnt of each system; it outlasts switching the layer off. */
export interface StationCache {
  readonly stations: Map<string, ReadonlyMap<string, GbfsStation>>;
  readonly statuses: Map<string, ReadonlyMap<string, GbfsStationStatus>>;
}

interface ActiveSystem {
  readonly system: GbfsSystem;
  /** Ends when the system leaves the range. */
  readonly ending: AbortController;
  load: Promise<void> | null;
  /** False until a first load has succeeded. */
  isShown: boolean;
  error: string | null;
}

/** Loads the bike-share systems in range of the view, and drops those that leave it. */
export class NearbySystems {
  readonly #source: GbfsSource;
  readonly #cache: StationCache;
  readonly #points: StationPoints;
  readonly #onChange: () => void;
  readonly #active = new Map<string, ActiveSystem>();
  #lastUpdate: number | null = null;
  #isTooHigh = true;

  constructor(source: GbfsSource, cache: StationCache, points: StationPoints, onChange: () => void) {
    this.#source = source;
    this.#cache = cache;
    this.#points = points;
    this.#onChange = onChange;
  }

  /** Null, for a view from too high, drops them all. */
  centerOn(center: LatLon | null): void {
    this.#isTooHigh = center === null;
    const isInRange = ({ centerLat, centerLon, loadRadiusKm }: GbfsSystem) =>
      center !== null &&
      haversineKm(center.lat, center.lon, centerLat, centerLon) <= Math.max(BIKESHARE_MIN_RANGE_KM, loadRadiusKm);
    for (const { system, ending } of this.#active.values()) {
      if (isInRange(system)) continue;
      ending.abort();
      this.#active.delete(system.id);
      this.#points.removeCity(system.id);
    }
    for (const system of GBFS_CITIES.filter(isInRange)) {
      if (this.#active.has(system.id)) continue;
      const active = { system, ending: new AbortController(), load: null, isShown: false, error: null };
      this.#active.set(system.id, active);
      void this.#refresh(active);
    }
    this.#onChange();
  }

  /** A system whose first load failed is tried again too. */
  async refreshAll(): Promise<void> {
    await Promise.all([...this.#active.values()].map((active) => this.#refresh(active)));
  }

  /** The cities whose stations are all known. */
  getLoadedCities(): Circle[] {
    return [...this.#active.values()]
      .filter(({ isShown }) => isShown)
      .map(({ system }) => ({ lat: system.centerLat, lon: system.centerLon, radiusKm: CITY_RADIUS_KM }));
  }

  getStats(): LayerStats {
    const systems = [...this.#active.values()];
    if (systems.length === 0) {
      const statusMessage = this.#isTooHigh
        ? `Fly below ${BIKESHARE_GATE_OPEN_M / 1000} km to a covered city`
        : `No system near here · ${GBFS_CITIES.length} cities available`;
      return { count: 0, lastUpdate: this.#lastUpdate, loading: false, status: 'zoom-in', statusMessage };
    }
    const loading = systems.some(({ load }) => load);
    const error = systems.find((active) => active.error)?.error;
    return {
      count: this.#points.stations.size,
      lastUpdate: this.#lastUpdate,
      loading,
      ...(loading && { loadingLabel: `syncing ${systems.length} city feeds...` }),
      ...(error && { error }),
    };
  }

  #refresh(active: ActiveSystem): Promise<void> {
    active.load ??= this.#load(active)
      .catch((error: unknown) => {
        if (active.ending.signal.aborted) return;
        const { isShown, system } = active;
        console.warn(`[Data:Bikeshare] ${system.id} ${isShown ? 'status update' : 'activate'} error:`, error);
        active.error = isShown ? 'GBFS status update failed' : 'GBFS fetch error';
        if (!isShown) this.#points.removeCity(system.id);
      })
      .finally(() => {
        active.load = null;
        this.#onChange();
      });
    return active.load;
  }

  async #load(active: ActiveSystem): Promise<void> {
    const { id, city, stationInformationUrl, stationStatusUrl } = active.system;
    const { signal } = active.ending;
    if (!active.isShown) {
      const stations =
        this.#cache.stations.get(id) ??
        parseStationInformation(await this.#source.getStations(stationInformationUrl, { signal }));
      signal.throwIfAborted();
      if (stations.size === 0) throw new Error(`No station information for ${city}`);
      this.#cache.stations.set(id, stations);
      this.#points.addCity(id, stations.values());
      const known = this.#cache.statuses.get(id);
      if (known) this.#points.applyStatus(id, known);
    }

    let isStale = false;
    const onStale = () => {
      isStale = true;
    };
    const statuses = parseStationStatus(await this.#source.getStations(stationStatusUrl, { signal, onStale }));
    signal.throwIfAborted();
    this.#cache.statuses.set(id, statuses);
    this.#points.applyStatus(id, statuses);
    active.isShown = true;
    if (isStale) throw new Error('The server has only an old copy');
    active.error = null;
    this.#lastUpdate = Date.now();
  }
}
