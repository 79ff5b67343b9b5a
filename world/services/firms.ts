import { firesOn } from '../earth/fires.ts';
import { chance } from '../earth/noise.ts';
import { spotAt } from '../earth/sphere.ts';
import { refuseKey } from '../providerKey.ts';
import type { WorldService } from '../service.ts';

const DAY_MS = 86_400_000;

const SATELLITES: Readonly<Record<string, string>> = {
  VIIRS_NOAA20_NRT: 'N20',
  VIIRS_NOAA21_NRT: 'N21',
  MODIS_NRT: 'Aqua',
};

/** NASA FIRMS: the fires of the whole world, and the call with which a key is tried. */
export const firms: WorldService = {
  name: 'firms',
  settings: { ZLM_FIRMS_URL: '' },
  keys: { FIRMS_MAP_KEY: 'simulated' },

  handle(_, path, { clock }) {
    const [, key, source, days] =
      /^\/api\/(?:data_availability|area)\/csv\/([^/]+)\/(\w+)(?:\/world\/([1-5]))?$/.exec(path) ?? [];
    if (!key) return new Response(null, { status: 404 });
    const day = (ageDays: number) => new Date(clock.now() - ageDays * DAY_MS).toISOString().slice(0, 10);
    return (
      // The real service, too, refuses with a text alone.
      refuseKey(decodeURIComponent(key), { status: 200, body: 'Invalid MAP_KEY.' }) ??
      new Response(
        days
          ? table(source!, Number(days), clock.now())
          : `data_id,min_date,max_date\n${source},${day(60)},${day(0)}\n`,
      )
    );
  },
};

/** Days are calendar days in UTC. Each satellite passes at about half past one, local time, by day and by night. */
function table(source: string, days: number, nowMs: number): string {
  const [satellite, instrument] = [SATELLITES[source], source.split('_')[0]];
  const isModis = instrument === 'MODIS';
  const lines = [
    `latitude,longitude,${isModis ? 'brightness' : 'bright_ti4'},acq_date,acq_time,satellite,instrument,confidence,frp,daynight`,
  ];
  const today = Math.floor(nowMs / DAY_MS);
  for (let day = today - days + 1; satellite && day <= today; day++) {
    firesOn(day).forEach((fire, index) => {
      for (let pixel = 0; pixel < fire.radiusM / (isModis ? 900 : 250); pixel++) {
        const luck = (salt: number) => chance(index * 100 + pixel, day, salt + 10 * satellite.charCodeAt(2));
        const isNight = luck(1) < 0.25;
        const seenAt = new Date(day * DAY_MS + (((isNight ? 25.5 : 37.5) - fire.lon / 15) % 24) * 3_600_000);
        if (seenAt.getTime() > nowMs) continue;
        const { lat, lon } = spotAt(fire, 360 * luck(2), fire.radiusM * (0.5 + luck(3) / 2));
        const frp = 1 + (fire.radiusM / 20) * luck(4) ** 5;
        const confidence = isModis ? Math.round(100 * luck(5)) : 'lnnnnh'[Math.floor(6 * luck(5))];
        const when = [seenAt.toJSON().slice(0, 10), seenAt.getUTCHours() * 100 + seenAt.getUTCMinutes()];
        const where = [lat.toFixed(5), lon.toFixed(5), (300 + 67 * luck(6)).toFixed(2)];
        lines.push([...where, ...when, satellite, instrument, confidence, frp.toFixed(2), isNight ? 'N' : 'D'].join());
      }
    });
  }
  return lines.join('\n');
}
