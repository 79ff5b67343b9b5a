/** Feeds carry no heights. This finds the ground under the vehicles, and has it fetched before they get there. */

import { Cartesian3 } from '@cesium/engine';
import { type LatLon, wrapLongitude } from '../../../../../contract/geo.ts';
import type { SurfaceServices } from '../../../../app/ground/surfaceServices.ts';
import type { GlobeViewer } from '../../../../engine/globeViewer.ts';
import { cameraNadir } from '../../../../engine/inDegrees.ts';
import { flatDistanceM } from '../../../../lib/flatEarth.ts';
import { globeHeightM } from '../../ground.ts';
import { fixDistanceM } from '../playback/admission.ts';
import { type Fix, isJoined } from '../playback/track.ts';
import type { TransitVehicle } from '../transitVehicle.ts';

const NEAR_GROUND_M = 60_000;
const PATH_STEP_M = 25;
export const MAX_PATH_VERTICES = 640;
const WINDOW_MS = 15_000;
const MAX_COLD_CELLS_PER_WINDOW = 600;
const MAX_MESH_SAMPLES_PER_WINDOW = 40;
const SELECTED_CELLS_FIRST = 12;

export function pathSteps(from: Fix, to: Fix): number {
  return Math.min(MAX_PATH_VERTICES - 1, Math.max(1, Math.ceil(fixDistanceM(from, to) / PATH_STEP_M)));
}

/** The ends of equal steps from one fix to the next. */
export function pointsBetween(from: Fix, to: Fix, steps = pathSteps(from, to)): LatLon[] {
  return Array.from({ length: steps + 1 }, (_, step) => ({
    lat: from.lat + ((to.lat - from.lat) * step) / steps,
    lon: wrapLongitude(from.lon + (wrapLongitude(to.lon - from.lon) * step) / steps),
  }));
}

export class TransitHeights {
  readonly #viewer: GlobeViewer;
  readonly #surface: SurfaceServices;
  #window = { startMs: Number.NEGATIVE_INFINITY, coldCells: 0, meshSamples: 0, asked: new Set<string>() };

  constructor(viewer: GlobeViewer, surface: SurfaceServices) {
    this.#viewer = viewer;
    this.#surface = surface;
  }

  get isNearGround(): boolean {
    return this.#viewer.camera.positionCartographic.height <= NEAR_GROUND_M;
  }

  /** Just above the ground; null when that is unknown and the camera is near enough to see a vehicle float. */
  heightAt({ lat, lon }: LatLon): number | null {
    const { groundFloor } = this.#surface;
    const groundM =
      globeHeightM(this.#viewer.scene, lat, lon) ??
      groundFloor.cachedGroundFloor(lat, lon) ??
      (this.isNearGround ? groundFloor.neighborFloorM({ lat, lon }) : 0);
    return groundM === null ? null : groundM + groundFloor.GROUND_FLOOR_LIFT_M;
  }

  /** The points on the ground; null when one of them has no height, and there is none to use instead. */
  drape(points: readonly LatLon[], insteadM: number | null = null): Cartesian3[] | null {
    const positions: Cartesian3[] = [];
    for (const point of points) {
      const heightM = this.heightAt(point) ?? insteadM;
      if (heightM === null) return null;
      positions.push(Cartesian3.fromDegrees(point.lon, point.lat, heightM));
    }
    return positions;
  }

  /** Asks for the floors on the vehicles' ways: first where each is now, the nearest before the others, then ahead. */
  warm(
    vehicles: readonly TransitVehicle[],
    selected: TransitVehicle | null,
    monoNowMs: number,
    notGround: unknown[],
  ): void {
    if (!this.isNearGround) return;
    if (monoNowMs - this.#window.startMs >= WINDOW_MS) {
      this.#window = { startMs: monoNowMs, coldCells: 0, meshSamples: 0, asked: new Set() };
    }
    const { scene, camera } = this.#viewer;
    const { groundFloor, meshFloor } = this.#surface;
    const spent = this.#window;
    const { lat: viewerLat, lon: viewerLon } = cameraNadir(camera);
    const ways = vehicles
      .map((vehicle) => ({
        vehicle,
        distanceM: flatDistanceM(viewerLat, viewerLon, vehicle.clock.lat, vehicle.clock.lon),
      }))
      .sort((a, b) => a.distanceM - b.distanceM)
      .map(({ vehicle }) => this.#cellsAhead(vehicle));
    const cells = selected ? this.#cellsAhead(selected).slice(0, SELECTED_CELLS_FIRST) : [];
    for (let round = 0, left = ways; left.length > 0; round++) {
      left = left.filter((way) => round < way.length);
      for (const way of left) cells.push(way[round]!);
    }

    const cold: LatLon[] = [];
    const unsampled: LatLon[] = [];
    for (const cell of cells) {
      const { lat, lon } = cell;
      const isCold = groundFloor.cachedGroundFloor(lat, lon) === null;
      const key = `${lat},${lon},${isCold}`;
      if (spent.asked.has(key)) continue;
      if (isCold && spent.coldCells < MAX_COLD_CELLS_PER_WINDOW && globeHeightM(scene, lat, lon) === null) {
        spent.coldCells++;
        cold.push(cell);
      } else if (
        !isCold &&
        spent.meshSamples < MAX_MESH_SAMPLES_PER_WINDOW &&
        groundFloor.cachedMeshFloor(lat, lon) === null
      ) {
        spent.meshSamples++;
        unsampled.push(cell);
      } else if (!isCold) continue;
      spent.asked.add(key);
    }
    groundFloor.warmGroundFloor(cold);
    meshFloor.sampleMeshFloorCells(scene, unsampled, { excludeObjects: notGround, viewerLat, viewerLon });
  }

  /** From the stretch that is shown to the newest fix. */
  #cellsAhead({ track, clock }: TransitVehicle): LatLon[] {
    const points: LatLon[] = [];
    let previous: ReturnType<typeof track.read> | null = null;
    for (let index = Math.max(0, clock.from.seq - track.baseSeq); index < track.count; index++) {
      const fix = track.read(index);
      points.push(...(previous && isJoined(previous, fix) ? pointsBetween(previous, fix) : [fix]));
      previous = fix;
    }
    return points
      .map(({ lat, lon }) => this.#surface.groundFloor.coarseFloorCoord(lat, lon))
      .filter(({ lat, lon }, i, cells) => lat !== cells[i - 1]?.lat || lon !== cells[i - 1]?.lon);
  }
}
