import type { ReleaseOptions } from '../../../data/links/navigationCoordinator.ts';
import type { VoiceToolResult } from '../toolCall.ts';
import { refusal, type ToolPage } from '../toolContext.ts';

export const NAVIGATION_REFUSED = 'Camera unavailable — exit cockpit first';

/** Frees the camera and moves it, unless the cockpit holds it. The noun names the target in the user's notice. */
export function runCameraNavigation(
  { styleManager }: ToolPage,
  noun: string,
  navigate: () => VoiceToolResult,
  options?: ReleaseOptions,
): VoiceToolResult {
  return styleManager.runImmediateNavigation(noun, navigate, options) || refusal(NAVIGATION_REFUSED);
}
