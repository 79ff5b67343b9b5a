import { overlapOf } from '../../../../contract/weather.ts';
import { TOMTOM_CREDIT } from '../../../app/credits/dataCredits.ts';
import type { LayerServices } from '../../../data/layerServices.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { cameraNadir } from '../../../engine/inDegrees.ts';
import { listenToScene } from '../../../engine/sceneEvents.ts';
import { debounced } from '../../../lib/debounced.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import { onWake } from '../../../lib/wake.ts';
import { watchCamera } from '../cameraWatch.ts';
import { type PainterServices, TrafficPainter } from './dots/trafficPainter.ts';
import { retryPauseMs } from './loading/retryPause.ts';
import type { RoadCache } from './loading/roadCache.ts';
import { RoadLoad, type RoadLoadOptions } from './loading/roadLoad.ts';
import { RoadSurfaces } from './loading/roadSurfaces.ts';
import { SurfaceFrames } from './loading/surfaceFrames.ts';
import { boundsKey, isSameView, viewBoundsOf } from './loading/viewCoverage.ts';
import type { ViewFlow } from './loading/viewFlow.ts';
import { FLOW_TTL_MS } from './roads/flowTiles.ts';
import type { ViewBounds } from './roads/trafficRoad.ts';
import type { TrafficSource } from './trafficSource.ts';
import type { TrafficState } from './trafficState.ts';

export const TRAFFIC_MAX_ALTITUDE_M = 8_000;
const TRAFFIC_VIEW_DEBOUNCE_MS = 320;
/** While the camera orbits or follows something, and never rests. */
const TRAFFIC_KEEP_UP_MS = 1_000;
/** A hidden page fetches no flow, but looks this often whether it is still hidden. */
const MIN_FLOW_PAUSE_MS = 1_000;

export interface TrafficSessionOptions extends PainterServices, Pick<LayerServices, 'surface' | 'markSourcesChanged'> {
  source: TrafficSource;
  state: TrafficState;
  cache: RoadCache;
}

/** All that the traffic layer holds while it is on. It follows the camera, and starts a load for each new view. */
export class TrafficSession {
  readonly painter: TrafficPainter;
  /** The latest. */
  load: RoadLoad | null = null;
  isCameraMoving = false;
  readonly #viewer: GlobeViewer;
  readonly #options: TrafficSessionOptions;
  readonly #loadOptions: RoadLoadOptions;
  readonly #on = new Lifetime();
  #timer: number | null = null;
  #flowTimer: number | null = null;
  /** Where the dots on the globe are. */
  #paintedBounds: ViewBounds | null = null;
  #retries = { key: '', count: 0 };
  #retryAt = 0;
  #isPaused = false;

  constructor(viewer: GlobeViewer, options: TrafficSessionOptions) {
    const { scene, camera } = viewer;
    const on = this.#on;
    this.#viewer = viewer;
    this.#options = options;
    this.painter = new TrafficPainter(viewer, options.state, options, on);
    const frames = new SurfaceFrames(scene, on);
    const surfaces = new RoadSurfaces(scene, frames, options.surface.groundFloor, [this.painter.points]);
    this.#loadOptions = { ...options, scene, frames, surfaces, painter: this.painter };

    const keepUp = debounced(on, TRAFFIC_KEEP_UP_MS, () => this.#isPaused || this.#loadView({ isMoving: true }));
    watchCamera(on, camera, 'traffic', () => {
      this.isCameraMoving = true;
      this.#onCameraChanged(TRAFFIC_VIEW_DEBOUNCE_MS);
      keepUp();
    });
    const onRest = () => {
      this.isCameraMoving = false;
      this.#onCameraChanged(0);
    };
    on.add(listenToScene(camera.moveEnd, 'traffic', onRest));
    // The same roads lie at other heights on another ground.
    let { surface, isReady } = frames;
    on.add(
      listenToScene(scene.postRender, 'traffic', () => {
        if (surface !== frames.surface) this.reload();
        // Only a loaded ground tells which tiles are in view.
        else if (frames.isReady && !isReady) this.#onCameraChanged(TRAFFIC_VIEW_DEBOUNCE_MS);
        ({ surface, isReady } = frames);
      }),
    );
    // Timers stand still while the device sleeps, and last night's jams would show as live.
    on.add(
      onWake((awayMs) => {
        if (awayMs >= FLOW_TTL_MS && options.state.flowStatus === 'live') this.reload();
      }),
    );
    on.add(() => this.load?.cancel());
    if (options.state.params.roadMode !== 'tomtom' && !this.isTooHigh) options.source.prefetch();
    this.#onCameraChanged(0);
  }

  get isTooHigh(): boolean {
    return this.#viewer.camera.positionCartographic.height > TRAFFIC_MAX_ALTITUDE_M;
  }

  /** Loads the view again, as if it were new. */
  reload(): void {
    this.#forgetLoad();
    this.#onCameraChanged(0);
  }

  /** Starts no load until told to go on, which then loads the view at once. */
  setPaused(isPaused: boolean): void {
    this.#isPaused = isPaused;
    this.#onCameraChanged(0);
  }

  destroy(): void {
    this.#on.destroy();
  }

  #forgetLoad(): void {
    this.load?.cancel();
    this.load = null;
    this.#retries.key = '';
  }

  #onCameraChanged(delayMs: number): void {
    this.#on.cancelTimeout(this.#timer);
    if (this.isTooHigh) this.#loadView();
    else if (!this.#isPaused) this.#timer = this.#on.timeout(() => this.#loadView(), delayMs);
  }

  #loadView({ isMoving = false } = {}): void {
    const { scene, camera } = this.#viewer;
    if (this.isTooHigh) {
      this.#forgetLoad();
      this.painter.clear();
      return;
    }
    const { lat, lon } = cameraNadir(camera);
    const bounds = viewBoundsOf(scene, this.#loadOptions.surfaces.viewHeightM(lat, lon));
    if (!bounds) return;
    const isDown = isMoving && this.load !== null && hasFailed(this.load);
    if (isMoving && this.load) {
      // On the way only new streets are worth a load, and none is worth ending another. A failing service gets its pause.
      const canWait = isDown ? Date.now() < this.#retryAt : boundsKey(bounds) === boundsKey(this.load.bounds);
      if (this.load.isFetching || (isDown && !this.load.flow.known) || canWait) return;
    }
    const altitudeM = camera.positionCartographic.height;
    if (this.load && !lacksRoads(this.load) && isSameView(bounds, this.load.bounds)) {
      if (!this.load.isFetching && Math.abs(altitudeM - this.painter.altitudeM) > 100) {
        this.painter.repaint('Cached zoom', altitudeM);
      }
      return;
    }
    if (!isDown && this.#retries.key !== boundsKey(bounds)) this.#retries = { key: boundsKey(bounds), count: 0 };
    // Should the new city fail to load, the row must not count the dots of the last one.
    if (this.#paintedBounds && !overlapOf(this.#paintedBounds, bounds)) this.painter.clear();
    this.#startLoad(bounds, isMoving ? this.load?.flow : undefined);
  }

  #startLoad(bounds: ViewBounds, lastFlow?: ViewFlow): void {
    this.#on.cancelTimeout(this.#flowTimer);
    this.load?.cancel();
    const { height } = this.#viewer.camera.positionCartographic;
    const load = new RoadLoad(bounds, height, this.#loadOptions, lastFlow);
    this.load = load;
    void load.done.then(() => load.flow.snapshot).then(() => load.isCancelled || this.#afterLoad(load));
  }

  #afterLoad(load: RoadLoad): void {
    const { credits, state, markSourcesChanged } = this.#options;
    if (state.flowStatus === 'live') credits.registerDynamicCredit(this.#viewer, TOMTOM_CREDIT);
    markSourcesChanged('traffic');
    if (load.isShown) this.#paintedBounds = load.bounds;
    if (!lacksRoads(load)) {
      this.#retries.count = 0;
      this.#renewFlowLater(load);
    } else {
      const flowPauseMs = load.roadSource === 'tomtom' ? load.flow.retryAfterMs : 0;
      const pauseMs = load.isRetryable
        ? Math.max(flowPauseMs, retryPauseMs(this.#retries.count++))
        : Number.POSITIVE_INFINITY;
      this.#retryAt = Date.now() + pauseMs;
      if (pauseMs < Number.POSITIVE_INFINITY) this.#onCameraChanged(pauseMs);
    }
  }

  /** Asks for the flow alone. When it has come, the view loads again, for which all other tiles are at hand. */
  #renewFlowLater(load: RoadLoad): void {
    const { flow } = load;
    if (this.#options.state.flowStatus === 'keyless') return;
    const pauseMs = Math.max(MIN_FLOW_PAUSE_MS, flow.renewAt - Date.now());
    if (pauseMs === Number.POSITIVE_INFINITY) return;
    this.#flowTimer = this.#on.timeout(async () => {
      const hasCome = !globalThis.document?.hidden && (await flow.renew());
      if (load.isCancelled) return;
      if (hasCome) this.#startLoad(load.bounds);
      else this.#renewFlowLater(load);
    }, pauseMs);
  }
}

const hasFailed = (load: RoadLoad) => Boolean(load.roadError || load.detailError);
const lacksRoads = ({ isFetching, isShown, partial }: RoadLoad) => !isFetching && (!isShown || partial);
