import { Cartesian3 } from '@cesium/engine';
import { messageOf } from '../../../../contract/messageOf.ts';
import type { CctvParts, CctvRecord } from './cctvState.ts';
import { buildCatalogFromSources, readHealth, seedCatalog } from './model/catalog.ts';
import { viewshedHueForIndex } from './model/frustum.ts';
import type { CctvCamera } from './model/pose.ts';

const HEALTH_SYNC_INTERVAL_MS = 7000;
/** How soon a list that failed, or lacks an operator, is asked for again. */
const CATALOG_RETRY_MS = 60_000;
/** The list is long: while an operator stays silent, each wait is twice as long as the one before, up to this. */
const MAX_CATALOG_RETRY_MS = 16 * CATALOG_RETRY_MS;

/** Keeps the layer's records and their health in step with the server. */
export class CctvRecords {
  readonly #parts: CctvParts;
  #missingProviders: readonly string[] = [];
  #lastCatalogAt = 0;
  #catalogRetryMs = CATALOG_RETRY_MS;
  #lastHealthSyncAt = 0;

  constructor(parts: CctvParts) {
    this.#parts = parts;
  }

  get missingProviders(): readonly string[] {
    return this.#missingProviders;
  }

  get isReloadDue(): boolean {
    const isIncomplete = this.#parts.state.error !== null || this.#missingProviders.length > 0;
    return isIncomplete && Date.now() - this.#lastCatalogAt >= this.#catalogRetryMs;
  }

  /** The next switching-on waits for no interval. */
  forgetAttempts(): void {
    this.#lastCatalogAt = this.#lastHealthSyncAt = 0;
    this.#catalogRetryMs = CATALOG_RETRY_MS;
  }

  /** Fails only when cancelled. Without a list from the server, the built-in cameras stand in. */
  async load(signal: AbortSignal): Promise<void> {
    const { state, source } = this.#parts;
    this.#lastCatalogAt = Date.now();
    let cameras: CctvCamera[];
    try {
      const { sources, missingProviders = [] } = await source.getCatalog({ signal });
      signal.throwIfAborted();
      cameras = buildCatalogFromSources(sources);
      const isStillIncomplete = this.#missingProviders.length > 0 && missingProviders.length > 0;
      this.#catalogRetryMs = isStillIncomplete
        ? Math.min(2 * this.#catalogRetryMs, MAX_CATALOG_RETRY_MS)
        : CATALOG_RETRY_MS;
      this.#missingProviders = missingProviders;
      state.error = null;
    } catch (error) {
      signal.throwIfAborted();
      state.error = messageOf(error);
      this.#catalogRetryMs = CATALOG_RETRY_MS;
      if (state.records.length > 0) return;
      cameras = [];
    }
    this.#adopt(cameras.length > 0 ? cameras : seedCatalog());
  }

  /** A failure keeps what is known. */
  async syncHealthState(signal: AbortSignal): Promise<void> {
    if (Date.now() - this.#lastHealthSyncAt < HEALTH_SYNC_INTERVAL_MS) return;
    this.#lastHealthSyncAt = Date.now();
    const answer = await this.#parts.source.getHealth({ signal }).catch(() => null);
    if (answer && !signal.aborted) this.#parts.state.healthById = readHealth(answer.cameras, Date.now());
  }

  /** Cameras that are known already keep their records, unsaved calibrations included. */
  #adopt(cameras: readonly CctvCamera[]): void {
    const { state, icons, calibrations, selection } = this.#parts;
    const before = state.recordById;
    calibrations.applyStored(cameras);
    const records = cameras.map((camera) => before.get(camera.id) ?? this.#createRecord(camera));
    if (records.length === before.size && records.every((record, index) => record === state.records[index])) return;
    state.records = records;
    state.recordById = new Map(state.records.map((record) => [record.camera.id, record]));
    for (const record of before.values()) if (!state.holds(record)) icons.remove(record);
    for (const [index, id] of [...state.recordById.keys()].sort().entries()) {
      state.recordById.get(id)!.viewshedHue = viewshedHueForIndex(index);
    }
    if (state.active ? !state.holds(state.active) : before.size === 0) {
      Object.assign(state, { active: null, activeChosen: false });
      selection.beginAtNearest();
    }
  }

  #createRecord(camera: CctvCamera): CctvRecord {
    camera.absoluteHeightM = camera.groundElevationM + camera.mountHeightM;
    const position = Cartesian3.fromDegrees(camera.lon, camera.lat, camera.absoluteHeightM);
    return {
      camera,
      position,
      billboard: this.#parts.icons.add(camera.id, position),
      viewshedHue: 0,
      groundPriorM: null,
      groundSamples: {},
      groundResolved: {},
      footprintGround: null,
      frustum: null,
      probeClampRangeM: null,
      calDirty: false,
      groundResolveCount: 0,
      groundMeshSampleRequestCount: 0,
    };
  }
}
