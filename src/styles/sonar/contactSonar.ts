import { governorRequestRender } from '../../app/renderGovernor.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { listenToScene } from '../../engine/sceneEvents.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import {
  isContactSonarActive,
  isContactSonarAvailable,
  isSonarSweepVisible,
  SONAR_REPAINT_INTERVAL_MS,
} from '../../overlay/sonar/sonarActivity.ts';
import { sonarSweepAngleDeg } from '../../overlay/sonar/sonarField.ts';
import { readCyberSonarSettings } from '../../overlay/sonar/sonarSettings.ts';
import { showText } from '../controls/widgets.ts';
import { createContactShaderPatch } from './contactShaderPatch.ts';
import { ModelTints } from './modelTints.ts';
import { alignSonarSweepAnimation } from './sweepPhase.ts';

/**
 * Under the Cyber HUD, lets everything in the scene take part in the sonar's sweep. It is all or nothing: without the
 * shader patch, models keep their colours too. Returns a function that undoes it.
 */
export function installContactSonar({ scene }: Pick<GlobeViewer, 'scene'>): () => void {
  const lifetime = new Lifetime();
  const { dataset } = document.documentElement;
  const models = new ModelTints(scene);
  const patch = createContactShaderPatch(scene, () =>
    isContactSonarAvailable()
      ? { ...readCyberSonarSettings(), active: isContactSonarActive(), angle: sonarSweepAngleDeg(performance.now()) }
      : null,
  );
  let removeModelPass: (() => void) | null = null;
  let repaintTimer: number | null = null;
  let wasAvailable = false;

  function afterUpdate(): void {
    const support = patch.stats.supported ? 'supported' : 'unsupported';
    if (dataset.cyberSonarGpu !== support) {
      dataset.cyberSonarGpu = support;
      showText(
        'cyber-sonar-status',
        patch.stats.supported ? '' : 'Contact GPU unavailable. Native contacts remain visible.',
      );
    }
    if (isSonarSweepVisible()) alignSonarSweepAnimation();

    const isAvailable = isContactSonarAvailable();
    if (isAvailable !== wasAvailable) governorRequestRender('contact-sonar');
    wasAvailable = isAvailable;
    // Added anew, so that it runs after every layer has moved and coloured its models.
    removeModelPass?.();
    removeModelPass = isAvailable ? listenToScene(scene.preRender, 'Contact sonar', tintModels) : null;
    if (!isAvailable && models.count > 0) models.restore();
  }

  function tintModels(): void {
    models.tint(isContactSonarActive());
  }

  /** The sweep moves by repainting, and only while something tinted is on the screen. */
  function afterRender(): void {
    lifetime.cancelTimeout(repaintTimer);
    if (models.count + patch.stats.visibleCommands === 0 || !isContactSonarActive()) return;
    repaintTimer = lifetime.timeout(() => governorRequestRender('contact-sonar'), SONAR_REPAINT_INTERVAL_MS);
  }

  lifetime.add(listenToScene(scene.postUpdate, 'Contact sonar', afterUpdate));
  lifetime.add(listenToScene(scene.postRender, 'Contact sonar', afterRender));
  lifetime.add(() => {
    removeModelPass?.();
    patch.destroy();
    models.restore();
    delete dataset.cyberSonarGpu;
  });
  return () => lifetime.destroy();
}
