import { clamp } from '../../lib/clamp.ts';
import { readCyberSonarSettings } from './sonarSettings.ts';

const SONAR_SWEEP_PERIOD_MS = 5200;
const SONAR_SECTOR_EDGE_MAX_DEG = 10;

interface Rgb {
  red: number;
  green: number;
  blue: number;
}

/** How bright the sweep makes each point of the screen at one moment. `contactSonar.glsl` does the same on the GPU. */
export interface SonarField {
  /** The brightness outside the lit sector. */
  readonly floor: number;
  /** The brightness of everything while the sector doesn't turn. */
  readonly neutral: number;
  at(x: number, y: number): number;
  /** Texts dim only half as far as marks. */
  label(factor: number): number;
  /** Mixes a colour with the sonar's cool grey. */
  tint<Result extends Rgb>(base: Rgb, factor: number, result: Result): Result;
}

/** Every painter takes the phase from the page's clock, so that all agree without a shared timer. */
export function sonarSweepPhaseMs(timeMs: number): number {
  if (!Number.isFinite(timeMs)) return 0;
  return ((timeMs % SONAR_SWEEP_PERIOD_MS) + SONAR_SWEEP_PERIOD_MS) % SONAR_SWEEP_PERIOD_MS;
}

/** Clockwise from the top of the screen. */
export function sonarSweepAngleDeg(timeMs: number): number {
  return (sonarSweepPhaseMs(timeMs) / SONAR_SWEEP_PERIOD_MS) * 360;
}

export function sonarReachPx(width: number, height: number, rangePct: number): number {
  return (Math.min(0.4 * width, 0.52 * height) * rangePct) / 100;
}

export function createSonarSweepField(
  width: number,
  height: number,
  nowMs = performance.now(),
  root?: Pick<HTMLElement, 'dataset'>,
): SonarField {
  const { opacity, range, sector } = readCyberSonarSettings(root);
  const floor = opacity / 100;
  const reachSquared = sonarReachPx(width, height, range) ** 2;
  const sweepDeg = sonarSweepAngleDeg(nowMs);
  const edgeDeg = Math.min(SONAR_SECTOR_EDGE_MAX_DEG, sector * 0.42);

  return {
    floor,
    neutral: floor + (1 - floor) * 0.46,
    at(x, y) {
      const dx = x - width / 2;
      const dy = y - height / 2;
      const squared = dx * dx + dy * dy;
      if (!Number.isFinite(squared) || !(width > 0 && height > 0)) return 1;
      if (squared > reachSquared) return floor;
      if (squared < 0.000625 * reachSquared) return 1;
      const pastSweepDeg = ((Math.atan2(dx, -dy) * 180) / Math.PI - sweepDeg + 720) % 360;
      return pastSweepDeg > sector ? floor : floor + (1 - floor) * Math.min(1, (sector - pastSweepDeg) / edgeDeg);
    },
    label: (factor) => (1 + factor) * 0.5,
    tint(base, factor, result) {
      const lit = floor >= 0.9999 ? 1 : clamp((factor - floor) / (1 - floor), 0, 1);
      result.red = base.red * 0.28 + (0.62 + 0.38 * lit) * 0.72;
      result.green = base.green * 0.28 + (0.68 + 0.16 * lit) * 0.72;
      result.blue = base.blue * 0.28 + (0.72 + 0.12 * lit) * 0.72;
      return result;
    },
  };
}
