import { focusNowMs } from './focusClock.ts';
import {
  clearFocusTarget,
  getFocusTarget,
  onFocusTargetAppear,
  publishFocusTargetFromCachedPosition,
} from './focusTarget.ts';
import {
  advanceProjectedSpriteFocus,
  advanceSpriteFocus,
  focusAlphaNeedsWrite,
  focusPassIsNeeded,
  forgetSpriteFocus,
  nearFarScalarValueAtDistance,
} from './spriteFocus.ts';

/**
 * Everything by which sprites give way to the followed subject, as one service for layers. The layer that follows
 * publishes the target; in each pass every layer asks for the factor of each of its sprites, as long as
 * `focusPassIsNeeded`.
 */
export const focusDeemphasis = Object.freeze({
  publishFocusTargetFromCachedPosition,
  clearFocusTarget,
  getFocusTarget,
  onFocusTargetAppear,
  advanceSpriteFocus,
  advanceProjectedSpriteFocus,
  focusPassIsNeeded,
  focusAlphaNeedsWrite,
  forgetSpriteFocus,
  nearFarScalarValueAtDistance,
  focusNowMs,
});

export type FocusDeemphasis = typeof focusDeemphasis;
