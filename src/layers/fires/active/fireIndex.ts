import type { FireDetection } from './fireDetections.ts';
import { touchesBounds, type ViewBounds } from './fireLevels.ts';

export interface FireCell {
  /** The south-west corner. */
  readonly latCell: number;
  readonly lonCell: number;
  count: number;
  intensity: number;
  maxFrp: number;
  night: number;
  newestAcqMs: number;
}

export function heatScore({ intensity, count, night, maxFrp }: FireCell): number {
  return intensity + 0.8 * count + 0.6 * night + 0.12 * maxFrp;
}

/** The detections of one snapshot. They are sorted once, and gathered into each grid once. */
export class FireIndex {
  readonly byFrp: readonly FireDetection[];
  readonly #fires: readonly FireDetection[];
  /** In the order of `byFrp`. A search through the detections themselves would jump about in memory. */
  readonly #lats: Float64Array;
  readonly #lons: Float64Array;
  readonly #cellsByGrid = new Map<number, FireCell[]>();

  constructor(fires: readonly FireDetection[] = []) {
    this.#fires = fires;
    this.byFrp = sortByFrp(fires);
    [this.#lats, this.#lons] = [new Float64Array(fires.length), new Float64Array(fires.length)];
    this.byFrp.forEach(({ lat, lon }, rank) => {
      this.#lats[rank] = lat;
      this.#lons[rank] = lon;
    });
  }

  strongest(bounds: ViewBounds | null, limit: number): FireDetection[] {
    return firstOf(this.byFrp, limit, (rank) => touchesBounds(bounds, this.#lats[rank]!, this.#lons[rank]!));
  }

  hottestCells(gridDegrees: number, bounds: ViewBounds | null, limit: number): FireCell[] {
    const cells = this.#cellsByGrid.get(gridDegrees) ?? aggregateFires(this.#fires, gridDegrees);
    this.#cellsByGrid.set(gridDegrees, cells);
    return firstOf(cells, limit, (rank) =>
      touchesBounds(bounds, cells[rank]!.latCell, cells[rank]!.lonCell, gridDegrees),
    );
  }
}

/** The strongest first. Powers have two decimals, so there are far fewer of them to sort than there are fires. */
function sortByFrp(fires: readonly FireDetection[]): FireDetection[] {
  const groups = new Map<number, FireDetection[]>();
  for (const fire of fires) if (!groups.get(fire.frp)?.push(fire)) groups.set(fire.frp, [fire]);
  const sorted: FireDetection[] = [];
  for (const frp of Float64Array.from(groups.keys()).sort().reverse())
    for (const fire of groups.get(frp)!) sorted.push(fire);
  return sorted;
}

/** The hottest first. */
function aggregateFires(fires: readonly FireDetection[], gridDegrees: number): FireCell[] {
  const cells = new Map<number, FireCell>();
  for (const { lat, lon, frp, confidence, brightness, night, acqMs } of fires) {
    // The north pole and 180° E belong to the last cell.
    const latCell = Math.min(90 - gridDegrees, Math.floor(lat / gridDegrees) * gridDegrees);
    const lonCell = Math.min(180 - gridDegrees, Math.floor(lon / gridDegrees) * gridDegrees);
    const key = (latCell * 1000 + lonCell) | 0;
    let cell = cells.get(key);
    if (!cell) {
      cell = { latCell, lonCell, count: 0, intensity: 0, maxFrp: 0, night: 0, newestAcqMs: 0 };
      cells.set(key, cell);
    }
    cell.count++;
    cell.intensity += Math.max(1, 0.18 * frp + 4 * confidence + 0.01 * brightness);
    cell.night += Number(night);
    cell.maxFrp = Math.max(cell.maxFrp, frp);
    cell.newestAcqMs = Math.max(cell.newestAcqMs, acqMs);
  }
  return [...cells.values()].sort((a, b) => heatScore(b) - heatScore(a));
}

function firstOf<Item>(items: readonly Item[], limit: number, isWanted: (rank: number) => boolean): Item[] {
  const found: Item[] = [];
  for (let i = 0; i < items.length && found.length < limit; i++) if (isWanted(i)) found.push(items[i]!);
  return found;
}
