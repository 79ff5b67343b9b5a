import { refuseKey } from '../providerKey.ts';
import type { WorldService } from '../service.ts';

/** Mapillary's graph, as far as a token can be tried there; it has no images. */
export const mapillary: WorldService = {
  name: 'mapillary',
  settings: { ZLM_MAPILLARY_GRAPH_URL: '' },

  handle(request, path) {
    if (path !== '/images') return new Response(null, { status: 404 });
    return (
      refuseKey(new URL(request.url).searchParams.get('access_token'), {
        status: 400,
        body: { error: { message: 'Invalid OAuth 2.0 Access Token', type: 'MLYApiException', code: 190 } },
      }) ?? Response.json({ data: [] })
    );
  },
};
