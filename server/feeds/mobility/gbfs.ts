import * as v from 'valibot';
import { GBFS_CITIES } from '../../../contract/gbfsSystems.ts';
import { HttpError } from '../../http/httpError.ts';
import { packedResponse, packJson } from '../../http/packedJson.ts';
import type { Settings } from '../../settings.ts';
import { HOUR_MS, SECOND_MS, STALE_MS } from '../../upstream/upstream.ts';
import type { Feed } from '../feed.ts';
import { GBFS_ADDRESSES } from './addresses.ts';

const STATION_LIST = { freshMs: HOUR_MS, staleMs: STALE_MS.steady };
const STATION_STATUS = { freshMs: 30 * SECOND_MS, staleMs: STALE_MS.moving };

/** Only these are fetched: any other address would make this an open proxy into the user's network. */
const KEEPING_BY_ADDRESS = new Map(
  GBFS_CITIES.flatMap((system) => [
    [system.stationInformationUrl, STATION_LIST] as const,
    [system.stationStatusUrl, STATION_STATUS] as const,
  ]),
);

/** It can take 20 s. */
const BCYCLE_TIME_LIMIT_MS = 25 * SECOND_MS;

const StationFeed = v.looseObject({ data: v.custom((data) => typeof data === 'object' && data !== null) });

/** The stations of bike-share systems, as their operators publish them. */
export const gbfs: Feed = ({ settings, upstream }) => [
  {
    method: 'GET',
    path: '/api/gbfs/:address',
    timeLimitMs: BCYCLE_TIME_LIMIT_MS + SECOND_MS,
    async handle(request, { segments: { address = '' } }) {
      const href = URL.canParse(address) ? new URL(address).href : '';
      const keeping = KEEPING_BY_ADDRESS.get(href);
      if (!keeping) throw new HttpError(403, 'This is not the address of a known bike-share feed.');
      const { value } = await upstream.get({
        url: configuredAddress(href, settings),
        ...keeping,
        timeLimitMs: href.startsWith(GBFS_ADDRESSES.gbfsBcycle.url) ? BCYCLE_TIME_LIMIT_MS : undefined,
        read: (answer) => packJson(v.parse(StationFeed, answer.json())),
      });
      return packedResponse(request, value);
    },
  },
];

function configuredAddress(href: string, { addresses }: Settings): string {
  const { origin, pathname } = new URL(href);
  const names = Object.keys(GBFS_ADDRESSES) as (keyof typeof GBFS_ADDRESSES)[];
  const name = names.find((candidate) => GBFS_ADDRESSES[candidate].url === origin);
  return name ? addresses[name] + pathname : href;
}
