import { CockpitCloudEffects } from '../../ui/cockpit/clouds/cockpitCloudEffects.ts';
import type { ToolStep } from '../pageTools.ts';
import { isPageHidden } from '../pageVisibility.ts';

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
