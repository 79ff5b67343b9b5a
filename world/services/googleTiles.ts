import { pictureOfEarth } from '../drawing/earthPainter.ts';
import { photorealBranch, photorealRoot } from '../drawing/photorealTree.ts';
import type { TileId } from '../earth/mercator.ts';
import { refuseKey } from '../providerKey.ts';
import type { WorldService } from '../service.ts';
import { isValidToken } from './googleOauth.ts';
import { tileAt } from './tileAddress.ts';

/** Google's Map Tiles: the Earth in 3D, for callers with a key or a token of the sign-in next door. */
export const googleTiles: WorldService = {
  name: 'google-tiles',
  settings: { ZLM_GOOGLE_TILES_URL: '' },

  async handle(request, path, { clock }) {
    const query = new URL(request.url).searchParams;
    const token = /^Bearer (.+)$/.exec(request.headers.get('authorization') ?? '')?.[1];
    const refusal = token === undefined ? refuseWrongKey(query.get('key')) : refuseOldToken(token, clock.now());
    if (refusal) return refusal;
    if (request.method === 'POST' && path === '/v1/createSession') return createSession(clock.now());
    if (path === '/v1/3dtiles/root.json') {
      return Response.json(photorealRoot((tile, ending) => `datasets/simulated/files/${fileName(tile, ending)}`));
    }
    const tile = tileAt(path, /^\/v1\/3dtiles\/datasets\/simulated\/files\/(?<z>\d+)-(?<x>\d+)-(?<y>\d+)\./, 18);
    if (!tile) return answerError(404, 'Requested entity was not found.', 'NOT_FOUND');
    if (!query.has('session')) return answerError(400, 'Request contains an invalid argument.', 'INVALID_ARGUMENT');
    if (path.endsWith('.json')) return Response.json(photorealBranch(tile, fileName));
    return new Response(await pictureOfEarth('photoreal', tile), { headers: { 'content-type': 'model/gltf-binary' } });
  },
};

const fileName = ({ z, x, y }: TileId, ending: string) => `${z}-${x}-${y}.${ending}?session=simulated`;

const answerError = (code: number, message: string, status: string) =>
  Response.json({ error: { code, message, status } }, { status: code });

function refuseWrongKey(key: string | null): Response | null {
  const message = 'API key not valid. Please pass a valid API key.';
  return refuseKey(key ?? '', { status: 400, body: { error: { code: 400, message, status: 'INVALID_ARGUMENT' } } });
}

const refuseOldToken = (token: string, nowMs: number) =>
  isValidToken(token, nowMs)
    ? null
    : answerError(401, 'Request had invalid authentication credentials.', 'UNAUTHENTICATED');

const createSession = (nowMs: number) =>
  Response.json({
    session: 'simulated',
    expiry: String(Math.floor(nowMs / 1000) + 14 * 86_400),
    tileWidth: 256,
    tileHeight: 256,
    imageFormat: 'jpeg',
  });
