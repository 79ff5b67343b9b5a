import { fetchAndRead, readImage } from '../../../app/sources/fetchJson.ts';
import { searchHls } from '../../../layers/imagery/recent/catalog/granuleSearch.ts';
import { recommendImageryCandidate } from '../../../layers/imagery/recent/catalog/imageryDays.ts';
import { imagerySnapshotUrl, type SnapshotRequest } from '../../../layers/imagery/recent/catalog/imageryProducts.ts';
import { withSnapshotRetries } from '../../../layers/imagery/recent/catalog/snapshotRetries.ts';

type Call = { signal?: AbortSignal };

export function createImageryService({ fetchImpl }: { fetchImpl: typeof fetch }) {
  return {
    async latest({ box, signal }: Pick<SnapshotRequest, 'box'> & Call) {
      const { candidates, truncated, errors } = await searchHls({ box, fetchImpl, signal });
      return { ...recommendImageryCandidate(candidates, { truncated }), errors };
    },

    getSnapshot: ({ signal, ...request }: SnapshotRequest & Call) =>
      fetchAndRead(
        imagerySnapshotUrl(request),
        { label: 'Imagery', signal, fetchImpl: withSnapshotRetries(fetchImpl) },
        readImage,
      ),
  };
}
