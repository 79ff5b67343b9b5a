import type { Scene } from '@cesium/engine';
import { listenToScene } from '../../../../engine/sceneEvents.ts';
import { pause } from '../../../../lib/abort.ts';
import { NewestRequest } from '../../../../lib/newestRequest.ts';
import type { DotRoad } from '../dots/dotRoads.ts';
import type { TrafficPainter } from '../dots/trafficPainter.ts';
import type { ViewBounds } from '../roads/trafficRoad.ts';
import { chooseRoads } from './roadChoice.ts';
import type { RoadSurfaces } from './roadSurfaces.ts';
import type { SurfaceFrames } from './surfaceFrames.ts';
import type { ViewFlow } from './viewFlow.ts';

const QUICK_STAGE_ROADS = 32;
const PAINT_INTERVAL_MS = 120;
const RETRY_MS = 100;
const RETRY_LIMIT_MS = 1_500;

export interface Stage {
  readonly name: string;
  /** Adds the nearest few roads while the whole set is on its way. */
  readonly isQuick?: boolean;
  readonly isRefined?: boolean;
}

export interface PaintTools {
  scene: Scene;
  painter: TrafficPainter;
  surfaces: RoadSurfaces;
  frames: SurfaceFrames;
}

/**
 * Turns the road sets of one load into dots. Roads are painted as their heights are found, and once more when the
 * ground has finished loading. Each stage ends the one before it.
 */
export class StagedPaint {
  /** Roads that the budget of height samples left out, and those whose ground wasn't found. */
  omitted = 0;
  pending = 0;
  isRefining = false;
  readonly #tools: PaintTools;
  readonly #view: { bounds: ViewBounds; altitudeM: number; flow: ViewFlow; signal: AbortSignal };
  readonly #newestStage = new NewestRequest();

  constructor(tools: PaintTools, view: { bounds: ViewBounds; altitudeM: number; flow: ViewFlow; signal: AbortSignal }) {
    this.#tools = tools;
    this.#view = view;
  }

  /** True when the stage ran to its end, and what it could show is shown. */
  async run(roads: readonly DotRoad[], stage: Stage): Promise<boolean> {
    const { signal } = this.#newestStage.start(this.#view.signal);
    try {
      signal.throwIfAborted();
      this.isRefining = stage.isRefined === true;
      return await this.#paint(roads, stage, signal);
    } catch (error) {
      if (signal.aborted) return false;
      throw error;
    } finally {
      if (!signal.aborted) this.isRefining = false;
    }
  }

  async #paint(roads: readonly DotRoad[], stage: Stage, signal: AbortSignal): Promise<boolean> {
    const { name, isQuick = false, isRefined = false } = stage;
    const { scene, painter, surfaces, frames } = this.#tools;
    const { bounds, altitudeM, flow } = this.#view;
    const groundM = surfaces.viewHeightM((bounds.south + bounds.north) / 2, (bounds.west + bounds.east) / 2);
    painter.groundM = groundM;
    const { chosen, omitted } = chooseRoads(scene, roads, {
      coverage: bounds.coverage,
      altitudeM,
      groundM,
      demand: { ...painter.settingsAt(altitudeM), hidesUncovered: false },
      maxRoads: isQuick ? QUICK_STAGE_ROADS : Number.POSITIVE_INFINITY,
    });
    this.omitted = omitted;
    flow.applyTo(chosen);
    if (!flow.known) {
      void flow.snapshot.then(({ hasKey }) => {
        if (signal.aborted) return;
        flow.applyTo(chosen);
        if (hasKey) painter.repaint(`Flow recolor (${name})`);
      });
    }

    const ready: DotRoad[] = [];
    let [painted, paintedAt, isSettled] = [0, Number.NEGATIVE_INFINITY, frames.isReady];
    const onReady = (road: DotRoad, settled: boolean) => {
      ready.push(road);
      isSettled &&= settled;
      if (performance.now() - paintedAt < PAINT_INTERVAL_MS) return;
      painter.paint(ready.slice(painted), altitudeM, name, false);
      [painted, paintedAt] = [ready.length, performance.now()];
    };
    const options = { signal, revalidate: isRefined, groundM, onReady };
    let pending = await surfaces.resolve(chosen, options);
    const giveUpAt = performance.now() + RETRY_LIMIT_MS;
    while (!isQuick && ready.length === 0 && pending.length > 0 && performance.now() < giveUpAt) {
      await pause(RETRY_MS, signal);
      pending = await surfaces.resolve(pending, options);
    }
    signal.throwIfAborted();
    this.pending = pending.length;
    const isShown = ready.length > 0 || (pending.length === 0 && !isQuick);
    if (isShown) painter.paint(ready, altitudeM, name, !isQuick);
    if (!isQuick && !isRefined && (!isSettled || pending.length > 0)) this.#refineWhenReady(roads, name, signal);
    return isShown;
  }

  /** However long the ground takes to load: until then the dots may lie beneath it. */
  #refineWhenReady(roads: readonly DotRoad[], name: string, signal: AbortSignal): void {
    const { scene, frames } = this.#tools;
    const stop = listenToScene(scene.postRender, 'traffic', () => {
      if (!frames.isReady) return;
      stop();
      // Sampling draws, which can't be done inside a frame.
      setTimeout(() => signal.aborted || void this.run(roads, { name: `${name} refined`, isRefined: true }));
    });
    signal.addEventListener('abort', stop);
  }
}
