import { reportsAt } from '../earth/air/receivers.ts';
import { distanceM } from '../earth/sphere.ts';
import type { WorldService } from '../service.ts';
import { describe } from './adsbLol.ts';

/** In Austin. */
const ANTENNA = { lat: 30.27, lon: -97.74 };
const RANGE_M = 450_000;
const PATHS = { '1090': '/tar1090/data/aircraft.json', '978': '/skyaware978/data/aircraft.json' };

/** The user's own decoders. Every fourth aircraft is heard on 978 MHz, half of those under an unofficial address. */
export const localDecoders: WorldService = {
  name: 'decoders',
  settings: { ZLM_DECODER_1090_URLS: PATHS['1090'], ZLM_DECODER_978_URLS: PATHS['978'] },

  handle(_, path, { clock, seed }) {
    if (!Object.values(PATHS).includes(path)) return new Response(null, { status: 404 });
    const now = clock.now() / 1000;
    const aircraft = reportsAt(seed, now)
      .filter(({ aircraft: { index } }) => (index % 4 === 0) === (path === PATHS['978']))
      .filter(({ position }) => position && distanceM(ANTENNA, position) < RANGE_M)
      .map((report) => {
        const { index, address } = report.aircraft;
        return { ...describe(report, now, seed), hex: index % 8 === 0 ? `~${address}` : address };
      });
    return Response.json({ now, messages: 90_412, aircraft });
  },
};
