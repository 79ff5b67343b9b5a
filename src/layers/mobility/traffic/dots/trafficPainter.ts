import { BlendOption, Cartesian3, PointPrimitiveCollection } from '@cesium/engine';
import type { LayerServices } from '../../../../data/layerServices.ts';
import type { GlobeViewer } from '../../../../engine/globeViewer.ts';
import { listenToScene } from '../../../../engine/sceneEvents.ts';
import type { Lifetime } from '../../../../lib/lifetime.ts';
import { dotProfileOf, type TrafficState } from '../trafficState.ts';
import { DotPopulation, type DotSettings } from './dotPopulation.ts';
import { type DotRoad, trafficDotBudget, visibleRoadsForAltitude } from './dotRoads.ts';
import { HeatLines } from './heatLines.ts';

export type PainterServices = Pick<LayerServices, 'credits' | 'render'>;

/** All that the traffic layer puts on the globe: dots, heat lines and the credit for the roads. */
export class TrafficPainter {
  readonly points = new PointPrimitiveCollection({ blendOption: BlendOption.TRANSLUCENT });
  readonly population: DotPopulation;
  readonly heatLines: HeatLines;
  /** How high the ground in view is. */
  groundM = 0;
  /** Of the camera, at the last paint. */
  altitudeM = 0;
  lastUpdate: number | null = null;
  lastStage: string | null = null;
  readonly #viewer: GlobeViewer;
  readonly #state: TrafficState;
  readonly #credits: PainterServices['credits'];
  #settings: DotSettings;

  constructor(viewer: GlobeViewer, state: TrafficState, { credits, render }: PainterServices, on: Lifetime) {
    const { scene } = viewer;
    this.#viewer = viewer;
    this.#state = state;
    this.#credits = credits;
    this.#settings = this.settingsAt(0);
    this.population = new DotPopulation(this.points, scene);
    this.heatLines = new HeatLines(scene);
    scene.primitives.add(this.points);
    render.holdContinuousRender('traffic');
    on.add(() => {
      this.clear();
      scene.primitives.remove(this.points);
      render.releaseContinuousRender('traffic');
      render.governorRequestRender('traffic-off');
    });
    on.add(
      listenToScene(scene.preRender, 'traffic', () => {
        const now = performance.now();
        this.population.animate(now, this.#settings);
        this.heatLines.pulse(now);
      }),
    );
  }

  settingsAt(altitudeM: number): DotSettings {
    const { densityScale, speedScale, jamViz, uncoveredRoads } = this.#state.params;
    return {
      densityScale,
      speedScale,
      heightAboveGroundM: Math.max(0, altitudeM - this.groundM),
      jamDensityOn: jamViz === 'density' || jamViz === 'both',
      hidesUncovered: this.#state.flowStatus === 'live' && uncoveredRoads === 'hide',
      profile: dotProfileOf(this.#state),
    };
  }

  /** Without `replace` the roads are added to those that show, and the heat lines wait for the whole set. */
  paint(roads: readonly DotRoad[], altitudeM: number, stage: string, replace = true): void {
    const kept = visibleRoadsForAltitude(roads, altitudeM);
    const eye = this.#viewer.camera.positionWC;
    const farM = kept.reduce((far, { waypoints }) => Math.max(far, Cartesian3.distance(eye, waypoints[0]!)), altitudeM);
    Object.assign(this, { altitudeM, lastStage: stage, lastUpdate: Date.now() });
    this.#settings = this.settingsAt(altitudeM);
    this.population.reconcile(kept, this.#settings, { replace, budget: trafficDotBudget(altitudeM), farM });
    if (this.population.roads.some(({ directFlow }) => !directFlow)) {
      this.#credits.showOsmCredit(this.#viewer, 'traffic', { openMapTiles: true });
    } else {
      this.#credits.hideOsmCredit(this.#viewer, 'traffic');
    }
    if (!replace) return;
    this.#rebuildHeatLines();
    console.info(`[Data:Traffic] ${stage}: roads=${kept.length}, alt=${Math.round(altitudeM)}m`);
  }

  /** The same roads again, after their flow, the parameters, the style or the altitude have changed. */
  repaint(stage: string, altitudeM = this.altitudeM): void {
    const { roads } = this.population;
    if (roads.length > 0) this.paint(roads, altitudeM, stage);
  }

  clear(): void {
    this.population.clear();
    this.heatLines.remove();
    this.#credits.hideOsmCredit(this.#viewer, 'traffic');
  }

  #rebuildHeatLines(): void {
    const isOn = ['heatline', 'both'].includes(this.#state.params.jamViz);
    this.heatLines.rebuild(isOn ? this.population.roads : [], this.#settings.profile === 'mono');
  }
}
