/** The ids that the local tools offer to the model. */

import { AIRCRAFT_LAYERS } from '../flights.ts';

export const VISUAL_STYLE_IDS = ['normal', 'retro', 'surveillance', 'thermal', 'anime', 'noir', 'snow'] as const;

export const PANEL_IDS = [
  'data-panel',
  'location-bar',
  'control-panel',
  'cctv-panel',
  'radio-panel',
  'scene-panel',
  'pp-toggles',
  'global-context-panel',
  'weather-panel',
  'recent-imagery-panel',
] as const;

export const COCKPIT_TARGET_LAYERS = [...AIRCRAFT_LAYERS, 'ais-live-vessels', 'military-installations'] as const;

export const HUD_VARIANTS = ['tactical', 'operator', 'minimal', 'cyber'] as const;

export const ANNOTATIONS_PER_CALL_MAX = 24;
export const ANNOTATION_POINTS_MAX = 12;
export const ANNOTATION_TARGET_MAX_CHARS = 200;
export const ANNOTATION_LABEL_MAX_CHARS = 120;
