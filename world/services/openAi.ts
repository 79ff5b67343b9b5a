import { refuseKey } from '../providerKey.ts';
import type { World, WorldService } from '../service.ts';

/** OpenAI: models, short texts, and secrets for voice calls. It repeats what it was told instead of thinking. */
export const openAi: WorldService = {
  name: 'openai',
  settings: { ZLM_OPENAI_URL: '/v1' },
  keys: { OPENAI_API_KEY: 'simulated' },

  async handle(request, path, world) {
    const key = /^Bearer (.+)$/.exec(request.headers.get('authorization') ?? '')?.[1] ?? null;
    const message = `Incorrect API key provided: ${key}.`;
    const refusal = refuseKey(key, {
      status: 401,
      body: { error: { message, type: 'invalid_request_error', param: null, code: 'invalid_api_key' } },
    });
    if (refusal) return refusal;
    if (path === '/v1/models') {
      return Response.json({ object: 'list', data: [{ id: 'gpt-realtime-2', object: 'model', owned_by: 'system' }] });
    }
    if (request.method !== 'POST') return new Response(null, { status: 404 });
    const question = (await request.json()) as Record<string, unknown>;
    if (path === '/v1/responses') return Response.json(respond(String(question.input)));
    if (path === '/v1/realtime/client_secrets') return Response.json(voiceSecret(question, world));
    return new Response(null, { status: 404 });
  },
};

function respond(input: string) {
  const text = `Quiet skies over ${placeIn(input)}.`;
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

function placeIn(input: string): string {
  try {
    return JSON.parse(input).placeLabels[0] ?? 'the globe';
  } catch {
    return 'the globe';
  }
}

function voiceSecret({ session, expires_after }: Record<string, unknown>, { clock }: World) {
  const { seconds = 600 } = (expires_after ?? {}) as { seconds?: number };
  return {
    value: 'ek_simulated',
    expires_at: Math.floor(clock.now() / 1000) + seconds,
    session: { ...(session as object), id: 'sess_simulated', object: 'realtime.session' },
  };
}
