import * as v from 'valibot';
import { INFRASTRUCTURE_PACK_URLS } from '../../../../contract/infrastructurePacks.ts';
import { lenient } from '../../../../contract/schemas.ts';
import { goodRows } from '../../../app/sources/fetchJson.ts';
import { readPack } from '../readPack.ts';

const Place = v.tuple([v.number(), v.pipe(v.number(), v.minValue(-90), v.maxValue(90))]);
const Id = lenient(v.union([v.string(), v.number()]));

const Feature = v.object({
  id: Id,
  properties: v.nullish(
    v.object({
      id: Id,
      name: lenient(v.string()),
      color: lenient(v.string()),
      /** Where its label stands. */
      coordinates: lenient(Place),
      /** The site isn't decided yet. */
      is_tbd: lenient(v.boolean()),
    }),
    {},
  ),
  geometry: v.variant('type', [
    v.object({ type: v.literal('Point'), coordinates: Place }),
    v.object({ type: v.literal('LineString'), coordinates: v.array(Place) }),
    v.object({ type: v.literal('MultiLineString'), coordinates: v.array(v.array(Place)) }),
  ]),
});

const Collection = v.object({ sample: lenient(v.boolean()), features: goodRows(Feature) });

export type CableFeature = v.InferOutput<typeof Feature>;
export type CableCollection = v.InferOutput<typeof Collection>;

export interface CablePacks {
  readonly cables: CableCollection;
  readonly landingPoints: CableCollection;
  /** Whose data it is. */
  readonly label: string;
}

const CABLE_OWNER = 'TeleGeography';
const CABLE_SAMPLE = 'Sample · computed routes';

export type CablesSource = ReturnType<typeof createCablesSource>;

/** Submarine cables and where they land: the sample that comes with the page, until the user fetches the real ones. */
export function createCablesSource({ fetchImpl }: { fetchImpl?: typeof fetch } = {}) {
  async function read(url: string, signal?: AbortSignal | null): Promise<CableCollection> {
    const httpError = ({ status }: Response) => new Error(`HTTP ${status} for ${url}`);
    const text = await readPack(url, { label: 'Cables', signal, fetchImpl, httpError });
    const collection = v.safeParse(v.pipe(v.string(), v.parseJson(), Collection), text);
    if (collection.success) return collection.output;
    throw new TypeError('A cable source must return cables and landingPoints GeoJSON collections');
  }

  return {
    async fetch(signal?: AbortSignal | null): Promise<CablePacks> {
      const [cables, landingPoints] = await Promise.all([
        read(INFRASTRUCTURE_PACK_URLS.cables, signal),
        read(INFRASTRUCTURE_PACK_URLS.landingPoints, signal),
      ]);
      return { cables, landingPoints, label: cables.sample ? CABLE_SAMPLE : CABLE_OWNER };
    },
  };
}
