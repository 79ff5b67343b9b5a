import { CAMERA_ADDRESSES, type CameraAddressName } from '../../../server/feeds/cameras/addresses.ts';
import { refuseKey } from '../../providerKey.ts';
import type { WorldService } from '../../service.ts';
import { stillOf, streamAt } from './cameraMedia.ts';
import { type Site, sitesAround } from './cameraSites.ts';

/** Answers a path of its own with JSON or text; undefined leaves it to the pictures and streams. */
type Lists = (path: string, query: URLSearchParams, nowMs: number, caller: string) => unknown;

/** The lists name the operator's real hosts, as the real ones do; the server's settings lead those here. */
function operator(name: string, hosts: readonly CameraAddressName[], lists: Lists): WorldService {
  return {
    name,
    settings: Object.fromEntries(hosts.map((host) => [CAMERA_ADDRESSES[host].setting, ''])),
    async handle(request, path, { clock }) {
      const caller = request.headers.get('user-agent') ?? '';
      const list = await lists(path, new URL(request.url).searchParams, clock.now(), caller);
      if (list) return typeof list === 'string' ? new Response(list) : Response.json(list);
      return (await streamAt(path, clock.now())) ?? picture(`${name} ${path.split('/').at(-1)}`, clock.now());
    },
  };
}

async function picture(name: string, nowMs: number): Promise<Response> {
  return new Response(await stillOf(name, nowMs), { headers: { 'content-type': 'image/jpeg' } });
}

const url = (host: CameraAddressName, path: string) => `${CAMERA_ADDRESSES[host].url}/${path}`;
const point = ({ lat, lon }: Site) => ({ type: 'Point', coordinates: [lon, lat] });
const features = (sites: Site[], properties: (site: Site) => object) => ({
  type: 'FeatureCollection',
  features: sites.map((site) => ({ type: 'Feature', geometry: point(site), properties: properties(site) })),
});

const austin: Lists = (path) =>
  path === '/resource/b4k4-adkb.json' &&
  sitesAround(30.2672, -97.7431, 50).map((site) => ({
    camera_id: String(site.id),
    location_name: ` ${site.name.toUpperCase()}`,
    camera_status: site.works ? 'TURNED_ON' : 'REMOVED',
    screenshot_address: url('austinPictures', `image/${site.id}.jpg`),
    location: point(site),
  }));

const txdot: Lists = async (path, query, nowMs) => {
  if (path.endsWith('/GetCctvSnapshotByIcdId')) {
    return { snippet: Buffer.from(await stillOf(query.get('icdId') ?? '', nowMs)).toString('base64') };
  }
  const cameras = (query.get('districtCode') === 'DAL' ? sitesAround(32.7767, -96.797, 12) : []).map((site) => ({
    icd_Id: `IH35 @ ${site.name}`,
    name: site.name,
    latitude: site.lat,
    longitude: site.lon,
    hasSnapshot: true,
    statusDescription: site.works ? 'Device Online' : 'Device Offline',
  }));
  return { roadwayCctvStatuses: { IH35: cameras } };
};

const deldot: Lists = (path) =>
  path === '/json/videocamera.json' && {
    videoCameras: sitesAround(39.7447, -75.5684, 12).map(({ id, name, lat, lon, works }) => ({
      ...{ id: `NCAM00${id}`, title: name, lat, lon, enabled: true, status: works ? 'Active' : 'Unavailable' },
      urls: { m3u8s: url('deldotVideo', `live/NCAM00${id}.stream/playlist.m3u8`) },
    })),
  };

/** The real ones are all live streams. Here, one is a film and one a stream of pictures. */
const CALTRANS_VIDEO = (id: number) =>
  id === 6 ? 'D7/6.mp4' : id === 12 ? 'D7/12.mjpg' : `D7/${id}.stream/playlist.m3u8`;

const caltrans: Lists = (path) =>
  path.endsWith('.json') && {
    data: (path.endsWith('D07.json') ? sitesAround(34.0522, -118.2437, 20) : []).map((site) => ({
      cctv: {
        index: String(site.id),
        location: {
          locationName: `${site.name} - Looking ${site.looks}`,
          nearbyPlace: 'Los Angeles',
          ...{ latitude: String(site.lat), longitude: String(site.lon), elevation: '300', direction: 'Median' },
        },
        inService: site.works ? 'true' : 'Not Reported',
        imageData: {
          streamingVideoURL: site.id % 3 ? '' : `${url('caltransVideo', CALTRANS_VIDEO(site.id))} `,
          // The live pictures are all that their camera has.
          static: { currentImageURL: site.id === 12 ? '' : url('caltrans', `data/d7/cctv/image/${site.id}.jpg`) },
        },
      },
    })),
  };

const tfl: Lists = (path) =>
  path === '/Place/Type/JamCam' &&
  sitesAround(51.5074, -0.1278, 40).map(({ id, name, lat, lon, looks, works }) => ({
    ...{ id: `JamCams_00001.0${id}`, commonName: name, lat, lon },
    additionalProperties: [
      { key: 'available', value: String(works) },
      { key: 'imageUrl', value: url('tflPictures', `00001.0${id}.jpg`) },
      { key: 'view', value: id % 2 ? looks : 'Home' },
    ],
  }));

const ontario: Lists = (path, query) =>
  path === '/api/v2/get/cameras' &&
  query.get('key') === 'simulated' &&
  sitesAround(43.72, -79.4, 10).map(({ id, name, lat, lon, looks, works }) => ({
    ...{ Id: id, Roadway: 'Highway 401', Direction: 'Unknown', Latitude: lat, Longitude: lon, Location: name },
    Views: [{ Id: 800 + id, Status: works ? 'Enabled' : 'Disabled', Description: `Looking ${looks}` }],
  }));

const fintraffic: Lists = (path) =>
  path === '/api/weathercam/v1/stations' &&
  features(sitesAround(61.4978, 23.761, 6), ({ id, name }) => ({
    ...{ id: `C0150${id}`, name: name.replaceAll(' ', '_'), collectionStatus: 'GATHERING' },
    presets: ['01', '02', '09'].map((view) => ({ id: `C0150${id}${view}`, inCollection: view !== '09' })),
  }));

const calgary: Lists = (path) =>
  path === '/resource/k7p9-kppz.json' &&
  sitesAround(51.0447, -114.0719, 10).map((site) => ({
    camera_url: { url: url('calgaryPictures', `loc${site.id}.jpg`).replace('https', 'http') },
    camera_location: site.name,
    point: point(site),
  }));

const vegvesen: Lists = (path) =>
  path.endsWith('/items') &&
  features(sitesAround(60.7945, 11.068, 10), ({ id, name }) => ({
    ...{ cameraId: `0329${id}_1`, description: name, roadNumber: 'E6' },
    'status.stillImageAvailability': 'videoOrImagesAvailable',
    stillImageUrl: url('vegvesenPictures', `api/images/0329${id}_1`),
    ...(id % 2 && { videoEncodingStandard: 'hls', videoUrl: url('vegvesenVideo', `public/${id}/manifest.m3u8`) }),
  }));

const driveBc: Lists = (path) =>
  path === '/api/webcams/' &&
  sitesAround(49.22, -122.95, 10).map((site) => ({
    ...{ id: site.id, name: site.name, orientation: site.looks[0], is_on: site.works },
    location: point(site),
  }));

const nsw: Lists = (path, _query, _nowMs, caller) => {
  if (path !== '/cameras/traffic-cam.json') return !caller.startsWith('Mozilla/') && '<html>For browsers only</html>';
  return features(sitesAround(-33.85, 151.05, 10), ({ id, name }) => ({
    ...{ region: 'SYD_MET', title: name, direction: 'N-E' },
    href: url('nswPictures', `livetraffic-webcams/cameras/road_${id}.jpeg`),
  }));
};

const tarktee: Lists = (path, _, nowMs) => {
  if (!path.includes('/datex/')) return undefined;
  const rows = sitesAround(58.378, 26.729, 8).map(({ id, name, lat, lon }) =>
    path.endsWith('Locations')
      ? `<predefinedLocation id="${id}" version="1"><predefinedLocationName><values><value lang="et">${name}</value>
        </values></predefinedLocationName><latitude>${lat}</latitude><longitude>${lon}</longitude></predefinedLocation>`
      : `<trafficView id="v${id}"><linearPredefinedLocationReference id="${id}" version="1"/><urlLink><urlLinkAddress>
        ${url('tarktee', `images/${id}_${Math.floor(nowMs / 600_000)}.jpg`)}</urlLinkAddress></urlLink></trafficView>`,
  );
  return `<?xml version="1.0"?><d2LogicalModel>${rows.join('')}</d2LogicalModel>`;
};

const streetView: WorldService = {
  name: 'street-view',
  settings: { [CAMERA_ADDRESSES.streetView.setting]: '/streetview' },
  handle: (request) =>
    refuseKey(new URL(request.url).searchParams.get('key'), {
      status: 403,
      body: 'The provided API key is invalid.',
    }) ?? picture('Street View', 0),
};

/** One stand-in for each operator of public cameras, so that each can fail by itself. */
export const CAMERA_OPERATORS: readonly WorldService[] = [
  operator('austin', ['austinCameras', 'austinPictures'], austin),
  operator('txdot', ['txdot'], txdot),
  operator('deldot', ['deldotCameras', 'deldotVideo'], deldot),
  operator('caltrans', ['caltrans', 'caltransVideo'], caltrans),
  operator('tfl', ['tflCameras', 'tflPictures'], tfl),
  { ...operator('ontario', ['ontario511'], ontario), keys: { ZLM_ONTARIO_511_KEY: 'simulated' } },
  operator('fintraffic', ['fintrafficCameras', 'fintrafficPictures'], fintraffic),
  operator('calgary', ['calgaryCameras', 'calgaryPictures'], calgary),
  operator('vegvesen', ['vegvesenCameras', 'vegvesenPictures', 'vegvesenVideo'], vegvesen),
  operator('drivebc', ['driveBc'], driveBc),
  operator('nsw', ['nswCameras', 'nswPictures'], nsw),
  operator('tarktee', ['tarktee'], tarktee),
  streetView,
];
