import { INFRASTRUCTURE_PACK_URLS } from '../../../../contract/infrastructurePacks.ts';
import { readPack } from '../readPack.ts';
import {
  featureCentroid,
  type InfrastructureRecord,
  normalizeInfrastructureRecord,
  parseGeoJsonLines,
  type SiteFeature,
  type SiteLayerId,
} from './siteFeatures.ts';

const LOCAL_INFRA_DATASET_URLS: Readonly<Record<SiteLayerId, string>> = {
  'local-datacenters': INFRASTRUCTURE_PACK_URLS.datacenters,
  'local-dams': INFRASTRUCTURE_PACK_URLS.dams,
};

type Asking = { signal?: AbortSignal | null };
export type InfrastructureSource = ReturnType<typeof createInfrastructureSource>;

/** Datacenters and dams, for their layers and for the agent. Each pack is fetched once; a failure isn't remembered. */
export function createInfrastructureSource({ fetchImpl }: { fetchImpl?: typeof fetch } = {}) {
  const packs = new Map<SiteLayerId, readonly SiteFeature[]>();

  async function getFeatures(layerId: SiteLayerId, { signal }: Asking = {}): Promise<readonly SiteFeature[]> {
    const url = LOCAL_INFRA_DATASET_URLS[layerId];
    if (!url) throw new Error(`Unknown infrastructure layer: ${layerId}`);
    if (!packs.has(layerId)) {
      packs.set(layerId, parseGeoJsonLines(await readPack(url, { label: 'pack', signal, fetchImpl, httpError })));
    }
    return packs.get(layerId)!;
  }

  async function getRecords(layerId: SiteLayerId, asking?: Asking): Promise<InfrastructureRecord[]> {
    return (await getFeatures(layerId, asking)).flatMap((feature) => {
      const place = featureCentroid(feature);
      const properties = feature.properties ?? {};
      return place ? [normalizeInfrastructureRecord(layerId, properties.osm_id ?? feature.id, place, properties)] : [];
    });
  }

  return { getFeatures, getRecords };
}

function httpError({ status }: Response): Error {
  return new Error(status === 404 ? 'HTTP 404: the server has not fetched it yet' : `HTTP ${status}`);
}
