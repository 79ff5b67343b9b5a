/** Lays roads on the ground that is seen, be it terrain or 3D tiles. */

import { Cartesian2, Cartesian3, Cartographic, type Scene } from '@cesium/engine';
import { degrees, type LonLat } from '../../../../../contract/geo.ts';
import type { GroundFloor } from '../../../../app/ground/groundFloor.ts';
import { cameraNadir } from '../../../../engine/inDegrees.ts';
import { WindowProjector } from '../../../../engine/windowProjector.ts';
import { pause } from '../../../../lib/abort.ts';
import { attempt } from '../../../../lib/attempt.ts';
import { flatDistanceM } from '../../../../lib/flatEarth.ts';
import { RecentMap } from '../../../../lib/recentMap.ts';
import { globeHeightM, isFlatGlobe, isValidHeight } from '../../ground.ts';
import type { DotRoad } from '../dots/dotRoads.ts';
import type { SurfaceFrames } from './surfaceFrames.ts';

const TRAFFIC_DOT_LIFT_M = 3;
const SAMPLE_SPACING_M = 150.001;
const SLICE_MS = 12;
const MAX_CACHED_HEIGHTS = 40_000;

interface SampledHeight {
  readonly heightM: number;
  /** All tiles had loaded. */
  readonly settled: boolean;
  /** Tiles are coarser farther away: the height holds only while the camera is at least this far. */
  readonly band: number;
  readonly refined: boolean;
}

export interface ResolveOptions {
  signal: AbortSignal;
  /** Trusts only heights that such a pass has taken. */
  revalidate: boolean;
  /** Where to begin looking for the ground. */
  groundM: number;
  onReady(road: DotRoad, isSettled: boolean): void;
}

export const sampleKey = ([lon, lat]: LonLat) => `${lon.toFixed(6)},${lat.toFixed(6)}`;

/** The points at which a road's ground is sampled, about 150 m apart, and the distance to every point. */
export function surfaceSampleIndices(coords: readonly LonLat[]): { indices: number[]; distances: number[] } {
  const [indices, distances] = [[0], [0]];
  for (let i = 1; i < coords.length; i++) {
    const [[fromLon, fromLat], [lon, lat]] = [coords[i - 1]!, coords[i]!];
    distances.push(distances[i - 1]! + flatDistanceM(fromLat, fromLon, lat, lon));
    const last = indices.at(-1)!;
    if (distances[i]! - distances[last]! > SAMPLE_SPACING_M && i - 1 !== last) indices.push(i - 1);
  }
  return { indices: [...indices, coords.length - 1], distances };
}

export class RoadSurfaces {
  readonly #scene: Scene;
  readonly #frames: SurfaceFrames;
  readonly #floor: GroundFloor;
  readonly #notGround: object[];
  readonly #screen = new WindowProjector();
  readonly #cache = new RecentMap<string, SampledHeight>(MAX_CACHED_HEIGHTS);
  #cachedSurface: object | null = null;

  constructor(scene: Scene, frames: SurfaceFrames, floor: GroundFloor, notGround: object[]) {
    this.#scene = scene;
    this.#frames = frames;
    this.#floor = floor;
    this.#notGround = notGround;
  }

  /** The height of the ground a little below the middle of the screen, else at a place. */
  viewHeightM(lat: number, lon: number): number {
    const { clientWidth, clientHeight } = this.#scene.canvas;
    const seen = this.#frames.isCurrent ? this.#pick(new Cartesian2(clientWidth / 2, clientHeight * 0.6)) : null;
    return seen?.height ?? globeHeightM(this.#scene, lat, lon) ?? this.#floorAt([lon, lat]) ?? 0;
  }

  /** Sets the waypoints of each road, in slices that let the page draw. Returns those whose ground wasn't found. */
  async resolve(roads: readonly DotRoad[], options: ResolveOptions): Promise<DotRoad[]> {
    if (this.#cachedSurface !== this.#frames.surface) this.#cache.clear();
    this.#cachedSurface = this.#frames.surface;
    const pending: DotRoad[] = [];
    let sliceStart: number | null = null;
    for (const road of roads) {
      const { indices, distances } = surfaceSampleIndices(road.coords);
      const samples: SampledHeight[] = [];
      for (const index of indices) {
        if (sliceStart !== null && performance.now() - sliceStart >= SLICE_MS) {
          await pause(0, options.signal);
          sliceStart = null;
        }
        const sample = this.#heightAt(road.coords[index]!, options);
        // A slice's first sample waits for the graphics card to finish its frame, which can take the whole slice.
        sliceStart ??= performance.now();
        if (!sample) break;
        samples.push(sample);
      }
      if (samples.length < indices.length) {
        pending.push(road);
        continue;
      }
      road.waypoints = road.coords.map((point, index) => {
        const next = Math.max(
          1,
          indices.findIndex((sampled) => sampled >= index),
        );
        const [fromM, toM] = [distances[indices[next - 1]!]!, distances[indices[next]!]!];
        const [from, to] = [samples[next - 1]!.heightM, samples[next]!.heightM];
        const heightM = from + (to - from) * ((distances[index]! - fromM) / (toM - fromM) || 0);
        return Cartesian3.fromDegrees(
          ...point,
          Math.max(heightM, this.#floorAt(point) ?? heightM) + TRAFFIC_DOT_LIFT_M,
        );
      });
      options.onReady(
        road,
        samples.every(({ settled }) => settled),
      );
    }
    return pending;
  }

  #heightAt(point: LonLat, { revalidate, groundM }: ResolveOptions): SampledHeight | undefined {
    const key = sampleKey(point);
    const known = this.#cache.get(key);
    const settled = this.#frames.isReady;
    const band = this.#distanceBand(point);
    if (known && (known.refined || !revalidate) && (known.settled || !settled) && band >= known.band) return known;
    const heightM = this.#scene.globe.show
      ? globeHeightM(this.#scene, point[1], point[0])
      : (this.#depthPickHeight(point, known?.heightM ?? this.#floorAt(point) ?? groundM) ?? this.#sampleHeight(point));
    if (heightM === null) return known && { ...known, settled: false };
    const sample = { heightM, settled, band, refined: revalidate };
    this.#cache.set(key, sample);
    return sample;
  }

  #floorAt([lon, lat]: LonLat): number | null {
    return isFlatGlobe(this.#scene) ? null : this.#floor.cachedGroundFloor(lat, lon);
  }

  #distanceBand([lon, lat]: LonLat): number {
    const { camera } = this.#scene;
    const nadir = cameraNadir(camera);
    const distanceM = Math.hypot(flatDistanceM(lat, lon, nadir.lat, nadir.lon), camera.positionCartographic.height);
    return Math.max(0, Math.floor(Math.log2(distanceM / 100)));
  }

  /** Reads the last frame's depth, which is far cheaper than a sample: each hit corrects the guessed height. */
  #depthPickHeight([lon, lat]: LonLat, startM: number): number | null {
    if (!this.#frames.isCurrent || this.#scene.pickTranslucentDepth) return null;
    const screen = this.#screen.setView(this.#scene);
    const pixel = new Cartesian2();
    for (let tries = 0, heightM = startM; tries < 4; tries++) {
      const isProjected = screen.project(Cartesian3.fromDegrees(lon, lat, heightM), pixel);
      const isOnCanvas =
        isProjected && pixel.x >= 0 && pixel.y >= 0 && pixel.x < screen.width && pixel.y < screen.height;
      const hit = isOnCanvas ? this.#pick(pixel) : null;
      if (!hit) return null;
      if (flatDistanceM(lat, lon, degrees(hit.latitude), degrees(hit.longitude)) <= 2) return hit.height;
      heightM = hit.height;
    }
    return null;
  }

  #pick(pixel: Cartesian2): Cartographic | null {
    const position = this.#scene.pickPositionSupported ? attempt(() => this.#scene.pickPosition(pixel)) : undefined;
    const place = position && Cartographic.fromCartesian(position);
    return place && isValidHeight(place.height) ? place : null;
  }

  #sampleHeight([lon, lat]: LonLat): number | null {
    // The engine may be unable to sample on this device, or just now.
    const heightM = attempt(() => this.#scene.sampleHeight(Cartographic.fromDegrees(lon, lat), this.#notGround));
    return isValidHeight(heightM) ? heightM : null;
  }
}
