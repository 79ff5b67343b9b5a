import { CockpitCloudEffects } from '../../ui/cockpit/clouds/cockpitCloudEffects.ts';
import { isPageHidden } from '../pageVisibility.ts';
import type { ToolStep } from '../toolStep.ts';

declare module '../toolStep.ts' {
  interface PageTools {
    cockpitCloudEffects: CockpitCloudEffects;
  }
}

/** The clouds over the cockpit's view. They rest while the page is hidden. */
export const cockpitClouds: ToolStep = ({ scene, defer }, tools) => {
  const clouds = new CockpitCloudEffects(scene.viewer, { weatherService: scene.operations.requests.weather });
  const followVisibility = () => clouds.setSuspended(isPageHidden());
  tools.cockpitCloudEffects = clouds;
  document.addEventListener('visibilitychange', followVisibility);
  followVisibility();
  defer(() => {
    document.removeEventListener('visibilitychange', followVisibility);
    clouds.destroy();
  });
};
