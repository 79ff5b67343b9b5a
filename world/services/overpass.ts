import { askEarth } from '../drawing/earthPainter.ts';
import { landmarks } from '../earth/landmarks.ts';
import type { MapBox, MapElement } from '../earth/mapElements.ts';
import { distanceM, type Spot } from '../earth/sphere.ts';
import type { WorldService } from '../service.ts';

/** An Overpass interpreter that understands as much of its language as this application speaks. */
export const overpass: WorldService = {
  name: 'overpass',
  settings: { ZLM_OVERPASS_URL: '/api' },

  async handle(request, path, { clock }) {
    if (path === '/api/status') return new Response('Rate limit: 2\n2 slots available now.\n');
    if (path !== '/api/interpreter') return new Response(null, { status: 404 });
    const query = new URLSearchParams(await request.text()).get('data') ?? '';
    const output = /\bout\b([^;]*);\s*$/.exec(query)?.[1];
    if (!query.startsWith('[out:json]') || output === undefined) {
      return new Response('<html><body>Error: parse error</body></html>', { status: 400 });
    }
    const elements = (await answerAreas(query)) ?? (await find(query)).map((element) => describe(element, output));
    return Response.json({
      version: 0.6,
      generator: 'Overpass API simulated',
      osm3s: { timestamp_osm_base: new Date(clock.now()).toISOString().replace(/\.\d+/, ''), copyright: 'Simulated' },
      elements,
    });
  },
};

const AREA = 3_600_000_000;

/** `is_in(lat,lon)` gives the areas round a spot, and `area(id)` one of them again with its outline. */
async function answerAreas(query: string): Promise<object[] | null> {
  const [, lat, lon] = /\bis_in\(([-\d.]+),([-\d.]+)\)/.exec(query) ?? [];
  if (lat) {
    const cities = await askEarth('citiesAt', { lat: Number(lat), lon: Number(lon) });
    for (const city of cities) lastAreas.set(AREA + city.id, city);
    return cities.map(({ id, tags }) => ({ type: 'area', id: AREA + id, tags }));
  }
  const area = /\barea\((\d+)\)/.exec(query)?.[1];
  if (!area) return null;
  const city = lastAreas.get(Number(area));
  return city ? [describe(city, 'geom')] : [];
}
const lastAreas = new Map<number, MapElement>();

interface Statement {
  readonly types: readonly string[];
  readonly tests: readonly ((tags: MapElement['tags']) => boolean)[];
  readonly box: MapBox;
  readonly circle?: { readonly centre: Spot; readonly radiusM: number };
  readonly buildings: boolean;
}

async function find(query: string): Promise<MapElement[]> {
  const worldwide = [...query.matchAll(/\bnwr((?:\["[^\]]*\])+);/g)].map(([, filters]) => testsOf(filters!));
  if (worldwide.length > 0)
    return landmarks().filter(({ tags }) => worldwide.some((tests) => tests.every((test) => test(tags))));
  const found = new Map<string, MapElement>();
  const boxes = new Map<string, Promise<MapElement[]>>();
  for (const { types, tests, box, circle, buildings } of readStatements(query)) {
    const question = { box, buildings };
    const key = JSON.stringify(question);
    if (!boxes.has(key)) boxes.set(key, askEarth('mapElementsIn', question));
    for (const element of await boxes.get(key)!) {
      const isNear = !circle || element.points.some((point) => distanceM(circle.centre, point) <= circle.radiusM);
      const isWanted = types.includes(element.type) && isNear && tests.every((test) => test(element.tags));
      if (isWanted) found.set(`${element.type}${element.id}`, element);
    }
  }
  return [...found.values()];
}

const TYPES: Readonly<Record<string, readonly string[]>> = { nwr: ['node', 'way', 'relation'], rel: ['relation'] };

function readStatements(query: string): Statement[] {
  const statements = query.matchAll(/\b(node|way|relation|rel|nwr)((?:\([^()]*\)|\["(?:[^"]|"[^\]])*"\])+)/g);
  return [...statements].flatMap(([, type, filters]): Statement[] => {
    const place = readPlace(/\(([^()]*)\)(?=\[|$)/.exec(filters!)?.[1] ?? '');
    if (!place) return [];
    return [
      {
        types: TYPES[type!] ?? [type!],
        tests: testsOf(filters!),
        buildings: filters!.includes('["building"'),
        ...place,
      },
    ];
  });
}

function testsOf(filters: string): Statement['tests'] {
  const tests = filters.matchAll(/\["([^"]+)"(?:(=|~|!=|!~)"([^"]*)")?(?:,i)?\]/g);
  return [...tests].map(([, key, operator, value]) => testOf(key!, operator, value ?? ''));
}

function testOf(key: string, operator: string | undefined, value: string): Statement['tests'][number] {
  if (operator === '=') return (tags) => tags[key] === value;
  if (operator === '!=') return (tags) => tags[key] !== value;
  if (!operator) return (tags) => key in tags;
  const pattern = new RegExp(value);
  return (tags) => pattern.test(tags[key] ?? '') === (operator === '~');
}

/** `around:metres,lat,lon` or `south,west,north,east`. */
function readPlace(text: string): Pick<Statement, 'box' | 'circle'> | null {
  const numbers = text.replace('around:', '').split(',').map(Number);
  if (numbers.some(Number.isNaN)) return null;
  const [a = 0, b = 0, c = 0, d = 0] = numbers;
  if (!text.startsWith('around:'))
    return numbers.length === 4 ? { box: { south: a, west: b, north: c, east: d } } : null;
  const north = a / 111_195;
  const east = north / Math.max(0.01, Math.cos((b * Math.PI) / 180));
  const box = { south: b - north, west: c - east, north: b + north, east: c + east };
  return { box, circle: { centre: { lat: b, lon: c }, radiusM: a } };
}

function describe({ type, id, tags, points }: MapElement, output: string): object {
  const [lats, lons] = [points.map(({ lat }) => lat), points.map(({ lon }) => lon)];
  const common = { type, id, tags };
  if (type === 'node') return { ...common, ...points[0] };
  const bounds = {
    minlat: Math.min(...lats),
    minlon: Math.min(...lons),
    maxlat: Math.max(...lats),
    maxlon: Math.max(...lons),
  };
  const center = { lat: (bounds.minlat + bounds.maxlat) / 2, lon: (bounds.minlon + bounds.maxlon) / 2 };
  const shape =
    type === 'way' ? { geometry: points } : { members: [{ type: 'way', ref: id, role: 'outer', geometry: points }] };
  // Of `center` and `geom` only the last one counts.
  const form = output.match(/center|geom|bb/g)?.at(-1);
  return {
    ...common,
    ...(form === 'center' && { center }),
    ...(form === 'bb' && { bounds }),
    ...(form === 'geom' && { bounds, ...shape }),
  };
}
