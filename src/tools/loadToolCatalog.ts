import { defaultFetch } from '../app/sources/liveSource.ts';
import { singleFlight } from '../lib/singleFlight.ts';
import type { ToolCatalog } from './runtime/toolCatalog.ts';

/** The voice agent's query tools. Their code is fetched at the first call and kept; a failed load is tried again. */
export const createToolCatalogLoader = () => singleFlight(loadToolCatalog, { cooldownMs: 0 });

async function loadToolCatalog(): Promise<ToolCatalog> {
  const [{ catalogForSurface, composeCatalog }, { createToolServices }, { coreTools }] = await Promise.all([
    import('./runtime/toolCatalog.ts'),
    import('./runtime/services/toolServices.ts'),
    import('./queries/coreTools.ts'),
  ]);
  const services = createToolServices({ fetchImpl: defaultFetch, appUrl: location.origin });
  return catalogForSurface(composeCatalog({ tools: coreTools, services }), 'voice');
}
