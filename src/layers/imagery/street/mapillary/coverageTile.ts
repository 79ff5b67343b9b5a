import { BlendOption, Cartesian3, Color, PointPrimitiveCollection } from '@cesium/engine';
import { type LatLon, type LonLat, wrapLongitude } from '../../../../../contract/geo.ts';
import { type Bounds, type Tile, tileBounds } from '../../../../app/vectorTiles/tileMaths.ts';
import type { GlobeViewer } from '../../../../engine/globeViewer.ts';
import { cameraNadir } from '../../../../engine/inDegrees.ts';
import { clamp } from '../../../../lib/clamp.ts';
import { NewestRequest } from '../../../../lib/newestRequest.ts';
import { createHorizonCuller } from '../geometry/horizonCuller.ts';
import { densifyPolyline, FINE_DENSIFY_STEP_DEG, streetDistanceM } from '../geometry/lines.ts';
import { MESH_SAMPLE_RADIUS_M } from '../geometry/meshSampler.ts';
import { matchesProviderFilter } from '../streetFilter.ts';
import type { StreetLevelProviderContext } from '../streetProvider.ts';
import { type CoverageSequence, decodeCoverageTile } from './decodeCoverageTile.ts';
import { MAPILLARY_COLOR } from './mapillaryLook.ts';
import { addLineBatches, buildLines, type LineBatch } from './sequenceLines.ts';

/** Nine tiles share 6,000. */
const MAX_SEQUENCES = 666;
const MAX_SWAP_WAIT_MS = 4000;
/** Lines reach a little over the tile's edge. */
const MARGIN = 0.05;
const DOT_COLOR = Color.fromCssColorString(MAPILLARY_COLOR).withAlpha(0.85);

export interface TileStage {
  readonly viewer: GlobeViewer;
  readonly context: StreetLevelProviderContext;
  selectedId(): string | null;
  /** Something was drawn, and wants `settle` after each frame. */
  onDrawn(): void;
}

/** One tile on the globe: lines for sequences, or from far away a dot for each place with photographs. */
export class CoverageTile {
  /** Those that are drawn. */
  sequences: readonly CoverageSequence[] = [];
  dotCount = 0;
  readonly #stage: TileStage;
  readonly #bounds: Bounds;
  readonly #content: ReturnType<typeof decodeCoverageTile>;
  #batches: LineBatch[] = [];
  /** Stay on screen until their successors are built. */
  #replaced: LineBatch[] = [];
  #replacedAt = 0;
  #drapedLines = 0;
  readonly #casting = new NewestRequest();
  #removeDots: (() => void) | undefined;

  constructor(stage: TileStage, tile: Tile, bytes: Uint8Array) {
    const { west, south, east, north } = tileBounds(tile.z, tile.x, tile.y);
    const margin = (east - west) * MARGIN;
    this.#stage = stage;
    this.#bounds = { west: west - margin, south: south - margin, east: east + margin, north: north + margin };
    this.#content = decodeCoverageTile(bytes, tile);
    this.draw();
  }

  /** Anew, with the present filter and surface. */
  draw(): void {
    const filter = this.#stage.context.getFilter();
    this.stopCasting();
    this.sequences = this.#content.sequences
      .filter((one) => matchesProviderFilter(one, filter))
      .slice(0, MAX_SEQUENCES);
    this.#drawDots(this.#content.points.filter((one) => matchesProviderFilter(one, filter)).map(({ point }) => point));
    this.redrawLines();
    this.followGround();
  }

  /** With the heights that are known by now. */
  redrawLines(): void {
    const { viewer, context, onDrawn } = this.#stage;
    const selectedId = this.#stage.selectedId();
    const lines = buildLines(this.sequences, selectedId, context.getSurface() === 'terrain' ? this.#cast : undefined);
    // Of two older sets, the one that can be seen stays.
    const [kept, dropped] = this.#replaced.length > 0 ? [this.#replaced, this.#batches] : [this.#batches, []];
    for (const batch of dropped) batch.remove();
    this.#replaced = kept;
    this.#replacedAt = performance.now();
    this.#batches = [
      ...addLineBatches(viewer.scene, lines.draped, true, selectedId),
      ...addLineBatches(viewer.scene, lines.cast, false, selectedId),
    ];
    this.#drapedLines = lines.draped.length;
    onDrawn();
  }

  /** Shows the selection, and removes lines that were replaced. False while lines are still being built. */
  settle(): boolean {
    const isReady = this.#batches.every((batch) => batch.isReady);
    if (isReady || performance.now() - this.#replacedAt > MAX_SWAP_WAIT_MS) {
      for (const batch of this.#replaced.splice(0)) batch.remove();
    }
    for (const batch of [...this.#batches, ...this.#replaced]) batch.highlight(this.#stage.selectedId());
    return isReady;
  }

  /** Over 3D tiles: asks for the terrain under lines that are still draped, and for the surface near the camera. */
  followGround(): void {
    if (this.#stage.context.getSurface() !== 'terrain' || this.#casting.isRunning) return;
    if (this.#drapedLines > 0) void this.#castDrapedLines();
    else this.#requestMeshHeights();
  }

  stopCasting(): void {
    this.#casting.cancel();
  }

  contains([lon, lat]: LonLat): boolean {
    return this.#distanceM({ lon, lat }) === 0;
  }

  remove(): void {
    this.stopCasting();
    this.#drawDots([]);
    for (const batch of [...this.#batches.splice(0), ...this.#replaced.splice(0)]) batch.remove();
  }

  readonly #cast = (line: readonly LonLat[]) => {
    const { groundCaster, meshSampler } = this.#stage.context;
    return groundCaster.castLine(line, { meshAt: meshSampler.meshAt });
  };

  #lines() {
    return this.sequences.flatMap(({ parts }) => parts);
  }

  async #castDrapedLines(): Promise<void> {
    const { signal, finish } = this.#casting.start();
    const lines = this.#lines();
    const isComplete = await this.#stage.context.groundCaster.prepareLines(lines, { signal });
    if (signal.aborted) return;
    finish();
    if (isComplete || lines.filter((line) => !this.#cast(line)).length < this.#drapedLines) this.redrawLines();
    if (this.#drapedLines < lines.length) this.#requestMeshHeights();
  }

  #requestMeshHeights(): void {
    const nadir = cameraNadir(this.#stage.viewer.camera);
    if (this.#distanceM(nadir) > MESH_SAMPLE_RADIUS_M) return;
    // The sampler drops the points beyond its radius, in its own time.
    this.#stage.context.meshSampler.request(
      this.#lines().flatMap((line) => densifyPolyline(line, FINE_DENSIFY_STEP_DEG)),
    );
  }

  #distanceM({ lon, lat }: LatLon): number {
    const { west, south, east, north } = this.#bounds;
    const middle = (west + east) / 2;
    const near = middle + wrapLongitude(lon - middle);
    return streetDistanceM({ lon: near, lat }, { lon: clamp(near, west, east), lat: clamp(lat, south, north) });
  }

  #drawDots(points: readonly LonLat[]): void {
    this.#removeDots?.();
    this.#removeDots = undefined;
    this.dotCount = points.length;
    if (points.length === 0) return;
    const { scene } = this.#stage.viewer;
    const dots = scene.primitives.add(new PointPrimitiveCollection({ blendOption: BlendOption.TRANSLUCENT }));
    const look = { pixelSize: 2.5, color: DOT_COLOR, disableDepthTestDistance: Number.POSITIVE_INFINITY };
    for (const [lon, lat] of points) dots.add({ position: Cartesian3.fromDegrees(lon, lat), ...look });
    const culler = createHorizonCuller(scene, dots);
    culler.update();
    this.#removeDots = () => {
      culler.stop();
      scene.primitives.remove(dots);
    };
  }
}
