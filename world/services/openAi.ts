import { refuseKey } from '../providerKey.ts';
import type { WorldService } from '../service.ts';

/** OpenAI, as far as a key can be tried there. */
export const openAi: WorldService = {
  name: 'openai',
  settings: { ZLM_OPENAI_URL: '/v1' },

  handle(request, path) {
    if (path !== '/v1/models') return new Response(null, { status: 404 });
    const key = /^Bearer (.+)$/.exec(request.headers.get('authorization') ?? '')?.[1] ?? null;
    const message = `Incorrect API key provided: ${key}.`;
    return (
      refuseKey(key, {
        status: 401,
        body: { error: { message, type: 'invalid_request_error', param: null, code: 'invalid_api_key' } },
      }) ?? Response.json({ object: 'list', data: [{ id: 'gpt-realtime-mini', object: 'model', owned_by: 'system' }] })
    );
  },
};
