import type { Box } from '../../../../contract/geo.ts';
import { defaultFetch } from '../../../app/sources/liveSource.ts';
import { joinSignals } from '../../../lib/abort.ts';
import { type ImagerySearch, searchHls } from './catalog/granuleSearch.ts';
import type { ImageryDayCandidate } from './catalog/imageryDays.ts';
import { gibsTileTemplate, imagerySnapshotUrl } from './catalog/imageryProducts.ts';
import { withSnapshotRetries } from './catalog/snapshotRetries.ts';

/** Only three thumbnails load at a time, so one that hangs must give its place up. */
const THUMBNAIL_TIMEOUT_MS = 45_000;

export type RecentImagerySource = ReturnType<typeof createRecentImagerySource>;

/** NASA's CMR, GIBS and Worldview, which the page calls by itself. None needs a key. */
export function createRecentImagerySource({ fetchImpl = defaultFetch }: { fetchImpl?: typeof fetch } = {}) {
  return {
    credit: 'NASA GIBS',
    searchHls: (search: ImagerySearch) => searchHls({ ...search, fetchImpl }),
    /** The raw response, since its headers tell whether the day has a picture. */
    getThumbnail(
      { product, day }: ImageryDayCandidate,
      box: Box,
      { size = 256, signal }: { size?: number; signal?: AbortSignal } = {},
    ): Promise<Response> {
      return withSnapshotRetries(fetchImpl)(imagerySnapshotUrl({ product, day, box, width: size, height: size }), {
        signal: joinSignals(signal, AbortSignal.timeout(THUMBNAIL_TIMEOUT_MS)),
      });
    },
    getTileTemplate: gibsTileTemplate,
  };
}
