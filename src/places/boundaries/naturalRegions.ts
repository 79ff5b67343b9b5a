import type { PlainRingPack } from '../../../contract/boundaryPacks.ts';
import { haversineKm } from '../../../contract/geo.ts';
import { type LonLatRing, pointInLonLatRing, ringAreaKm2 } from '../../../contract/rings.ts';
import { singleFlight } from '../../lib/singleFlight.ts';
import { foldName } from '../names.ts';
import { boxOfRings } from './adminGeometry.ts';
import type { LoadPack } from './packLoader.ts';

export interface NaturalRegion {
  readonly name: string;
  /** Island, Range/mtn, ocean … */
  readonly featurecla: string;
  readonly kind: 'natural' | 'marine';
  readonly polygons: readonly LonLatRing[];
  readonly areaKm2: number;
  readonly bboxDiagonalKm: number;
}

/** What people say, and how the packs write it. */
const NATURAL_REGION_ALIASES = new Map(
  Object.entries({
    rockies: 'rocky mountains',
    himalaya: 'himalayas',
    'alps mountains': 'alps',
    'sahara desert': 'sahara',
    gobi: 'gobi desert',
    kalahari: 'kalahari desert',
    atacama: 'desierto de atacama',
    'atacama desert': 'desierto de atacama',
    'tibetan plateau': 'plateau of tibet',
    'tibet plateau': 'plateau of tibet',
    appalachians: 'appalachian mts',
    'appalachian mountains': 'appalachian mts',
    caucasus: 'caucasus mts',
    'caucasus mountains': 'caucasus mts',
    balkans: 'balkan pen',
    'balkan peninsula': 'balkan pen',
    'andes mountains': 'andes',
    urals: 'ural mountains',
    'pyrenees mountains': 'pyrenees',
    'arabian gulf': 'persian gulf',
    'gulf of arabia': 'persian gulf',
    mediterranean: 'mediterranean sea',
    caribbean: 'caribbean sea',
    baja: 'baja california',
    yucatan: 'pen de yucatan',
    'yucatan peninsula': 'pen de yucatan',
    kamchatka: 'kamchatka peninsula',
    'sierra nevada mountains': 'sierra nevada',
  }),
);

/** Finds ranges, deserts, islands and seas. */
export function createNaturalRegions(load: LoadPack) {
  const index = singleFlight(async () => {
    const [natural, marine] = (await Promise.all([load('regions'), load('marine')])) as PlainRingPack[];
    const byKey = new Map<string, NaturalRegion[]>();
    addRegions(byKey, 'natural', natural!);
    addRegions(byKey, 'marine', marine!);
    for (const regions of byKey.values()) regions.sort((a, b) => b.areaKm2 - a.areaKm2);
    return byKey;
  });

  async function regionsNamed(name: string): Promise<NaturalRegion[]> {
    const key = naturalRegionKey(name);
    if (!key) return [];
    const byKey = await index();
    const meant = NATURAL_REGION_ALIASES.get(key) ?? key;
    return [key, meant, ...variantsOf(meant)].flatMap((each) => byKey.get(each) ?? []);
  }

  return {
    lookupNaturalRegion: async (name: string): Promise<NaturalRegion | null> => (await regionsNamed(name))[0] ?? null,

    /** The part of a region of this name that contains the point. */
    async naturalRegionRingAt(name: string, lat: number, lon: number) {
      for (const region of await regionsNamed(name)) {
        const ring = region.polygons.find((each) => pointInLonLatRing(lon, lat, each));
        if (ring) return { ...region, ring };
      }
      return null;
    },
  };
}

function naturalRegionKey(text: string): string {
  return foldName(text).replace(/^the /, '');
}

function addRegions(
  byKey: Map<string, NaturalRegion[]>,
  kind: NaturalRegion['kind'],
  { features = [] }: PlainRingPack,
): void {
  for (const { name, namealt = '', featurecla = '', polygons } of features) {
    if (polygons.length === 0) continue;
    const [west, south, east, north] = boxOfRings(polygons);
    const areaKm2 = polygons.reduce((sum, ring) => sum + ringAreaKm2(ring), 0);
    const region = { name, featurecla, kind, polygons, areaKm2, bboxDiagonalKm: haversineKm(south, west, north, east) };
    for (const key of new Set([name, namealt].map(naturalRegionKey))) {
      if (key) byKey.set(key, [...(byKey.get(key) ?? []), region]);
    }
  }
}

function variantsOf(key: string): string[] {
  const [, stem = '', word] = /^(.+) (\w+)$/.exec(key) ?? [];
  const desert = `${key} desert`;
  if (word === 'mountains') return [`${stem} mts`, stem, desert];
  if (word === 'mts') return [`${stem} mountains`, stem, desert];
  if (word === 'desert') return [stem];
  if (word === 'peninsula') return [desert, `${stem} pen`];
  if (word === 'pen') return [desert, `${stem} peninsula`];
  return word === 'range' ? [desert, stem] : [desert];
}
