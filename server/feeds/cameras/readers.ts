import { METRES_PER_FOOT } from '../../../contract/units.ts';
import { CAMERA_ADDRESSES } from './addresses.ts';

/** One camera as its operator lists it. Nothing is checked yet: a bad entry is dropped later, and costs only itself. */
export interface ListedCamera {
  readonly key: unknown;
  readonly name: unknown;
  readonly lat: unknown;
  readonly lon: unknown;
  readonly place?: unknown;
  readonly headingDeg?: number;
  readonly groundElevationM?: number;
  readonly still?: unknown;
  /** A live stream or a film. */
  readonly video?: unknown;
}

/** Follows a path into unchecked JSON; undefined where it ends early. */
function at(value: unknown, ...path: (string | number)[]): unknown {
  return path.reduce((inner, key) => (inner as Record<string, unknown> | null | undefined)?.[key], value);
}

export const text = (value: unknown) =>
  typeof value === 'string' || typeof value === 'number' ? String(value).replace(/\s+/g, ' ').trim() : '';

/** Null and empty text are no numbers. */
export const numberOf = (value: unknown) => (text(value) === '' ? Number.NaN : Number(value));

export function readAustin(json: unknown): ListedCamera[] {
  return list(json)
    .filter((row) => at(row, 'camera_status') === 'TURNED_ON')
    .map((row) => ({
      key: at(row, 'camera_id'),
      name: at(row, 'location_name'),
      ...point(at(row, 'location')),
      still: at(row, 'screenshot_address'),
    }));
}

export function readTxdot(json: unknown, district: string): ListedCamera[] {
  return list(Object.values(at(json, 'roadwayCctvStatuses') as object).flat())
    .filter((row) => at(row, 'hasSnapshot') !== false && !/offline|error/i.test(text(at(row, 'statusDescription'))))
    .map((row) => {
      const key = at(row, 'icd_Id');
      const query = `icdId=${encodeURIComponent(String(key))}&districtCode=${district}`;
      return {
        key,
        name: at(row, 'name') || key,
        lat: at(row, 'latitude'),
        lon: at(row, 'longitude'),
        still: `${CAMERA_ADDRESSES.txdot.url}/its/DistrictIts/GetCctvSnapshotByIcdId?${query}`,
      };
    });
}

export function readDeldot(json: unknown): ListedCamera[] {
  return list(at(json, 'videoCameras'))
    .filter((row) => at(row, 'enabled') === true && at(row, 'status') === 'Active')
    .map((row) => ({
      key: at(row, 'id'),
      name: at(row, 'title'),
      lat: at(row, 'lat'),
      lon: at(row, 'lon'),
      video: at(row, 'urls', 'm3u8s'),
    }));
}

export function readCaltrans(json: unknown): ListedCamera[] {
  return list(at(json, 'data'))
    .map((row) => at(row, 'cctv'))
    .filter((row) => at(row, 'inService') === 'true')
    .map((row) => {
      const location = (name: string) => at(row, 'location', name);
      return {
        key: at(row, 'index'),
        name: location('locationName'),
        place: location('nearbyPlace'),
        lat: location('latitude'),
        lon: location('longitude'),
        // `direction` is the carriageway's, not the view's.
        headingDeg: headingIn(location('locationName')),
        groundElevationM: Math.round(numberOf(location('elevation')) * METRES_PER_FOOT),
        still: at(row, 'imageData', 'static', 'currentImageURL'),
        video: at(row, 'imageData', 'streamingVideoURL'),
      };
    });
}

export function readTfl(json: unknown): ListedCamera[] {
  return list(json).flatMap((row) => {
    const properties = inner(at(row, 'additionalProperties'));
    const property = (name: string) =>
      at(
        properties.find((each) => at(each, 'key') === name),
        'value',
      );
    if (property('available') === 'false') return [];
    return {
      key: text(at(row, 'id')).replace('JamCams_', ''),
      name: at(row, 'commonName'),
      lat: at(row, 'lat'),
      lon: at(row, 'lon'),
      headingDeg: headingIn(property('view')),
      still: property('imageUrl'),
    };
  });
}

export function readOntario(json: unknown): ListedCamera[] {
  return list(json).flatMap((row) =>
    inner(at(row, 'Views'))
      .filter((view) => at(view, 'Status') === 'Enabled')
      .map((view) => ({
        key: at(view, 'Id'),
        name: joined(at(row, 'Location') || at(row, 'Roadway'), at(view, 'Description')),
        lat: at(row, 'Latitude'),
        lon: at(row, 'Longitude'),
        headingDeg: headingIn(at(view, 'Description')),
        // The list's own `Url` has been seen to name a staging host.
        still: `${CAMERA_ADDRESSES.ontario511.url}/map/Cctv/${encodeURIComponent(text(at(view, 'Id')))}`,
      })),
  );
}

export function readFintraffic(json: unknown): ListedCamera[] {
  return list(at(json, 'features'))
    .filter((station) => at(station, 'properties', 'collectionStatus') === 'GATHERING')
    .flatMap((station) =>
      inner(at(station, 'properties', 'presets'))
        .filter((preset) => at(preset, 'inCollection') === true)
        .map((preset) => text(at(preset, 'id')))
        .map((key) => ({
          key,
          name: joined(text(at(station, 'properties', 'name')).replaceAll('_', ' '), key.slice(-2)),
          ...point(at(station, 'geometry')),
          still: `${CAMERA_ADDRESSES.fintrafficPictures.url}/${encodeURIComponent(key)}.jpg`,
        })),
    );
}

export function readCalgary(json: unknown): ListedCamera[] {
  return list(json).map((row) => {
    const still = text(at(row, 'camera_url', 'url'));
    return { key: fileName(still), name: at(row, 'camera_location'), ...point(at(row, 'point')), still };
  });
}

export function readVegvesen(json: unknown): ListedCamera[] {
  return list(at(json, 'features')).flatMap((feature) => {
    const property = (name: string) => at(feature, 'properties', name);
    if (/unavailable|blanked/i.test(text(property('status.stillImageAvailability')))) return [];
    return {
      key: property('cameraId'),
      name: joined(property('roadNumber'), property('description'), property('orientationDescription')),
      ...point(at(feature, 'geometry')),
      still: property('stillImageUrl'),
      video: property('videoEncodingStandard') === 'hls' ? property('videoUrl') : undefined,
    };
  });
}

export function readDriveBc(json: unknown): ListedCamera[] {
  return list(json)
    .filter((row) => at(row, 'is_on') === true)
    .map((row) => ({
      key: at(row, 'id'),
      name: at(row, 'name'),
      ...point(at(row, 'location')),
      headingDeg: headingIn(at(row, 'orientation')),
      still: `${CAMERA_ADDRESSES.driveBc.url}/images/${encodeURIComponent(text(at(row, 'id')))}.jpg`,
    }));
}

export function readNsw(json: unknown): ListedCamera[] {
  return list(at(json, 'features')).map((feature) => {
    const still = text(at(feature, 'properties', 'href'));
    return {
      key: fileName(still),
      name: at(feature, 'properties', 'title'),
      ...point(at(feature, 'geometry')),
      headingDeg: headingIn(at(feature, 'properties', 'direction')),
      still,
    };
  });
}

/** Two DATEX II documents: the places, and the latest picture of each. */
export function readTarktee(locationsXml: string, imagesXml: string): ListedCamera[] {
  const pictures = new Map(
    elements(imagesXml, 'trafficView').map((view) => [
      /linearPredefinedLocationReference\b[^>]*\bid="([^"]*)"/.exec(view)?.[1],
      content(view, 'urlLinkAddress'),
    ]),
  );
  const locations = elements(locationsXml, 'predefinedLocation');
  if (locations.length === 0) throw new Error('No camera locations');
  return locations.map((location) => {
    const key = /^[^>]*\bid="([^"]*)"/.exec(location)?.[1];
    const [lat, lon] = [content(location, 'latitude'), content(location, 'longitude')];
    return { key, name: content(location, 'value'), lat, lon, still: pictures.get(key) };
  });
}

const COMPASS = ['n', 'ne', 'e', 'se', 's', 'sw', 'w', 'nw'];

/** The view's direction, where the text is a compass point or says "looking east" or "facing north". */
export function headingIn(value: unknown): number | undefined {
  const words = text(value).toLowerCase();
  const said = /\b(?:looking|facing) ((?:north|south)?[ -]?(?:east|west)|north|south)\b/.exec(words)?.[1] ?? words;
  const index = COMPASS.indexOf(said.replace(/(n)orth|(s)outh|(e)ast|(w)est|[ -]/g, '$1$2$3$4'));
  return index < 0 ? undefined : index * 45;
}

/** The list itself must be there, or the operator has sent something else. */
function list(value: unknown): unknown[] {
  if (!Array.isArray(value)) throw new Error('Expected a list of cameras');
  return value;
}

const inner = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
const point = (geometry: unknown) => ({ lon: at(geometry, 'coordinates', 0), lat: at(geometry, 'coordinates', 1) });
const joined = (...parts: unknown[]) => parts.map(text).filter(Boolean).join(' · ');
const fileName = (address: string) => /^(.+)\.\w+$/.exec(address.split('?', 1)[0]!.split('/').at(-1)!)?.[1];

/** Each element of this name, from its attributes to its end tag, whatever its namespace. */
function elements(xml: string, name: string): string[] {
  const [, ...rest] = xml.split(new RegExp(`<(?:\\w+:)?${name}(?=[\\s>])`));
  return rest.map((part) => part.split(new RegExp(`</(?:\\w+:)?${name}>`))[0]!);
}

const ENTITIES: Readonly<Record<string, string>> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" };

function content(xml: string, name: string): string | undefined {
  const [element] = elements(xml, name);
  return element?.slice(element.indexOf('>') + 1).replace(/&(\w+);/g, (whole, entity) => ENTITIES[entity] ?? whole);
}
