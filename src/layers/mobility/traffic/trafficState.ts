import { type StyleClass, styleClassOf } from '../visualStyle.ts';
import type { RoadMode } from './roads/trafficRoad.ts';

export type TrafficParams = {
  /** Null chooses by whether there is a key. */
  roadMode: RoadMode | null;
  densityScale: number;
  speedScale: number;
  /** What roads without flow show while the layer is live. */
  uncoveredRoads: 'sim' | 'hide';
  jamViz: 'none' | 'density' | 'heatline' | 'both';
  /** Whether the visual style changes the dots. */
  presetDots: 'on' | 'off';
};

/** What outlasts switching the layer off. */
export interface TrafficState {
  readonly params: TrafficParams;
  stylePreset: string;
  /** Whether the server has a TomTom key. Only "live" and "keyless" are remembered; otherwise each load asks. */
  flowStatus: 'unknown' | 'live' | 'keyless' | 'unreachable';
}

export function dotProfileOf({ params, stylePreset }: TrafficState): StyleClass {
  return params.presetDots === 'on' ? styleClassOf(stylePreset) : 'normal';
}
