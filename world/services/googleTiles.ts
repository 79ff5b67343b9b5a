import { refuseKey } from '../providerKey.ts';
import type { WorldService } from '../service.ts';

/** Google's Map Tiles, as far as a key can be tried there; it has no tiles. */
export const googleTiles: WorldService = {
  name: 'google-tiles',
  settings: { ZLM_GOOGLE_TILES_URL: '' },

  handle(request, path, { clock }) {
    if (request.method !== 'POST' || path !== '/v1/createSession') return new Response(null, { status: 404 });
    const message = 'API key not valid. Please pass a valid API key.';
    return (
      refuseKey(new URL(request.url).searchParams.get('key'), {
        status: 400,
        body: { error: { code: 400, message, status: 'INVALID_ARGUMENT' } },
      }) ??
      Response.json({
        session: 'simulated',
        expiry: String(Math.floor(clock.now() / 1000) + 14 * 86_400),
        tileWidth: 256,
        tileHeight: 256,
        imageFormat: 'jpeg',
      })
    );
  },
};
