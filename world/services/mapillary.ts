import { haversineKm, radians } from '../../contract/geo.ts';
import { drawStreetPhoto, photoSize } from '../drawing/streetPhoto.ts';
import { encode, type Feature } from '../drawing/vectorTile.ts';
import { type TileId, xOfLongitude, yOfLatitude } from '../earth/mercator.ts';
import { allPlaces } from '../earth/places.ts';
import {
  drivesNear,
  PHOTOS_PER_DRIVE,
  photoAt,
  photosAround,
  photosOf,
  type StreetPhoto,
} from '../earth/streetPhotos.ts';
import { elevationM } from '../earth/terrain.ts';
import { refuseKey } from '../providerKey.ts';
import type { WorldService } from '../service.ts';
import { tileAt } from './tileAddress.ts';

const BAD_TOKEN = { error: { message: 'Invalid OAuth 2.0 Access Token', type: 'MLYApiException', code: 190 } };
/** The viewer asks for large pictures in squares of this size. */
const PIECE_PX = 1024;

/** Mapillary's coverage tiles, its graph as far as the photo viewer needs it, and the pictures. */
export const mapillary: WorldService = {
  name: 'mapillary',
  settings: { ZLM_MAPILLARY_GRAPH_URL: '', ZLM_MAPILLARY_TILES_URL: '/maps/vtp/mly1_public/2' },
  keys: { MAPILLARY_CLIENT_TOKEN: 'simulated' },

  async handle(request, path) {
    const { searchParams: query, origin, pathname } = new URL(request.url);
    const root = origin + pathname.slice(0, -path.length);
    if (path === '/mesh') return new Response(new Uint8Array());
    if (path === '/picture') return picture(query);

    const tile = tileAt(path, /^\/maps\/vtp\/mly1_public\/2\/(?<z>\d+)\/(?<x>\d+)\/(?<y>\d+)$/, 14);
    const token = query.get('access_token') ?? request.headers.get('authorization')?.replace('OAuth ', '') ?? null;
    const refusal = refuseKey(token, { status: tile ? 403 : 400, body: BAD_TOKEN });
    if (refusal) return refusal;
    if (tile) return new Response(encode(tile.z <= 5 ? { overview: towns(tile) } : { sequence: drives(tile) }));
    if (path === '/images') return Response.json({ data: findPhotos(query).map((photo) => record(photo, root)) });
    if (path === '/image_ids') {
      return Response.json({ data: photosOf(driveOf(query.get('sequence_id'))).map(({ id }) => ({ id: String(id) })) });
    }
    const id = /^\/(\d+)\/tiles$/.exec(path)?.[1];
    return id ? Response.json({ data: pieces(photoAt(Number(id)), query, root) }) : new Response(null, { status: 404 });
  },
};

const sequenceId = (drive: number) => drive.toString(36);
const driveOf = (id: string | null) => Number.parseInt(id ?? '', 36);

function towns({ z, x, y }: TileId): Feature[] {
  return allPlaces()
    .filter((place) => Math.floor(place.x * 2 ** z) === x && Math.floor(place.y * 2 ** z) === y)
    .slice(0, 2000)
    .map((place, index) => ({
      kind: 'point',
      paths: [[place.x * 2 ** z - x, place.y * 2 ** z - y]],
      tags: { captured_at: Date.UTC(2026 - (index % 8), 0), is_pano: index % 3 === 0 },
    }));
}

function drives(tile: TileId): Feature[] {
  const inTile = ({ lon, lat }: StreetPhoto) => [
    xOfLongitude(lon) * 2 ** tile.z - tile.x,
    yOfLatitude(lat) * 2 ** tile.z - tile.y,
  ];
  const steps = 2 ** (tile.z - 9);
  return drivesNear(tile).flatMap((drive): Feature[] => {
    const photos = Array.from({ length: steps + 1 }, (_, step) =>
      photoAt(drive * 100 + Math.round((step * (PHOTOS_PER_DRIVE - 1)) / steps)),
    );
    // Lines reach a little over the edge.
    const path = photos
      .map(inTile)
      .filter((point) => point.every((value) => value > -0.06 && value < 1.06))
      .flat();
    const tags = { id: sequenceId(drive), captured_at: photos[0]!.capturedAt, is_pano: photos[0]!.isPano };
    return path.length > 2 ? [{ kind: 'line', paths: [path], tags }] : [];
  });
}

/** The viewer's search for neighbours by cell finds nothing, which only costs it the arrows to other drives. */
function findPhotos(query: URLSearchParams): StreetPhoto[] {
  const ids = query.get('image_ids');
  if (ids) return ids.split(',').map((id) => photoAt(Number(id)));
  if (query.has('sequence_ids')) return photosOf(driveOf(query.get('sequence_ids')));
  if (!query.has('lat')) return [];
  const [lat, lon, radiusM, limit] = ['lat', 'lng', 'radius', 'limit'].map((name) => Number(query.get(name)));
  return photosAround(lat!, lon!)
    .filter((photo) => 1000 * haversineKm(lat!, lon!, photo.lat, photo.lon) <= radiusM!)
    .slice(0, limit);
}

function record(photo: StreetPhoto, root: string) {
  const { id, lat, lon, bearing, isPano } = photo;
  const geometry = { type: 'Point', coordinates: [lon, lat] };
  const altitude = elevationM(lat, lon) + 2;
  // The rotation of a level camera, as axis times angle.
  const [cos, sin] = [Math.cos(radians(bearing) / 2), Math.sin(radians(bearing) / 2)];
  const angle = (2 * Math.acos(cos * Math.SQRT1_2)) / Math.hypot(1, sin);
  return {
    id: String(id),
    sequence: sequenceId(photo.drive),
    geometry,
    computed_geometry: geometry,
    altitude,
    computed_altitude: altitude,
    compass_angle: bearing,
    computed_compass_angle: bearing,
    computed_rotation: [angle * cos, -angle * sin, angle * sin],
    captured_at: photo.capturedAt,
    is_pano: isPano,
    creator: { id: '1', username: 'street_mapper' },
    exif_orientation: 1,
    atomic_scale: 1,
    quality_score: 0.8,
    camera_type: isPano ? 'spherical' : 'perspective',
    camera_parameters: [0.85, 0, 0],
    ...photoSize(photo),
    thumb_1024_url: `${root}/picture?id=${id}`,
    thumb_2048_url: `${root}/picture?id=${id}`,
    merge_cc: 1,
    mesh: { id: String(id), url: `${root}/mesh` },
  };
}

function pieces(photo: StreetPhoto, query: URLSearchParams, root: string) {
  const z = Number(query.get('z'));
  const rows = photo.isPano ? [0] : [0, 1];
  return [0, 1].flatMap((x) => rows.map((y) => ({ x, y, z, url: `${root}/picture?id=${photo.id}&x=${x}&y=${y}` })));
}

async function picture(query: URLSearchParams): Promise<Response> {
  const photo = photoAt(Number(query.get('id')));
  const image = drawStreetPhoto(photo);
  if (query.has('x')) {
    const [left, top] = [Number(query.get('x')) * PIECE_PX, Number(query.get('y')) * PIECE_PX];
    image.extract({ left, top, width: PIECE_PX, height: Math.min(PIECE_PX, photoSize(photo).height - top) });
  }
  return new Response(new Uint8Array(await image.jpeg().toBuffer()), { headers: { 'content-type': 'image/jpeg' } });
}
