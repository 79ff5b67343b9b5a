import type { ChangeOrigin, LayerParams } from '../../data/dataLayer.ts';
import type { LayerRow } from '../../data/manager/managerEvents.ts';
import type { RowControls } from '../../data/rowControls.ts';
import { element } from '../../lib/element.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import { groupLayers } from './layerGroups.ts';
import { createLayerRow, type LayerRowView } from './layerRowView.ts';

/** Ages grow also while nothing happens. */
const AGE_REFRESH_MS = 5_000;
const WEATHER_LAYER_IDS = ['wind', 'weather-radar', 'weather-satellite', 'weather-lightning', 'weather-cyclones'];

type ByUser = { origin: ChangeOrigin };

export interface DataLayerPanelOptions {
  getLayers(): readonly LayerRow[];
  isEnabled(layerId: string): boolean;
  setEnabled(layerId: string, enabled: boolean, options: ByUser): Promise<unknown>;
  setLayerParams(layerId: string, params: LayerParams, options: ByUser): unknown;
  getRowControls(layerId: string): RowControls | null;
  /** Tells when a layer's row controls change; returns a function that unsubscribes. */
  subscribeRowControls(layerId: string, listener: () => void): () => void;
  /** Rows that were due while the page is hidden. */
  onHiddenRefresh?(): void;
  /** Shows the weather layers' own readings in the context rail. */
  createWeatherReadout?: (container: HTMLElement) => WeatherReadout;
}

export interface WeatherReadout {
  update(products: readonly WeatherProduct[]): void;
  destroy(): void;
}

/** One weather layer that is on, with everything its row controls say. */
export type WeatherProduct = RowControls & Pick<LayerRow, 'id' | 'icon'>;

export type MountedPanel = { destroy(): void };
export type RecentImageryFactory = (container: HTMLElement) => MountedPanel | null | undefined;

/** The list in which the user switches data layers on and off. Rows are built once and then kept up to date. */
export class DataLayerPanel {
  readonly #options: DataLayerPanelOptions;
  #container: HTMLElement | null = null;
  #destroyed = false;
  /** Ends with each rendering, so that whatever an older one still waits for changes nothing. */
  #rendering = new Lifetime();
  readonly #rows = new Map<string, LayerRowView>();
  readonly #unsubscribes: (() => void)[] = [];
  #isRefreshDue = false;
  #weather: WeatherReadout | null = null;
  #recentImageryFactory: RecentImageryFactory | null = null;
  #recentImagery: MountedPanel | null = null;

  constructor(options: DataLayerPanelOptions) {
    this.#options = options;
  }

  /** Shows one row for each layer that is registered by now. */
  mount(container: HTMLElement | null): void {
    if (this.#destroyed) return;
    this.#release();
    this.#container = container;
    const weatherBody = document.getElementById('weather-panel-body');
    this.#weather = (weatherBody && this.#options.createWeatherReadout?.(weatherBody)) ?? null;
    this.#mountRecentImagery();
    this.#render();
  }

  /** Anything but a function takes the panel away. */
  attachRecentImagery(factory: RecentImageryFactory | null): void {
    if (this.#destroyed) return;
    this.#recentImageryFactory = typeof factory === 'function' ? factory : null;
    this.#mountRecentImagery();
  }

  /** Rereads every layer. */
  refreshTogglePanel(): void {
    if (this.#destroyed || !this.#container) return;
    if (document.hidden) {
      this.#options.onHiddenRefresh?.();
      return;
    }
    const layers = this.#options.getLayers();
    for (const layer of layers) this.#rows.get(layer.id)?.update(layer);
    this.#refreshWeather(layers);
  }

  destroy(): void {
    this.#destroyed = true;
    this.#release();
    this.#recentImagery?.destroy();
    this.#recentImagery = null;
    this.#container = null;
  }

  #release(): void {
    this.#rendering.destroy();
    while (this.#unsubscribes.length) this.#unsubscribes.pop()!();
    this.#rows.clear();
    this.#weather?.destroy();
    this.#weather = null;
  }

  #render(): void {
    const rendering = new Lifetime();
    this.#rendering = rendering;
    this.#isRefreshDue = false;
    const layers = this.#options.getLayers();
    const shown = layers.filter(({ showInTogglePanel }) => showInTogglePanel);
    const content = groupLayers(shown).flatMap(({ label, layers: members }) => [
      element('h3', { class: 'data-layer-group-heading' }, label),
      ...members.map((layer) => this.#createRow(layer, rendering)),
    ]);
    this.#container?.replaceChildren(...content);
    this.#refreshWeather(layers);
    this.#keepAges(rendering);
  }

  #createRow(layer: LayerRow, rendering: Lifetime): HTMLElement {
    const { id } = layer;
    const { getLayers, isEnabled, setEnabled, setLayerParams, getRowControls, subscribeRowControls } = this.#options;
    const byUser = { origin: 'user' } as const;
    const row = createLayerRow(
      layer,
      {
        readLayer: () => getLayers().find((candidate) => candidate.id === id),
        toggle: () =>
          setEnabled(id, !isEnabled(id), byUser).catch((error) => console.warn(`[Data] ${id} toggle error:`, error)),
        setParams: (params) => setLayerParams(id, params, byUser),
        readControls: () => getRowControls(id),
      },
      rendering,
    );
    this.#rows.set(id, row);
    this.#unsubscribes.push(subscribeRowControls(id, () => this.#scheduleRefresh(rendering)));
    return row.element;
  }

  /** Layers may tell of many changes at once. */
  #scheduleRefresh(rendering: Lifetime): void {
    if (rendering.destroyed || this.#isRefreshDue) return;
    this.#isRefreshDue = true;
    rendering.frame(() => {
      this.#isRefreshDue = false;
      this.refreshTogglePanel();
    });
  }

  #keepAges(rendering: Lifetime): void {
    rendering.timeout(() => {
      this.refreshTogglePanel();
      this.#keepAges(rendering);
    }, AGE_REFRESH_MS);
  }

  #refreshWeather(layers: readonly LayerRow[]): void {
    const products = layers.filter(({ id, enabled }) => enabled && WEATHER_LAYER_IDS.includes(id));
    this.#weather?.update(products.map(({ id, icon }) => ({ id, icon, ...this.#options.getRowControls(id) })));
  }

  #mountRecentImagery(): void {
    this.#recentImagery?.destroy();
    const body = document.getElementById('recent-imagery-panel-body');
    this.#recentImagery = (body && this.#recentImageryFactory?.(body)) ?? null;
  }
}
