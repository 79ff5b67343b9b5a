import * as v from 'valibot';
import { LOCAL_TOOL_SCHEMAS } from '../../../contract/localTools/schemas.ts';
import { voiceQueryToolDeclarations } from '../../../contract/tools/queryTools.ts';
import {
  CAPTION_MODEL,
  normalizeVoiceTier,
  VOICE_HEADERS,
  VOICE_MODELS,
  VOICE_TOKEN_PATH,
} from '../../../contract/voice.ts';
import { HttpError } from '../../http/httpError.ts';
import { busyPause } from '../../upstream/refusals.ts';
import { MINUTE_MS, SECOND_MS } from '../../upstream/upstream.ts';
import type { Feed } from '../feed.ts';
import { readCodexSignIn } from './codex.ts';
import { VOICE_INSTRUCTIONS } from './instructions.ts';

/** The secret is fetched before the browser asks for the microphone, and the user may take a while to answer. */
const SECRET_LIFETIME_S = 600;
/** Each secret can open paid sessions, so a page gone wild must not get them without end. */
const MAX_SECRETS_PER_MINUTE = 12;

/** What OpenAI answers when it no longer has a model. */
const MODEL_REFUSED: readonly number[] = [400, 404];

const Secret = v.object({ value: v.pipe(v.string(), v.nonEmpty()), expires_at: v.number() });

/** A short-lived secret with which the page calls OpenAI by itself. Key and sign-in never leave the server. */
export const voiceToken: Feed = (services) => {
  const { settings, upstream, log, now } = services;
  let mintedAt: number[] = [];

  function countSecret(): void {
    mintedAt = mintedAt.filter((time) => now() - time < MINUTE_MS);
    if (mintedAt.length >= MAX_SECRETS_PER_MINUTE) {
      throw new HttpError(429, 'Too many voice sessions were started; wait a minute.', {
        headers: { 'retry-after': '60' },
      });
    }
    mintedAt.push(now());
  }

  async function chatGptHeaders() {
    const { token, accountId } = await readCodexSignIn(services);
    if (!token) throw new HttpError(503, 'The ChatGPT sign-in has ended.');
    log.hide([token]);
    return { authorization: `Bearer ${token}`, ...(accountId && { 'chatgpt-account-id': accountId }) };
  }

  return [
    {
      method: 'GET',
      path: VOICE_TOKEN_PATH,
      timeLimitMs: 28 * SECOND_MS, // the page gives up after 30 s
      async handle(request, { signal }) {
        const query = new URL(request.url).searchParams;
        const isChatGpt = query.get('auth') === 'oauth';
        const key = settings.keys.OPENAI_API_KEY;
        if (!isChatGpt && !key) throw new HttpError(503, 'The voice needs OPENAI_API_KEY on the server.');
        countSecret();
        const headers = isChatGpt ? await chatGptHeaders() : { authorization: `Bearer ${key}` };
        // With a key, 403 means that OpenAI doesn't serve this country.
        const callerRefused = isChatGpt ? [401, 403] : [401];
        const account = isChatGpt ? 'the ChatGPT account' : 'the account';
        const tier = normalizeVoiceTier(query.get('tier'));
        const model = VOICE_MODELS[tier];
        const ask = (captionModel?: string) =>
          upstream
            .fetch({
              url: `${settings.addresses.openAi}/realtime/client_secrets`,
              method: 'POST',
              headers: { ...headers, 'content-type': 'application/json' },
              body: JSON.stringify(secretRequest(model, captionModel)),
              timeLimitMs: 25 * SECOND_MS,
              accept: [...callerRefused, ...MODEL_REFUSED],
              // The key and the ChatGPT account have each their own credit.
              pauseAfter: isChatGpt ? () => 0 : busyPause,
              duringPause: isChatGpt,
              signal,
            })
            .catch((error) => {
              // Also while the pause after such an answer lasts.
              if (error.status !== 429) throw error;
              const message = `OpenAI refuses for now: ${account} has no credit left, or made too many calls.`;
              throw new HttpError(429, message, { headers: { 'retry-after': '60' } });
            });
        let answer = await ask(CAPTION_MODEL);
        const hasCaptions = !MODEL_REFUSED.includes(answer.status);
        if (!hasCaptions) {
          answer = await ask();
          if (MODEL_REFUSED.includes(answer.status)) {
            throw new HttpError(502, `OpenAI refuses the voice model "${model}" to ${account}. It may be retired.`);
          }
          log.problem(
            `OpenAI refuses "${CAPTION_MODEL}", so the voice goes on without the user's own words in writing`,
          );
        }
        if (callerRefused.includes(answer.status)) {
          throw new HttpError(502, `OpenAI refused ${isChatGpt ? account : 'OPENAI_API_KEY'}.`);
        }
        const served = {
          [VOICE_HEADERS.model]: model,
          [VOICE_HEADERS.tier]: tier,
          ...(hasCaptions && { [VOICE_HEADERS.transcribeModel]: CAPTION_MODEL }),
        };
        try {
          return Response.json(v.parse(Secret, answer.json()), { headers: served });
        } catch {
          throw new HttpError(502, 'OpenAI sent no secret for the voice.');
        }
      },
    },
  ];
};

/** The page configures nothing: the whole session is in the secret. */
function secretRequest(model: string, captionModel?: string) {
  const tools = [...LOCAL_TOOL_SCHEMAS.map((tool) => ({ type: 'function', ...tool })), ...voiceQueryToolDeclarations()];
  return {
    expires_after: { anchor: 'created_at', seconds: SECRET_LIFETIME_S },
    session: {
      type: 'realtime',
      model,
      instructions: VOICE_INSTRUCTIONS,
      output_modalities: ['audio'],
      audio: {
        input: {
          transcription: captionModel && { model: captionModel },
          turn_detection: {
            type: 'server_vad',
            threshold: 0.5,
            prefix_padding_ms: 300,
            silence_duration_ms: 500,
            create_response: true,
            interrupt_response: true,
          },
        },
        output: { voice: 'marin' },
      },
      // OpenAI refuses `anyOf` at the top of a schema.
      tools: tools.map((tool) => ({ ...tool, parameters: { ...tool.parameters, anyOf: undefined } })),
      tool_choice: 'auto',
    },
  };
}
