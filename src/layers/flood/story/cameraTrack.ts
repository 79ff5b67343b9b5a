import { Cartesian3 } from '@cesium/engine';
import { clamp01, mix, smoothstepBetween } from '../easing.ts';
import { beatIndex, type ObservationSchedule, STORY_HOLD_FRACTION } from './schedule.ts';

type Viewpoint = readonly [id: string, headingDeg: number, pitchDeg: number, rangeM: number, progress?: number];

const STORY_CAMERA_VIEWPOINTS: readonly Viewpoint[] = Object.freeze([
  ['immediate-collapse-viewpoint', 224, -38, 15_000],
  ['debris-dammed-lake', 232, -37, 13_200],
  ['second-landslide', 224, -38, 12_000],
  ['gyirong-border-gate', 208, -42, 6_100],
  ['timure-cluster', 198, -40, 5_200],
  ['syabru-besi', 205, -38, 7_200],
  ['dhunche', 208, -39, 7_800],
  ['mailung-upper-trishuli', 211, -40, 8_400],
  ['mailung-bazzar', 212, -40, 8_600],
  ['dandagaun', 214, -40, 8_600],
  ['dandagaun-viewpoint', 215, -41, 9_200],
  ['betrawati-bazaar', 216, -41, 9_800],
  ['bhainse', 219, -41, 11_500],
  ['bidur-trishuli-bridge', 248, -46, 15_500],
  ['devighat-taadi-khola-bridge', 224, -42, 13_000],
  ['charaudi', 232, -42, 15_000],
  ['charaudi', 232, -42, 15_000, 1],
]);

export interface StoryCameraSample {
  target: Cartesian3;
  headingDeg: number;
  pitchDeg: number;
  rangeM: number;
}

export interface StoryCameraKey extends Readonly<StoryCameraSample> {
  readonly progress: number;
}

/** `anchors` stand in the schedule's order. */
export function buildStoryCameraKeys(schedule: ObservationSchedule, anchors: readonly Cartesian3[]): StoryCameraKey[] {
  return STORY_CAMERA_VIEWPOINTS.flatMap(([id, headingDeg, pitchDeg, rangeM, progress]) => {
    const index = beatIndex(id, schedule);
    const target = anchors[index];
    return target
      ? { headingDeg, pitchDeg, rangeM, target, progress: progress ?? schedule[index]!.activationProgress }
      : [];
  }).sort((a, b) => a.progress - b.progress);
}

/** The camera rests on a site for most of its turn, and then glides to the next. Needs at least one key. */
export function sampleStoryCamera(
  progress: number,
  keys: readonly StoryCameraKey[],
  out: StoryCameraSample = { target: new Cartesian3(), headingDeg: 0, pitchDeg: 0, rangeM: 0 },
): StoryCameraSample {
  let next = 0;
  while (next < keys.length - 1 && keys[next]!.progress < progress) next++;
  const from = keys[Math.max(0, next - 1)]!;
  const to = keys[next]!;
  const local = (progress - from.progress) / Math.max(0.000001, to.progress - from.progress);
  const share = smoothstepBetween(STORY_HOLD_FRACTION, 1, local);
  Cartesian3.lerp(from.target, to.target, share, out.target);
  out.headingDeg = lerpHeadingDeg(from.headingDeg, to.headingDeg, share);
  out.pitchDeg = mix(from.pitchDeg, to.pitchDeg, share);
  out.rangeM = mix(from.rangeM, to.rangeM, share);
  return out;
}

/** Turns the short way round. */
export function lerpHeadingDeg(from: number, to: number, share: number): number {
  const turn = ((to - from + 540) % 360) - 180;
  return (from + turn * clamp01(share) + 360) % 360;
}
