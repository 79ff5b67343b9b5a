import { pictureOfEarth } from '../drawing/earthPainter.ts';
import { flowTile } from '../drawing/flowTile.ts';
import { refuseKey } from '../providerKey.ts';
import type { WorldService } from '../service.ts';
import { tileAt } from './tileAddress.ts';

const FLOW_TILE = /^\/traffic\/map\/4\/tile\/flow\/relative\/(?<z>\d+)\/(?<x>\d+)\/(?<y>\d+)\.pbf$/;

/** TomTom's flow tiles, and the one call with which a key is tried. */
export const tomTom: WorldService = {
  name: 'tomtom',
  settings: { ZLM_TOMTOM_URL: '' },
  keys: { TOMTOM_API_KEY: 'simulated' },

  async handle(request, path, { clock }) {
    const tile = tileAt(path, FLOW_TILE, 14);
    if (!tile && !path.startsWith('/traffic/services/4/flowSegmentData/')) return new Response(null, { status: 404 });
    const refusal = refuseKey(new URL(request.url).searchParams.get('key'), {
      status: 403,
      body: { detailedError: { code: 'Forbidden', message: 'You are not allowed to access this endpoint' } },
    });
    if (refusal) return refusal;
    if (!tile) {
      return Response.json({
        flowSegmentData: { frc: 'FRC3', currentSpeed: 41, freeFlowSpeed: 52, roadClosure: false },
      });
    }
    return new Response(flowTile(await pictureOfEarth('vector', tile), tile, clock.now()), {
      headers: { 'content-type': 'image/pbf' },
    });
  },
};
