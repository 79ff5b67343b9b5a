import { prefersReducedMotion } from '../../lib/reducedMotion.ts';
import { createSonarSweepField } from './sonarField.ts';
import { isCyberSonarEnabled } from './sonarSettings.ts';

/** Painters move the sweep by repainting this often, not in every frame. */
export const SONAR_REPAINT_INTERVAL_MS = 80;

export function isCyberTheme(): boolean {
  return document.documentElement.dataset.uiTheme === 'cyber';
}

/** The Cyber HUD is on the screen. */
function isSonarThemeActive(): boolean {
  return (
    isCyberTheme() &&
    document.getElementById('intel-hud')?.classList.contains('active') === true &&
    !document.body.classList.contains('cockpit-mode')
  );
}

/** The drawn sector turns. */
export function isSonarSweepVisible(): boolean {
  return isSonarThemeActive() && isCyberSonarEnabled() && !prefersReducedMotion();
}

/** Contacts are tinted, whether the sector turns or not. */
export function isContactSonarAvailable(): boolean {
  return isSonarThemeActive() && document.documentElement.dataset.cyberSonarGpu !== 'unsupported';
}

/** Contacts and labels light up as the sector passes. */
export function isContactSonarActive(): boolean {
  return isContactSonarAvailable() && isSonarSweepVisible();
}

/** How long until the next repaint is due. */
export function sonarRepaintDelayMs(lastMs: number, nowMs: number, intervalMs = SONAR_REPAINT_INTERVAL_MS): number {
  const delayMs = intervalMs - (nowMs - lastMs);
  return intervalMs > 0 && Number.isFinite(delayMs) ? Math.max(0, delayMs) : 0;
}

/** What painters are handed. */
export const contactSonar = Object.freeze({ isContactSonarActive, createSonarSweepField });
