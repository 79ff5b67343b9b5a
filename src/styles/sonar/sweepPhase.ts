import { sonarSweepPhaseMs } from '../../overlay/sonar/sonarField.ts';
import { isCyberSonarEnabled } from '../../overlay/sonar/sonarSettings.ts';

/** The drawn sector is a CSS animation. These keep it where the page's clock, and so every painter, has it. */

const PHASE_DELAY = '--cyber-sonar-phase-delay';
const SONAR_SWEEP_ANIMATIONS = new WeakMap<HTMLElement, Animation>();

function sonarPhaseDelay(timeMs: number): string {
  return `-${sonarSweepPhaseMs(timeMs)}ms`;
}

export function syncSonarSweepPhase(root: HTMLElement, enabled: boolean, nowMs = performance.now()): void {
  if (!enabled || !isCyberSonarEnabled(root)) root.style.removeProperty(PHASE_DELAY);
  else if (!root.style.getPropertyValue(PHASE_DELAY)) root.style.setProperty(PHASE_DELAY, sonarPhaseDelay(nowMs));
}

/** An animation that was hidden starts anew, out of phase; this ties it to the start of the page's clock. */
export function alignSonarSweepAnimation(root = document.documentElement): void {
  if (SONAR_SWEEP_ANIMATIONS.get(root)?.playState === 'running') return;
  const animations = root.querySelector('.hud-sonar')?.getAnimations({ subtree: true });
  const sweep = animations?.find((each) => (each as CSSAnimation).animationName === 'cyber-sonar-sweep');
  if (!sweep) return;
  sweep.effect?.updateTiming({ delay: 0 });
  sweep.startTime = 0;
  SONAR_SWEEP_ANIMATIONS.set(root, sweep);
}
