import { Cartesian3 } from '@cesium/engine';
import type { AircraftClass } from '../aircraftClasses.ts';

/** A 3D model for a class of aircraft: metres, Y up, nose towards -X, the middle of its box at the origin. */
export interface ModelSpec {
  readonly url: string;
  readonly scale: number;
  /** Unscaled. */
  readonly nativeRadiusM: number;
  /** How high the origin lies above the ground when the aircraft stands on its wheels, as scaled. */
  readonly bellyM: number;
  /** The tail, where a trail begins; unscaled. */
  readonly trailAnchor: Cartesian3;
}

const spec = (file: string, nativeRadiusM: number, bellyM: number, anchor: readonly [number, number], scale = 1) =>
  Object.freeze({
    url: `/models/${file}.glb`,
    scale,
    nativeRadiusM,
    bellyM: bellyM * scale,
    trailAnchor: Object.freeze(new Cartesian3(anchor[0], anchor[1], 0)),
  });

const airplane = (scale?: number) => spec('airplane', 34.41, 6.719, [24.0879, -2.2163], scale);

/** The model for every class that has none of its own. */
const AIRPLANE_MODEL: ModelSpec = airplane();

export const FAST_JET_MODEL: ModelSpec = spec('jet', 29.83, 5.631, [18.9103, 0.1266], 0.8);

const MODELS: Readonly<Record<AircraftClass, ModelSpec>> = {
  helicopter: spec('bell206', 8.24, 1.66, [5.2077, -0.0005]),
  light: spec('c172', 7, 1.36, [3.6816, -0.2425]),
  bizjet: spec('citation2', 11.24, 2.86, [6.8804, -0.6136]),
  uav: spec('mq9', 12, 2.02, [5.1951, -1.1516]),
  widebody: spec('b789', 44.08, 7.81, [30.1007, -3.4814]),
  turboprop: spec('atr72', 19.49, 3.81, [12.9785, -1.2935]),
  airliner: AIRPLANE_MODEL,
  glider: airplane(0.75),
  quadjet: airplane(1.45),
  fastjet: airplane(0.8),
};

export function modelOfClass(klass: AircraftClass): ModelSpec {
  return MODELS[klass] ?? AIRPLANE_MODEL;
}
