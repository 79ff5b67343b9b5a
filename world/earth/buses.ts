import { chance } from './noise.ts';
import { courseTo, type Spot } from './sphere.ts';
import { streetNetAround } from './town.ts';
import { isLand } from './water.ts';

export interface BusReport extends Spot {
  readonly number: number;
  readonly line: number;
  /** Counts the bus's trips. */
  readonly trip: number;
  readonly stop: number;
  readonly isAtStop: boolean;
  readonly course: number;
  readonly timeMs: number;
}

const LINES = 24;
const BUSES_PER_LINE = 5;
/** From one corner to the next, of which the first part is spent at the stop. */
const BLOCK_MS = 70_000;
const STOP_SHARE = 0.2;
const REPORT_MS = 12_000;

/** What is known of a town's buses at a moment. Each line runs round some blocks; reports come late, or not at all. */
export function busReports(town: Spot, nowMs: number): BusReport[] {
  const net = streetNetAround(town);
  return Array.from({ length: LINES * BUSES_PER_LINE }, (_, number): BusReport => {
    const line = number % LINES;
    const size = (salt: number) => 2 + Math.floor(6 * chance(line, salt, 821));
    const [width, height] = [size(1), size(2)];
    const [west, north] = [1 - size(3), 1 - size(4)];
    const blocks = 2 * (width + height);
    const spotAfter = (distance: number) => {
      const along = distance % blocks;
      const side = (from: number, length: number) => Math.max(0, Math.min(length, along - from));
      return net.spotAt(
        west + side(0, width) - side(width + height, width),
        north + side(width, height) - side(2 * width + height, height),
      );
    };

    const offsetMs = REPORT_MS * chance(number, 5, 821);
    let turn = Math.floor((nowMs - 2000 - offsetMs) / REPORT_MS);
    while (chance(number, turn % 1e6, 822) < 0.15) turn--;
    const timeMs = Math.floor((turn * REPORT_MS + offsetMs) / 1000) * 1000;
    const progress = timeMs / BLOCK_MS + 1000 * chance(number, 6, 821);
    const block = Math.floor(progress);
    const distance = block + Math.max(0, (progress - block - STOP_SHARE) / (1 - STOP_SHARE));
    const spot = spotAfter(distance);
    return {
      ...spot,
      number,
      line,
      trip: Math.floor(block / (2 * blocks)),
      stop: 100 * line + (block % blocks),
      isAtStop: distance === block,
      course: courseTo(spot, spotAfter(distance + 0.01)),
      timeMs,
    };
  }).filter(({ lat, lon }) => isLand(lat, lon));
}
