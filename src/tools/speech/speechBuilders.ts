/** Adds to a tool's facts what the agent should say and what the voice card should show. */
import { attempt } from '../../lib/attempt.ts';
import {
  sayAnnotateMap,
  sayFlyToLocation,
  sayFrameOverhead,
  sayLayerVisibility,
  saySelectNearestAircraft,
} from './actionSpeech.ts';
import { analystResultCard, sayAnalystQuery } from './analystSpeech.ts';
import { sayEntityContext, sayViewState } from './lookupSpeech.ts';
import type { Outcome, ResultCard, SpeechBuilder, SpeechFields } from './speech.ts';

const SPEECH_BUILDERS: Readonly<Record<string, SpeechBuilder>> = {
  set_layer_visibility: sayLayerVisibility,
  fly_to_location: sayFlyToLocation,
  frame_overhead: sayFrameOverhead,
  select_nearest_aircraft: saySelectNearestAircraft,
  get_entity_context: sayEntityContext,
  get_current_view_state: sayViewState,
  annotate_map: sayAnnotateMap,
  analyst_query: sayAnalystQuery,
};

/** For tools whose own `display` is no card. */
const RESULT_CARD_BUILDERS: Readonly<Record<string, (result: never) => ResultCard | null>> = {
  analyst_query: analystResultCard,
};

/** A builder that fails costs the phrasing, never the result. */
export function applySpeechBuilder<Result extends object>(
  tool: string,
  result: Result,
  args: object = {},
  builders = SPEECH_BUILDERS,
): Result & SpeechFields {
  const speech = attempt(() => builders[tool]?.(result as never, args as never));
  if (!speech) return result;
  const { identityLine, display, schedule, referents } = speech;
  return {
    ...result,
    ...('say' in speech && { say: speech.say ?? null }),
    ...(identityLine && { identityLine }),
    ...(display && { display }),
    ...(schedule && { schedule }),
    ...(referents?.length && { referents }),
  };
}

export function buildResultCard(tool: string, result: unknown): ResultCard | null {
  if (typeof result !== 'object' || result === null) return null;
  const { cancelled, schedule, display, referents = [] } = result as Outcome & SpeechFields;
  if (cancelled || schedule === 'silent') return null;
  const build = RESULT_CARD_BUILDERS[tool];
  const card = build ? attempt(() => build(result as never)) : display && { display, referents };
  return card?.display.title ? card : null;
}
