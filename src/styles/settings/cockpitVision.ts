import type { VisualEffects } from '../visualEffects.ts';

/** In the order in which the cockpit cycles through them. */
export const COCKPIT_VISION_MODES = ['optical', 'crt', 'nvg', 'thermal', 'anime', 'noir', 'snow'] as const;
export type CockpitVisionMode = (typeof COCKPIT_VISION_MODES)[number];

/** The style that each vision mode shows. */
export const COCKPIT_VISION_STAGES: Readonly<Record<CockpitVisionMode, string>> = {
  optical: 'normal',
  crt: 'retro',
  nvg: 'surveillance',
  thermal: 'thermal',
  anime: 'anime',
  noir: 'noir',
  snow: 'snow',
};

export function normalizeCockpitVisionMode(mode: unknown): CockpitVisionMode {
  return COCKPIT_VISION_MODES.find((known) => known === mode) ?? 'optical';
}

export function cockpitVisionForStyle(style: string): CockpitVisionMode {
  return COCKPIT_VISION_MODES.find((mode) => COCKPIT_VISION_STAGES[mode] === style.toLowerCase()) ?? 'optical';
}

/** Shows one style at full strength and no other, without a fade. */
export function cutToStyle(effects: VisualEffects, style: string): void {
  effects.transitions.clear();
  for (const [id, stage] of effects.stages) effects.setStageIntensity(stage, id === style ? 1 : 0);
}
