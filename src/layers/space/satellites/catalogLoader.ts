import { parseTleText } from '../../../../contract/tle.ts';
import { abortError, joinSignals, pause } from '../../../lib/abort.ts';
import { NewestRequest } from '../../../lib/newestRequest.ts';
import type { SatelliteCatalog } from './satelliteCatalog.ts';
import { SATELLITE_GROUPS, STARLINK_GROUP } from './satelliteClasses.ts';
import type { SatelliteSource } from './satelliteSource.ts';

export const CELESTRAK_UNREACHABLE = 'CelesTrak unreachable';
/** Reading 12,000 element sets takes 0.3 s, so the globe gets a turn after so many. */
const DENSE_LOAD_CHUNK = 1_500;

export interface SatelliteRefreshOutcome {
  readonly epoch: number;
  /** "source-unavailable" also while the refresh runs. */
  readonly status: 'unavailable' | 'source-unavailable' | 'accepted' | 'partial';
  readonly failedGroups: readonly string[];
}

export type DenseStatus = 'idle' | 'loading' | 'ready' | 'failed';

export interface CatalogLoaderOptions {
  source: SatelliteSource;
  catalog: SatelliteCatalog;
  now: () => number;
  /** The core catalog was replaced, and the dense shell went with the old one. */
  onRefreshed(signal: AbortSignal): void;
  onDenseStatus(status: DenseStatus): void;
}

/** Fills the catalog: the six core groups at every refresh, and the Starlink shell on request. */
export class CatalogLoader {
  outcome: SatelliteRefreshOutcome = { epoch: 0, status: 'unavailable', failedGroups: [] };
  lastUpdate: number | null = null;
  lastError: string | null = null;
  denseStatus: DenseStatus = 'idle';
  denseError: string | null = null;
  /** Settles when the last dense load has ended, in whatever way. */
  denseLoad: Promise<void> = Promise.resolve();

  readonly #options: CatalogLoaderOptions;
  readonly #refreshing = new NewestRequest();
  #loadingDense: AbortController | null = null;

  constructor(options: CatalogLoaderOptions) {
    this.#options = options;
  }

  /** Rejects only when cancelled. When no group comes, the old catalog stays. */
  async refresh(caller?: AbortSignal | null): Promise<void> {
    const { catalog, now, onRefreshed } = this.#options;
    const epoch = this.outcome.epoch + 1;
    this.outcome = { epoch, status: 'source-unavailable', failedGroups: [] };
    const { signal } = this.#refreshing.start(caller);
    const groups = await Promise.all(
      SATELLITE_GROUPS.map(async (group) => ({ ...group, entries: await this.#readEntries(group.path, signal) })),
    );
    if (signal.aborted) throw abortError('Satellite update aborted');

    const failedGroups = groups.filter(({ entries }) => entries.length === 0).map(({ path }) => path);
    const failures = failedGroups.length;
    if (failures > 0) console.warn(`[Data:Satellites] Groups failed or empty: ${failedGroups.join(', ')}`);
    console.info(`[Data:Satellites] Loaded ${groups.map(({ tag, entries }) => `${tag}:${entries.length}`).join(' ')}`);
    if (failures === groups.length) {
      this.lastError = CELESTRAK_UNREACHABLE;
      console.warn('[Data:Satellites] All CelesTrak groups failed — keeping existing catalog, surfacing outage');
      return;
    }
    this.lastError = failures === 0 ? null : `${failures} CelesTrak group${failures === 1 ? '' : 's'} unavailable`;

    this.#stopDenseLoad();
    catalog.clear();
    this.lastUpdate = now();
    for (const { tag, entries } of groups) catalog.add(entries, tag, new Date(this.lastUpdate));
    this.outcome = { epoch, status: failures === 0 ? 'accepted' : 'partial', failedGroups };
    console.info(`[Data:Satellites] ${catalog.count} satellites active, ISS path shown`);
    onRefreshed(signal);
  }

  loadDense(caller?: AbortSignal): void {
    this.#stopDenseLoad();
    const load = new AbortController();
    const signal = joinSignals(caller, load.signal)!;
    this.#loadingDense = load;
    this.denseLoad = this.#addDense(signal)
      .catch((error: unknown) => {
        if (!signal.aborted) console.warn('[Data:Satellites] Dense catalog load failed:', error);
        return 'feed unreachable';
      })
      .then((failure) => {
        if (this.#loadingDense !== load) return;
        this.#loadingDense = null;
        if (signal.aborted) this.#setDenseStatus('idle');
        else if (failure === null) this.#setDenseStatus('ready');
        else this.removeDense(failure);
      });
    this.#setDenseStatus('loading');
  }

  removeDense(failure: string | null = null): void {
    this.#stopDenseLoad();
    this.#options.catalog.removeDense();
    this.#setDenseStatus(failure === null ? 'idle' : 'failed', failure);
  }

  abort(): void {
    this.#refreshing.cancel();
    this.#stopDenseLoad();
    if (this.denseStatus === 'loading') this.#setDenseStatus('idle');
  }

  #stopDenseLoad(): void {
    this.#loadingDense?.abort();
    this.#loadingDense = null;
  }

  #setDenseStatus(status: DenseStatus, failure: string | null = null): void {
    this.denseStatus = status;
    this.denseError = failure;
    this.#options.onDenseStatus(status);
  }

  #readEntries(path: string, signal: AbortSignal) {
    return this.#options.source.readGroup(path, { signal }).then(
      ({ text }) => parseTleText(text),
      () => [],
    );
  }

  /** Null, or why the shell can't be shown. */
  async #addDense(signal: AbortSignal): Promise<string | null> {
    const { source, catalog, now } = this.#options;
    const { ok, status, text } = await source.readGroup(STARLINK_GROUP, { signal });
    signal.throwIfAborted();
    if (!ok) {
      console.warn(`[Data:Satellites] Dense group '${STARLINK_GROUP}' fetch failed (${status})`);
      return `feed unavailable (${status})`;
    }
    const entries = parseTleText(text);
    const date = new Date(now());
    for (let start = 0; start < entries.length; start += DENSE_LOAD_CHUNK) {
      catalog.add(entries.slice(start, start + DENSE_LOAD_CHUNK), 'dense', date);
      await pause(0, signal);
    }
    if (catalog.dense.length === 0) {
      console.warn(`[Data:Satellites] Dense group '${STARLINK_GROUP}' returned no usable satellites`);
      return 'feed returned no satellites';
    }
    console.info(`[Data:Satellites] Dense catalog: +${catalog.dense.length} ${STARLINK_GROUP} (points only)`);
    return null;
  }
}
