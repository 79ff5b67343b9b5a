import { Cartographic, type Scene } from '@cesium/engine';
import { attempt } from '../../lib/attempt.ts';
import { routeFloorHoldM } from './routeCinema.ts';
import { type GroundPoint, type RoutePath, routeCorridorCells } from './routePath.ts';

const WARM_EVERY_S = 2;
const WARM_AHEAD_M = 3000;
const FIRST_STRETCH_M = 4000;
const MAX_PROBED_CELLS = 8;

/** What a look at the rendered ground found. */
export interface MeshProbe {
  /** The highest ground, or no number. */
  readonly heightM: number;
  readonly sampled: number;
  readonly requested: number;
}

export interface RouteFloorSources {
  /** The ground's height in metres, when it is known already. */
  readonly floorFn?: ((lat: number, lon: number) => number | null | undefined) | null;
  /** Has heights fetched that will soon be needed. */
  readonly warmFn?: ((cells: GroundPoint[]) => void) | null;
  /** Measures the rendered ground, which costs a moment. */
  readonly probeFn?: ((cells: readonly GroundPoint[]) => MeshProbe) | null;
}

/** The ground under a route flight, as far as anybody knows it. */
export class RouteFloor {
  /** Metres; no number until something is known or assumed. */
  heightM = Number.NaN;
  known = false;
  fromMeshProbe = false;
  meshProbeSpent = false;

  readonly #path: RoutePath;
  readonly #sources: RouteFloorSources;
  #probe: MeshProbe | undefined;
  #probeCoveredAll = false;
  #warmDueS = WARM_EVERY_S;

  constructor(path: RoutePath, sources: RouteFloorSources) {
    this.#path = path;
    this.#sources = sources;
    this.#warm(0, FIRST_STRETCH_M);
    this.resolve(0);
  }

  /** Whether waiting can tell more. */
  get canResolve(): boolean {
    return Boolean(this.#sources.floorFn || this.#sources.probeFn);
  }

  /** Finds the highest ground of the next stretch; true once all of that is known. */
  resolve(traveledM: number): boolean {
    const cells = routeCorridorCells(this.#path, traveledM, FIRST_STRETCH_M, MAX_PROBED_CELLS);
    const heights = cells.map(({ lat, lon }) => this.#read(lat, lon));
    const cold = cells.filter((_, index) => !Number.isFinite(heights[index]));
    if (cold.length > 0) this.#spendMeshProbe(cold);
    const known = [...heights, this.#probe?.heightM ?? Number.NaN].filter(Number.isFinite);
    if (known.length === 0) return false;
    this.heightM = Math.max(...known);
    this.known ||= cold.length === 0 || this.#probeCoveredAll;
    return this.known;
  }

  /** The higher ground of two places; no number when neither is known. */
  sample(here: Cartographic, ahead: Cartographic): number {
    const hereM = this.#readAt(here);
    const aheadM = this.#readAt(ahead);
    if (!Number.isFinite(hereM)) return aheadM;
    return Number.isFinite(aheadM) ? Math.max(hereM, aheadM) : hereM;
  }

  /** Goes on to the next sample. */
  follow(sampleM: number, assumedM: number, seconds: number): void {
    if (Number.isFinite(sampleM)) {
      this.heightM = routeFloorHoldM(this.heightM, sampleM, seconds);
      this.known = true;
    } else if (!Number.isFinite(this.heightM)) this.heightM = assumedM;
  }

  /** Now and then has the ground ahead fetched. */
  keepWarm(traveledM: number, seconds: number): void {
    this.#warmDueS -= seconds;
    if (this.#warmDueS > 0) return;
    this.#warmDueS = WARM_EVERY_S;
    this.#warm(traveledM, WARM_AHEAD_M);
  }

  #warm(fromM: number, lengthM: number): void {
    // When that fails, the flight does without.
    attempt(() => this.#sources.warmFn?.(routeCorridorCells(this.#path, fromM, lengthM)));
  }

  #spendMeshProbe(cells: readonly GroundPoint[]): void {
    const { probeFn } = this.#sources;
    if (this.meshProbeSpent || !probeFn) return;
    this.meshProbeSpent = true;
    try {
      const probe = probeFn(cells);
      if (!Number.isFinite(probe.heightM)) return;
      this.#probe = probe;
      this.fromMeshProbe = true;
      this.#probeCoveredAll = probe.sampled >= cells.length;
    } catch {
      // As good as no answer.
    }
  }

  #readAt({ latitude, longitude }: Cartographic): number {
    return this.#read((latitude * 180) / Math.PI, (longitude * 180) / Math.PI);
  }

  #read(lat: number, lon: number): number {
    return attempt(() => this.#sources.floorFn?.(lat, lon)) ?? Number.NaN;
  }
}

/** Measures the ground as it is drawn, 3D tiles included. */
export function probeMeshFloorM(
  scene: Pick<Scene, 'sampleHeight' | 'sampleHeightSupported'> | null | undefined,
  cells: readonly GroundPoint[],
): MeshProbe {
  const heights = scene?.sampleHeightSupported
    ? cells.map(({ lat, lon }) => scene.sampleHeight(Cartographic.fromDegrees(lon, lat)) ?? Number.NaN)
    : [];
  const sampled = heights.filter(Number.isFinite);
  return {
    heightM: sampled.length > 0 ? Math.max(...sampled) : Number.NaN,
    sampled: sampled.length,
    requested: cells.length,
  };
}
