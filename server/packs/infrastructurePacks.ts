import { INFRASTRUCTURE_PACK_URLS } from '../../contract/infrastructurePacks.ts';
import type { FeedServices } from '../feeds/feed.ts';
import { inWorker } from '../workers/inWorker.ts';
import { download, type OutsidePack } from './fetchPacks.ts';
import type * as infrastructurePacksWork from './infrastructurePacksWork.ts';

const QUERY_LIMIT_S = 900;

const work = inWorker<typeof infrastructurePacksWork>(new URL('./infrastructurePacksWork.ts', import.meta.url));

export const datacentersPack: OutsidePack = {
  file: 'datacenters.geojsonl',
  title: 'datacenters',
  address: INFRASTRUCTURE_PACK_URLS.datacenters,
  make: async (services) =>
    work('siteLines', await askWorldwide(services, '["telecom"="data_center"]', '["building"="data_center"]')),
};

export const damsPack: OutsidePack = {
  file: 'dams.geojsonl',
  title: 'dams',
  address: INFRASTRUCTURE_PACK_URLS.dams,
  make: async (services) =>
    work(
      'siteLines',
      await askWorldwide(
        services,
        '["waterway"="dam"]["wikidata"]["name"]',
        '["plant:source"="hydro"]["wikidata"]["name"]',
      ),
    ),
};

export const militaryNamesPack: OutsidePack = {
  file: 'names.json',
  title: 'the names of military sites',
  address: INFRASTRUCTURE_PACK_URLS.names,
  make: async (services) => work('namesPackText', await askWorldwide(services, '["landuse"="military"]["name"]')),
};

/** Their owner sells them, so they are fetched only when the user asks, and has read this. */
export const CABLE_TERMS = `The map of submarine cables belongs to TeleGeography, who sell the data by annual licence.
Their site offers CC BY-SA 4.0 only for references and screenshots; an older edition was given under CC BY-NC-SA 3.0.
Read https://www.submarinecablemap.com/ and judge whether your use is allowed. Don't pass the files on.`;

export const CABLE_PACKS: readonly OutsidePack[] = [
  cablePack('cable', 'submarine cables', INFRASTRUCTURE_PACK_URLS.cables),
  cablePack('landing-point', 'where cables land', INFRASTRUCTURE_PACK_URLS.landingPoints),
];

function cablePack(name: string, title: string, address: string): OutsidePack {
  const file = `${name}-geo.json`;
  return {
    file,
    title,
    address,
    onRequest: 'cables',
    async make(services) {
      const bytes = await download(services, services.settings.addresses.submarineCables, `/${name}/${file}`);
      if (!(JSON.parse(new TextDecoder().decode(bytes)).features?.length > 0))
        throw new Error('The source holds no features.');
      return bytes;
    },
  };
}

/** Takes one of the two places at Overpass, so the user's own queries go on; a refusal here doesn't pause them. */
async function askWorldwide({ settings, upstream, signal }: FeedServices, ...tests: string[]): Promise<Uint8Array> {
  if (!settings.addresses.overpass) throw new Error('This server has no Overpass address.');
  const data = `[out:json][timeout:${QUERY_LIMIT_S}];(${tests.map((test) => `nwr${test};`).join('')});out tags bb;`;
  const { bytes } = await upstream.fetch({
    url: `${settings.addresses.overpass}/interpreter`,
    headers: { 'content-type': 'application/x-www-form-urlencoded' },
    body: new URLSearchParams({ data }).toString(),
    timeLimitMs: (QUERY_LIMIT_S + 30) * 1_000,
    maxBytes: 128 * 1024 ** 2,
    pauseAfter: () => 0,
    signal,
  });
  return bytes;
}
