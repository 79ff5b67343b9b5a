import { HUD_VARIANTS } from '../../../contract/localTools/vocabulary.ts';
import { syncSonarSweepPhase } from '../sonar/sweepPhase.ts';

export { HUD_VARIANTS };
export type HudVariant = (typeof HUD_VARIANTS)[number];
export const DEFAULT_HUD_VARIANT: HudVariant = 'tactical';

/** What choosing the Cyber layout does to the picture. */
export const CYBER_VISUAL_DEFAULTS = Object.freeze({ style: 'thermal', ironbow: 0.42 });

export function isHudVariant(name: unknown): boolean {
  return HUD_VARIANTS.some((variant) => variant === String(name).toLowerCase());
}

export function normalizeHudVariant(name: unknown): HudVariant {
  return HUD_VARIANTS.find((variant) => variant === String(name).toLowerCase()) ?? DEFAULT_HUD_VARIANT;
}

/** The Cyber layout restyles the whole page. */
export function applyHudTheme(root: HTMLElement, variant: HudVariant): void {
  if (variant === 'cyber') root.dataset.uiTheme = 'cyber';
  else delete root.dataset.uiTheme;
  syncSonarSweepPhase(root, variant === 'cyber');
}
