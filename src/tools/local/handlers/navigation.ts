import { type MoveOptions, navigation } from '../../../app/navigation.ts';
import type { VoiceToolResult } from '../toolCall.ts';
import { refusal } from '../toolContext.ts';

export const NAVIGATION_REFUSED = 'Camera unavailable — exit cockpit first';

/** Orders a move of the camera; a refusal becomes the tool's answer. */
export function orderMove(noun: string, move: () => VoiceToolResult, options?: MoveOptions): VoiceToolResult {
  return navigation.order(noun, move, options) || refusal(NAVIGATION_REFUSED);
}
