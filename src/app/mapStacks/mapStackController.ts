import type { Cesium3DTileset, ImageryProvider } from '@cesium/engine';
import { messageOf } from '../../../contract/messageOf.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { seemsDead } from '../../engine/tileRequests.ts';
import { Listeners } from '../../lib/listeners.ts';
import { withoutQueries } from '../../lib/withoutQueries.ts';
import { createStackCreditDisplay, type StackCreditDisplay } from '../credits/dataCredits.ts';
import { BaseMap } from './baseMap.ts';
import {
  acquireImageryComparison,
  type ImageryComparisonHold,
  type ImageryComparisonOptions,
} from './imageryComparison.ts';
import { indexSources, type MapSource, type MapSourceRegistry } from './mapSources.ts';
import type { MapStack, MapStackChoice, MapStackState } from './mapStackState.ts';
import { MapTerrain } from './mapTerrain.ts';
import type { TerrainResult } from './terrainProviders.ts';

/** A globe that stays empty for so long gets the built-in picture. */
const EMPTY_AT_MOST_MS = 300;
const FIRST_RETURN_MS = 30_000;
const LAST_RETURN_MS = 5 * 60_000;
const NO_CONNECTION = 'No connection to the map servers';
/**
 * The two layers come with the program itself. Close up, the built-in map is one plain colour. The status line of a small
 * laptop has room for the first part.
 */
const WITHOUT_CONNECTION =
  'Submarine Cables and Mapped Installations work; the whole-globe button shows the built-in map';

export interface MapStackControllerOptions {
  registry: MapSourceRegistry;
  initialStack?: string;
  /** What the user would have instead of the initial stack, if it could be had; by default that one. */
  wantedStack?: string;
  onChange?: ((state: MapStackState) => void) | null;
  /** Told everything that goes wrong, in words for the user. */
  onError?: ((message: string, stack: MapStack | null) => void) | null;
  requestRender?: (reason: string) => void;
}

interface ImageryResult {
  readonly provider: ImageryProvider;
  /** The stack whose imagery it really is. */
  readonly effectiveId: string;
  readonly fallbackMessage: string | null;
}

type SwitchOrigin = MapStackState['switchOrigin'];

/**
 * Switches the viewer between map stacks. Each switch has a generation, and only the newest may change what is shown.
 * What was built once is kept, so switching back is instant.
 */
export class MapStackController {
  readonly #viewer: GlobeViewer;
  readonly #registry: MapSourceRegistry;
  readonly #sources: ReadonlyMap<string, MapSource>;
  readonly #requestRender: (reason: string) => void;
  readonly #base: BaseMap;
  readonly #terrain: MapTerrain;
  readonly #credit: StackCreditDisplay;
  readonly #lifetime = new AbortController();
  readonly #subscribers = new Listeners<MapStackState>('[MapStackController] subscriber');

  readonly #imagery = new Map<string, Promise<ImageryResult>>();
  readonly #terrains = new Map<string, Promise<TerrainResult>>();
  readonly #tilesets = new Map<string, Promise<Cesium3DTileset>>();
  readonly #addedTilesets = new Set<Cesium3DTileset>();
  readonly #disposed = new WeakSet<object>();

  #onChange: MapStackControllerOptions['onChange'];
  #onError: MapStackControllerOptions['onError'];
  #activeId: string;
  #wantedId: string;
  #generation = 0;
  #origin: SwitchOrigin = 'manual';
  #switching = false;
  #lastError: string | null = null;
  #builtIn: Promise<ImageryProvider | undefined> | undefined;
  #standsIn = false;
  #stopWatching = () => {};
  #returnTimer: ReturnType<typeof setTimeout> | undefined;
  #returnMs = FIRST_RETURN_MS;
  #missedTiles = false;

  constructor(viewer: GlobeViewer, options: MapStackControllerOptions) {
    const { registry, initialStack, onChange = null, onError = null } = options;
    this.#viewer = viewer;
    this.#registry = registry;
    this.#sources = indexSources(registry.sources);
    this.#requestRender = options.requestRender ?? (() => viewer.scene.requestRender());
    this.#base = new BaseMap(viewer);
    this.#terrain = new MapTerrain(viewer);
    this.#credit = createStackCreditDisplay(viewer);
    this.#onChange = onChange;
    this.#onError = onError;
    this.#activeId = initialStack && this.isStackAvailable(initialStack) ? initialStack : registry.defaultId;
    this.#wantedId = options.wantedStack ?? this.#activeId;
  }

  getStack(id: string): MapStack | null {
    return this.#sources.get(id)?.descriptor ?? null;
  }

  getStacks(): MapStackChoice[] {
    return [...this.#sources.values()].map(({ descriptor, available, unavailableReason }) => ({
      ...descriptor,
      available: available !== false,
      unavailableReason: available === false ? (unavailableReason ?? null) : null,
    }));
  }

  isStackAvailable(id: string): boolean {
    const source = this.#sources.get(id);
    return source !== undefined && source.available !== false;
  }

  /** The 3D tiles now shown; pictures can be draped over them. */
  getImageryHostTileset(): Cesium3DTileset | null {
    return this.#destroyed ? null : (this.#knownTilesets().find(({ show }) => show) ?? null);
  }

  getActiveId(): string {
    return this.#activeId;
  }

  /** What the user chose last. Another map may stand in for it, or be borrowed to compare pictures on. */
  getWantedId(): string {
    return this.#wantedId;
  }

  getActiveStack(): MapStack | null {
    return this.getStack(this.#activeId);
  }

  getSwitchGeneration(): number {
    return this.#generation;
  }

  getSwitchOrigin(): SwitchOrigin {
    return this.#origin;
  }

  /** Whether the wanted map is shown, still on its way, or can't be had for now. The built-in one stands in meanwhile. */
  getPhase(): 'shown' | 'awaited' | 'missing' {
    if (!this.#standsIn && !this.#isEmpty()) return 'shown';
    return this.#switching ? 'awaited' : 'missing';
  }

  getState(status: MapStackState['status'] = this.#switching ? 'switching' : 'ready'): MapStackState {
    return {
      ...this.#registry.state,
      activeId: this.#activeId,
      activeStack: this.getActiveStack(),
      stacks: this.getStacks(),
      status,
      lastError: this.#lastError,
      switchOrigin: this.#origin,
    };
  }

  /** Calls the listener at the end of each switch that no newer one overtook. */
  subscribe(listener: (state: MapStackState) => void): () => void {
    return this.#subscribers.add(listener);
  }

  acquireImageryComparison(options?: ImageryComparisonOptions): ImageryComparisonHold {
    return acquireImageryComparison(this, options);
  }

  /**
   * Switches to a stack; `silent` keeps the switch from `onChange`, and without `isChoice` the user still wants the
   * former one. Null when no stack goes by that name.
   */
  setStack(id: string, { silent = false, isChoice = true } = {}): Promise<MapStackState | null> {
    return this.#switchTo(id, silent, 'manual', isChoice);
  }

  destroy(): void {
    if (this.#destroyed) return;
    this.#subscribers.clear();
    this.#generation += 1;
    this.#lifetime.abort();
    this.#switching = false;
    clearTimeout(this.#returnTimer);
    this.#removeBase();
    this.#terrain.destroy();
    this.#credit.destroy();

    const dispose = (built: object) => this.#dispose(built);
    for (const result of this.#imagery.values()) result.then(({ provider }) => dispose(provider)).catch(() => {});
    for (const result of this.#terrains.values()) {
      result.then((built) => dispose('provider' in built ? built.provider : built.terrain)).catch(() => {});
    }
    for (const tileset of this.#addedTilesets) {
      this.#viewer.scene.primitives.remove(tileset);
      dispose(tileset);
    }
    for (const tileset of this.#tilesets.values()) tileset.then(dispose).catch(() => {});
    for (const collection of [this.#imagery, this.#terrains, this.#tilesets, this.#addedTilesets]) collection.clear();
    this.#onChange = this.#onError = null;
  }

  get #destroyed(): boolean {
    return this.#lifetime.signal.aborted;
  }

  async #switchTo(id: string, silent: boolean, origin: SwitchOrigin, isChoice = false): Promise<MapStackState | null> {
    if (this.#destroyed) return this.getState();
    const source = this.#sources.get(id) ?? this.#sources.get(this.#registry.unknownId);
    if (!source) return null;
    if (source.available === false) {
      const { label } = source.descriptor;
      this.#report(source.unavailableReason ?? `${label || 'This map stack'} is unavailable`, source.descriptor);
      return this.getState();
    }

    const generation = ++this.#generation;
    this.#origin = origin;
    this.#switching = true;
    this.#lastError = null;
    clearTimeout(this.#returnTimer);
    if (!silent) this.#publish('switching');

    const status = await this.#tryStack(source, generation);
    if (generation !== this.#generation) return this.getState();
    // Behind the built-in map it is tried again until it can be had.
    if (isChoice && (status === 'ready' || this.#standsIn)) this.#wantedId = source.descriptor.id;
    this.#requestRender('map-stack');
    if (!silent) this.#publish(status);
    this.#switching = false;
    this.#subscribers.publish(this.getState());
    return this.getState();
  }

  /** Shows the stack, else the recovery stack, else whatever the page has itself. */
  async #tryStack(source: MapSource, generation: number): Promise<'ready' | 'error'> {
    const { descriptor } = source;
    try {
      await this.#activate(source, generation);
      return 'ready';
    } catch (error) {
      if (generation !== this.#generation) return 'error';
      this.#report(safeMessageOf(error), descriptor);
    }
    const { recoveryId } = this.#registry;
    if (recoveryId !== null && recoveryId !== descriptor.id && this.isStackAvailable(recoveryId)) {
      this.#origin = 'automatic';
      const failure = this.#lastError;
      try {
        await this.#activate(this.#sources.get(recoveryId)!, generation);
        if (generation === this.#generation) this.#lastError = failure;
        return 'error';
      } catch (error) {
        if (generation !== this.#generation) return 'error';
        this.#report(safeMessageOf(error), descriptor);
      }
    }
    if (this.#isEmpty() || this.#standsIn) await this.#standIn(descriptor, generation);
    return 'error';
  }

  async #activate(source: MapSource, generation: number): Promise<void> {
    const requestedId = source.descriptor.id;
    const result = source.imagery
      ? await this.#activateGlobe(source, generation)
      : await this.#activateTileset(source, generation);
    if (generation !== this.#generation) return;
    this.#activeId = result?.effectiveId ?? requestedId;
    if (this.#activeId !== requestedId) this.#origin = 'automatic';
    if (result?.fallbackMessage) this.#report(result.fallbackMessage, source.descriptor);
    this.#returnMs = FIRST_RETURN_MS;
  }

  async #activateTileset(source: MapSource, generation: number): Promise<undefined> {
    const { id } = source.descriptor;
    let { tileset } = source;
    if (!tileset) {
      if (!source.createTileset) throw new Error(`Missing 3D source: ${id}`);
      tileset = await this.#once(this.#tilesets, id, (options) => source.createTileset!(options));
      if (generation !== this.#generation) return;
      if (!this.#addedTilesets.has(tileset)) {
        tileset.show = false;
        this.#viewer.scene.primitives.add(tileset);
        this.#addedTilesets.add(tileset);
      }
    }
    this.#removeBase();
    this.#credit.show(source.credit);
    this.#showSurface(tileset);
  }

  async #activateGlobe(source: MapSource, generation: number): Promise<ImageryResult | undefined> {
    // The ground comes along with the pictures, so that the globe is laid out once.
    void this.#terrainOf(source)?.catch(() => {});
    const bridging = setTimeout(() => {
      void this.#showBuiltIn(() => generation === this.#generation && this.#isEmpty());
    }, EMPTY_AT_MOST_MS);
    let result: ImageryResult;
    try {
      result = await this.#imageryOf(source);
    } finally {
      clearTimeout(bridging);
    }
    if (generation !== this.#generation) return undefined;

    const effective = this.#sources.get(result.effectiveId)!;
    this.#showBase(result.provider);
    this.#credit.show(effective.credit);
    this.#watchTiles(effective, result.provider, generation);
    this.#showSurface(null);
    this.#activeId = result.effectiveId;

    if (effective.terrain && effective.terrain.id !== this.#terrain.id) {
      const terrain = await this.#terrainOf(effective)!;
      if (generation !== this.#generation) return undefined;
      this.#terrain.show(effective.terrain.id, terrain);
    }
    return result;
  }

  #imageryOf(source: MapSource, visited: readonly string[] = []): Promise<ImageryResult> {
    const { id } = source.descriptor;
    if (visited.includes(id)) return Promise.reject(new Error('Map source fallback cycle'));
    return this.#once(this.#imagery, id, async (options) => {
      try {
        const provider = await source.imagery!(options);
        if (this.#destroyed) this.#dispose(provider);
        return { provider, effectiveId: id, fallbackMessage: null };
      } catch (error) {
        const fallback = source.constructionFallback;
        if (this.#destroyed || !fallback || !this.isStackAvailable(fallback.id)) throw error;
        const result = await this.#imageryOf(this.#sources.get(fallback.id)!, [...visited, id]).catch((cause) => {
          // Two providers at once are rarely down, and the user never chose the second one.
          throw new Error(NO_CONNECTION, { cause });
        });
        return { ...result, fallbackMessage: fallback.message };
      }
    });
  }

  #terrainOf({ terrain }: MapSource): Promise<TerrainResult> | undefined {
    return terrain && this.#once(this.#terrains, terrain.id, (options) => terrain.create(options));
  }

  /** Builds something once for everybody; after a failure the next asker tries again. */
  #once<T>(cache: Map<string, Promise<T>>, id: string, build: (options: { signal: AbortSignal }) => Promise<T>) {
    const known = cache.get(id);
    if (known) return known;
    const { signal } = this.#lifetime;
    const building = (async () => {
      signal.throwIfAborted();
      return build({ signal });
    })();
    cache.set(id, building);
    building.catch(() => {
      if (cache.get(id) === building) cache.delete(id);
    });
    return building;
  }

  #watchTiles(source: MapSource, provider: ImageryProvider, generation: number): void {
    this.#stopWatching();
    if (!provider.errorEvent) return;
    const fallback = source.tileFailureFallback;
    let settled = false;
    this.#stopWatching = provider.errorEvent.addEventListener(() => {
      if (settled || generation !== this.#generation || this.#base.provider !== provider) return;
      if (navigator.onLine === false) {
        this.#drawAnewWhenOnline();
        return;
      }
      if (!seemsDead(provider, fallback?.threshold)) return;
      settled = true;
      if (fallback) {
        void this.#fallBack(fallback).finally(() => {
          settled = false;
        });
        return;
      }
      for (const [id, result] of this.#imagery) {
        void result.then((built) => built.provider === provider && this.#imagery.delete(id));
      }
      this.#report(`${source.descriptor.label} tile requests failed`, source.descriptor);
      void this.#standIn(source.descriptor, generation).then(() => {
        if (generation === this.#generation) this.#publish('error');
      });
    });
  }

  async #fallBack({ id, message }: NonNullable<MapSource['tileFailureFallback']>): Promise<void> {
    const failing = this.getActiveStack();
    this.#tell(() => this.#onError?.(message, failing));
    const generation = this.#generation + 1;
    await this.#switchTo(id, true, 'automatic');
    if (this.#destroyed || generation !== this.#generation) return;
    if (this.#activeId === id) this.#lastError = message;
    // Tiles that failed are never asked for again, so keeping the failing stack would leave the globe blurred for good.
    else if (failing && failing.id === this.#activeId && !this.#standsIn) await this.#standIn(failing, generation);
    if (generation === this.#generation) this.#publish('error');
  }

  /** Shows the built-in picture for a stack that cannot be had, and tries that stack again from time to time. */
  async #standIn(stack: MapStack, generation: number): Promise<void> {
    if (!(await this.#showBuiltIn(() => generation === this.#generation))) return;
    const message =
      navigator.onLine === false || this.#lastError === NO_CONNECTION
        ? `${NO_CONNECTION}; ${WITHOUT_CONNECTION}`
        : `${this.#lastError ?? `${stack.label} is unavailable`}; showing the built-in map`;
    this.#report(message, stack);
    this.#returnTimer = setTimeout(async () => {
      await this.#switchTo(stack.id, true, 'automatic');
      if (generation + 1 === this.#generation && this.#lastError === null) this.#publish('ready');
    }, this.#returnMs);
    this.#returnMs = Math.min(LAST_RETURN_MS, this.#returnMs * 2);
  }

  async #showBuiltIn(isWanted: () => boolean): Promise<boolean> {
    this.#builtIn ??= this.#registry.builtInImagery?.().catch(() => undefined);
    const provider = await this.#builtIn;
    if (!provider || !isWanted()) return false;
    this.#showBase(provider);
    this.#standsIn = true;
    this.#credit.show();
    this.#showSurface(null);
    this.#requestRender('map-stack');
    return true;
  }

  /** Tiles that failed are never asked for again, unless the whole layer begins anew. */
  #drawAnewWhenOnline(): void {
    if (this.#missedTiles) return;
    this.#missedTiles = true;
    const drawAnew = () => {
      this.#missedTiles = false;
      this.#base.drawAnew();
      this.#requestRender('map-stack');
    };
    window.addEventListener('online', drawAnew, { once: true, signal: this.#lifetime.signal });
  }

  #showBase(provider: ImageryProvider): void {
    if (this.#base.provider === provider) return;
    this.#stopWatching();
    this.#standsIn = false;
    this.#base.show(provider);
  }

  #removeBase(): void {
    this.#stopWatching();
    this.#standsIn = false;
    this.#base.remove();
  }

  /** Either one tileset or the globe. */
  #showSurface(shown: Cesium3DTileset | null): void {
    for (const tileset of this.#knownTilesets()) tileset.show = tileset === shown;
    this.#viewer.scene.globe.show = shown === null;
  }

  #isEmpty(): boolean {
    return this.#base.provider === null && this.getImageryHostTileset() === null;
  }

  #knownTilesets(): Cesium3DTileset[] {
    const given = [...this.#sources.values()].flatMap(({ tileset }) => tileset ?? []);
    return [...given, ...this.#addedTilesets];
  }

  #report(message: string, stack: MapStack | null): void {
    this.#lastError = message;
    this.#tell(() => this.#onError?.(message, stack));
  }

  #publish(status: MapStackState['status']): void {
    this.#tell(() => this.#onChange?.(this.getState(status)));
  }

  /** A listener that throws must not leave the switch half done. */
  #tell(call: () => void): void {
    try {
      call();
    } catch (error) {
      console.error('[MapStackController] subscriber failed:', error);
    }
  }

  #dispose(built: object): void {
    const it = built as { destroy?: () => void; isDestroyed?: () => boolean };
    if (this.#disposed.has(built)) return;
    this.#disposed.add(built);
    if (typeof it.destroy === 'function' && !it.isDestroyed?.()) it.destroy();
  }
}

function safeMessageOf(error: unknown): string {
  return withoutQueries(messageOf(error));
}
