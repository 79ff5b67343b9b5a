import { Color } from '@cesium/engine';
import type { RoadType } from '../../../../app/vectorTiles/mapTileDecoders.ts';
import type { StyleClass } from '../../visualStyle.ts';
import type { RoadFlow } from '../roads/trafficRoad.ts';

/** "sim": the road has no flow, and its traffic is made up. */
export type CongestionBucket = 'free' | 'slow' | 'jam' | 'sim';

const TRAFFIC_FREE_LEVEL = 0.85;
const TRAFFIC_SLOW_LEVEL = 0.55;
const TRAFFIC_PRESET_MIN_DOT_SIZE = 5;
const TRAFFIC_DOT_SIZE_BY_CLASS: Readonly<Record<RoadType, number>> = {
  motorway: 6,
  trunk: 6,
  primary: 5,
  secondary: 5,
  tertiary: 4,
  residential: 4,
};

export interface DotLook {
  readonly color: Color;
  readonly extraPx: number;
  readonly outlineColor: Color;
  readonly outlineWidth: number;
}

const look = (css: string, alpha: number, extraPx = 0, outlineWidth = 0, outlineAlpha = 0): DotLook => ({
  color: Color.fromCssColorString(css).withAlpha(alpha),
  extraPx,
  outlineColor: Color.BLACK.withAlpha(outlineAlpha),
  outlineWidth,
});
const sim = look('#ffffff', 0.85);

/** Where a style takes the colours away, size and outline tell the congestion. */
export const TRAFFIC_DOT_PROFILES: Readonly<Record<StyleClass, Record<CongestionBucket, DotLook>>> = {
  normal: { sim, free: look('#2ecc71', 0.9), slow: look('#f0b23e', 0.9), jam: look('#e05252', 0.9, 1) },
  mono: {
    sim,
    free: look('#ffffff', 0.85, 0, 1, 0.8),
    slow: look('#ffffff', 0.9, 1, 1, 0.85),
    jam: look('#ffffff', 0.95, 4, 2, 0.9),
  },
  crt: {
    sim,
    free: look('#00ff66', 0.9, 1),
    slow: look('#ffb300', 0.92, 2, 1, 0.85),
    jam: look('#ff3b30', 0.95, 4, 2, 0.9),
  },
};

export function congestionBucket(flow: RoadFlow | null): CongestionBucket {
  if (!flow) return 'sim';
  return flow.level >= TRAFFIC_FREE_LEVEL ? 'free' : flow.level >= TRAFFIC_SLOW_LEVEL ? 'slow' : 'jam';
}

export function dotSizePx(type: RoadType, bucket: CongestionBucket, profile: StyleClass): number {
  const least = bucket !== 'sim' && profile !== 'normal' ? TRAFFIC_PRESET_MIN_DOT_SIZE : 0;
  return Math.max(least, TRAFFIC_DOT_SIZE_BY_CLASS[type]) + TRAFFIC_DOT_PROFILES[profile][bucket].extraPx;
}
