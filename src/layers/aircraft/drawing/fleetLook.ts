import { Color } from '@cesium/engine';
import type { AircraftClass } from '../aircraftClasses.ts';
import type { ModelSpec } from './modelSpecs.ts';

/** In what the layers' aircraft look different. */
export interface FleetLook {
  colorOf(id: string): Color;
  /** Of the dot that a distant aircraft shrinks to in the cockpit's view. */
  farColorOf(id: string): Color;
  /** Icon and model of the followed aircraft. */
  readonly trackedColor: Color;
  /** CSS colours of its card and its trail. */
  readonly cardAccent: string;
  readonly trailColor: string;
  readonly iconScale: number;
  modelOf(klass: AircraftClass): ModelSpec;
}

export const MILITARY_COLOR = Object.freeze(Color.fromCssColorString('#FFB800'));
