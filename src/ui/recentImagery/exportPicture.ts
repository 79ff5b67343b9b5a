import type { Box } from '../../../contract/geo.ts';
import { fetchAndRead } from '../../app/sources/fetchJson.ts';
import { largerSideKm } from '../../layers/imagery/recent/catalog/imageryBox.ts';
import type { ImageryDayCandidate } from '../../layers/imagery/recent/catalog/imageryDays.ts';
import { imagerySnapshotUrl } from '../../layers/imagery/recent/catalog/imageryProducts.ts';
import { withSnapshotRetries } from '../../layers/imagery/recent/catalog/snapshotRetries.ts';
import { element } from '../../lib/element.ts';
import { SMALL_BOX_KM } from './panelTexts.ts';

const EXPORT_TIMEOUT_MS = 120_000;

/** Hands the browser a PNG file of one day over the box. */
export async function exportPicture({ product, day }: ImageryDayCandidate, box: Box, signal: AbortSignal) {
  const picture = await fetchAndRead(
    imagerySnapshotUrl({ product, day, box, ...exportSize(box) }),
    {
      label: 'Worldview',
      signal,
      timeoutMs: EXPORT_TIMEOUT_MS,
      fetchImpl: withSnapshotRetries(),
      httpError: ({ status }) => new Error(`HTTP ${status}`),
    },
    (response) => response.blob(),
  );
  // An error can come as a text with status 200, which must not be saved as a picture.
  if ((await picture.slice(1, 4).text()) !== 'PNG') throw new Error('Worldview sent no picture');
  const href = URL.createObjectURL(picture);
  element('a', { href, download: `recent-imagery-${product}-${day}.png` }).click();
  URL.revokeObjectURL(href);
}

function exportSize(box: Box): { width: number; height: number } {
  const longestPx = largerSideKm(box) > SMALL_BOX_KM ? 2048 : 1024;
  const aspect = (box.east - box.west) / (box.north - box.south);
  const side = (share: number) => Math.max(1, Math.round(longestPx * Math.min(1, share)));
  return { width: side(aspect), height: side(1 / aspect) };
}
