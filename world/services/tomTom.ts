import { refuseKey } from '../providerKey.ts';
import type { WorldService } from '../service.ts';

/** TomTom, as far as a key can be tried there. */
export const tomTom: WorldService = {
  name: 'tomtom',
  settings: { ZLM_TOMTOM_URL: '' },

  handle(request, path) {
    if (!path.startsWith('/traffic/services/4/flowSegmentData/')) return new Response(null, { status: 404 });
    return (
      refuseKey(new URL(request.url).searchParams.get('key'), {
        status: 403,
        body: { detailedError: { code: 'Forbidden', message: 'You are not allowed to access this endpoint' } },
      }) ?? Response.json({ flowSegmentData: { frc: 'FRC3', currentSpeed: 41, freeFlowSpeed: 52, roadClosure: false } })
    );
  },
};
