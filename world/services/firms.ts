import { refuseKey } from '../providerKey.ts';
import type { WorldService } from '../service.ts';

const DAY_MS = 86_400_000;

/** NASA FIRMS, as far as a key can be tried there. */
export const firms: WorldService = {
  name: 'firms',
  settings: { ZLM_FIRMS_URL: '' },

  handle(_, path, { clock }) {
    const [, key, source] = /^\/api\/data_availability\/csv\/([^/]+)\/(\w+)$/.exec(path) ?? [];
    if (!key) return new Response(null, { status: 404 });
    const day = (ageDays: number) => new Date(clock.now() - ageDays * DAY_MS).toISOString().slice(0, 10);
    return (
      // The real service, too, refuses with a text alone.
      refuseKey(decodeURIComponent(key), { status: 200, body: 'Invalid MAP_KEY.' }) ??
      new Response(`data_id,min_date,max_date\n${source},${day(60)},${day(0)}\n`)
    );
  },
};
