import { refuseKey } from '../providerKey.ts';
import type { World, WorldService } from '../service.ts';
import { type VoiceDirections, voiceCallsOf } from './voice/voiceCalls.ts';

/** OpenAI: models, short texts, and voice calls. It repeats what it was told instead of thinking. */
export const openAi: WorldService = {
  name: 'openai',
  settings: { ZLM_OPENAI_URL: '/v1' },
  keys: { OPENAI_API_KEY: 'simulated' },

  async handle(request, path, world) {
    const key = /^Bearer (.+)$/.exec(request.headers.get('authorization') ?? '')?.[1] ?? null;
    const calls = voiceCallsOf(world.clock);
    if (path === '/script') return Response.json(await calls.direct((await request.json()) as VoiceDirections));
    if (path === '/v1/realtime/calls' && isLiveSecret(key, world)) {
      return new Response(await calls.answer(await request.text()), { status: 201 });
    }
    const message = `Incorrect API key provided: ${key}.`;
    const refusal = refuseKey(key, {
      status: 401,
      body: { error: { message, type: 'invalid_request_error', param: null, code: 'invalid_api_key' } },
    });
    if (refusal) return refusal;
    if (path === '/v1/models') {
      return Response.json({ object: 'list', data: [{ id: 'gpt-realtime-2.1', object: 'model', owned_by: 'system' }] });
    }
    if (request.method !== 'POST') return new Response(null, { status: 404 });
    const question = (await request.json()) as Record<string, unknown>;
    if (path === '/v1/responses') return Response.json(respond(String(question.input)));
    if (path === '/v1/realtime/client_secrets') return Response.json(voiceSecret(question, world));
    return new Response(null, { status: 404 });
  },

  close: ({ clock }) => voiceCallsOf(clock).close(),
};

function respond(input: string) {
  const text = describeView(input);
  return {
    id: 'resp_simulated',
    object: 'response',
    status: 'completed',
    error: null,
    incomplete_details: null,
    output: [
      {
        type: 'message',
        role: 'assistant',
        status: 'completed',
        content: [{ type: 'output_text', text, annotations: [] }],
      },
    ],
    usage: { input_tokens: 80, output_tokens: 9, total_tokens: 89 },
  };
}

function describeView(input: string): string {
  try {
    const { placeLabels, enabledLayers } = JSON.parse(input);
    const layers = enabledLayers.map(({ name }: { name: string }) => name).join(', ');
    return `${placeLabels[0] ?? 'The globe'}${layers && ` with ${layers}`}.`;
  } catch {
    return 'The globe.';
  }
}

function voiceSecret({ session, expires_after }: Record<string, unknown>, { clock }: World) {
  const { seconds = 600 } = (expires_after ?? {}) as { seconds?: number };
  const expiresAt = Math.floor(clock.now() / 1000) + seconds;
  return {
    value: `ek_simulated_${expiresAt}`,
    expires_at: expiresAt,
    session: { ...(session as object), id: 'sess_simulated', object: 'realtime.session', expires_at: 0 },
  };
}

function isLiveSecret(secret: string | null, { clock }: World): boolean {
  return Number(/^ek_simulated_(\d+)$/.exec(secret ?? '')?.[1]) * 1000 > clock.now();
}
