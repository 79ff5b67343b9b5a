import type { TerrainProvider } from '@cesium/engine';
import { reloadGlobeTiles } from '../../engine/drawnTiles.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import type { StandingTerrain, TerrainResult } from './terrainProviders.ts';

const FIRST_RETRY_MS = 30_000;
const LAST_RETRY_MS = 5 * 60_000;

/** The ground beneath the map's pictures. Flat ground that stands in for it gives way once the real one can be had. */
export class MapTerrain {
  readonly #viewer: GlobeViewer;
  #id: string | null = null;
  #stopWatching: (() => void) | undefined;
  #retryTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(viewer: GlobeViewer) {
    this.#viewer = viewer;
  }

  /** Names the ground now shown. */
  get id(): string | null {
    return this.#id;
  }

  show(id: string, result: TerrainResult): void {
    this.destroy();
    this.#id = id;
    if ('terrain' in result) {
      this.#viewer.scene.setTerrain(result.terrain);
      return;
    }
    this.#use(result.provider);
    if (result.retry) this.#retryLater(result.retry, FIRST_RETRY_MS);
  }

  destroy(): void {
    clearTimeout(this.#retryTimer);
    this.#retryTimer = undefined;
    this.#stopWatching?.();
    globalThis.removeEventListener?.('online', this.#reload);
  }

  #use(provider: TerrainProvider): void {
    this.#viewer.terrainProvider = provider;
    this.#stopWatching?.();
    this.#stopWatching = provider.errorEvent?.addEventListener(() => {
      if (navigator.onLine === false) window.addEventListener('online', this.#reload, { once: true });
    });
  }

  readonly #reload = () => {
    reloadGlobeTiles(this.#viewer.scene.globe);
    this.#viewer.scene.requestRender();
  };

  #retryLater(retry: NonNullable<StandingTerrain['retry']>, waitMs: number): void {
    const timer = setTimeout(async () => {
      const provider = await retry().catch(() => null);
      if (timer !== this.#retryTimer) return;
      if (provider) this.#use(provider);
      else this.#retryLater(retry, Math.min(LAST_RETRY_MS, waitMs * 2));
    }, waitMs);
    this.#retryTimer = timer;
  }
}
