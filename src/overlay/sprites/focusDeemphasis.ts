import { advanceFocusEvidenceNowMs, focusNowMs, setFocusEvidenceNowMs } from './focusClock.ts';
import { getFocusDeemphasisParams, resetFocusDeemphasisParams, setFocusDeemphasisParams } from './focusParams.ts';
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
  focusTargetEmphasis,
  forgetSpriteFocus,
  nearFarScalarValueAtDistance,
  smoothFocusEmphasis,
} from './spriteFocus.ts';

/**
 * Everything by which sprites give way to the followed subject, as one service for layers. The layer that follows
 * publishes the target; in each pass every layer asks for the factor of each of its sprites, as long as
 * `focusPassIsNeeded`.
 */
export const focusDeemphasis = Object.freeze({
  getFocusDeemphasisParams,
  setFocusDeemphasisParams,
  resetFocusDeemphasisParams,
  publishFocusTargetFromCachedPosition,
  clearFocusTarget,
  getFocusTarget,
  onFocusTargetAppear,
  advanceSpriteFocus,
  advanceProjectedSpriteFocus,
  focusTargetEmphasis,
  smoothFocusEmphasis,
  focusPassIsNeeded,
  focusAlphaNeedsWrite,
  forgetSpriteFocus,
  nearFarScalarValueAtDistance,
  focusNowMs,
  setFocusEvidenceNowMs,
  advanceFocusEvidenceNowMs,
});

export type FocusDeemphasis = typeof focusDeemphasis;
