import { refuseKey } from '../providerKey.ts';
import type { WorldService } from '../service.ts';

/** Cesium ion, as far as a token can be tried there; it holds no assets. */
export const cesiumIon: WorldService = {
  name: 'cesium-ion',
  settings: { ZLM_CESIUM_ION_URL: '' },

  handle(request, path) {
    if (path !== '/v1/assets/1/endpoint') return new Response(null, { status: 404 });
    return (
      refuseKey(new URL(request.url).searchParams.get('access_token'), {
        status: 401,
        body: { code: 'InvalidCredentials', message: 'Invalid access token' },
      }) ?? Response.json({})
    );
  },
};
