import { inWorker } from '../workers/inWorker.ts';
import type * as boundaryPacksWork from './boundaryPacksWork.ts';
import { download, type OutsidePack } from './fetchPacks.ts';

const work = inWorker<typeof boundaryPacksWork>(new URL('./boundaryPacksWork.ts', import.meta.url));

export const marinePack = naturalEarthPack('marine.json', 'seas', 'ne_10m_geography_marine_polys');
export const regionsPack = naturalEarthPack('regions.json', 'physical regions', 'ne_10m_geography_regions_polys');

export const sanFranciscoPack: OutsidePack = {
  file: 'san-francisco.json',
  title: "San Francisco's neighbourhoods",
  async make(services) {
    const bytes = await download(services, services.settings.addresses.dataSf, '/j2bu-swwd.geojson');
    return work('neighbourhoodPackText', bytes);
  },
};

function naturalEarthPack(file: string, title: string, source: string): OutsidePack {
  return {
    file,
    title,
    async make(services) {
      const [base, path] = [services.settings.addresses.naturalEarth, `/${source}.geojson`];
      return work('plainRingPackText', await download(services, base, path), base + path);
    },
  };
}
