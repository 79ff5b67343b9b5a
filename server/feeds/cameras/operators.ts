import { MINUTE_MS, SECOND_MS } from '../../upstream/upstream.ts';
import type { CameraAddressName } from './addresses.ts';
import * as readers from './readers.ts';

/** One operator of public cameras. A new one is a row here, a reader, and its addresses. */
export interface Operator {
  /** Begins the ids of its cameras. */
  readonly pack: string;
  /** The page knows some operators' pace by this name. */
  readonly provider: string;
  readonly city: string;
  readonly cityId?: string;
  readonly license?: string;
  readonly credit?: string;
  readonly listHost: CameraAddressName;
  /** Where the list is published in districts: each is asked for by itself. */
  readonly districts?: readonly string[];
  /** The documents that make up one list. */
  listPaths(district: string): readonly string[];
  /** The setting that holds a key for the list, and the query name to send it under. */
  readonly key?: { readonly setting: string; readonly name: string; readonly isNeeded: boolean };
  readonly headers?: Readonly<Record<string, string>>;
  /** It sends its pictures to browsers only, so it gets the user agent of the one that we ask for. */
  readonly asksForBrowser?: boolean;
  readonly listFreshMs?: number;
  /** Now and then most of a list is missing from it. */
  readonly comesShort?: boolean;
  read(documents: readonly string[], district: string): readers.ListedCamera[];
  /** The only places that its pictures and streams may come from. */
  readonly mediaHosts: readonly CameraAddressName[];
  readonly stillFreshMs?: number;
  /** For a picture that comes inside another format. */
  unwrapStill?(bytes: Uint8Array): Uint8Array;
}

const fromJson =
  (read: (json: unknown, district: string) => readers.ListedCamera[]): Operator['read'] =>
  ([document], district) =>
    read(JSON.parse(document!), district);

const TEXAS_DISTRICTS =
  'AUS ABL AMA ATL BMT BRY BWD CHS CRP DAL ELP FTW HOU LBB LFK LRD ODA PAR PHR SAT SJT TYL WAC WFS YKM'.split(' ');

export const OPERATORS: readonly Operator[] = [
  {
    pack: 'austin',
    provider: 'Austin Transportation & Public Works',
    city: 'Austin',
    cityId: 'austin',
    listHost: 'austinCameras',
    listPaths: () => ['/resource/b4k4-adkb.json?$limit=5000'],
    read: fromJson(readers.readAustin),
    mediaHosts: ['austinPictures'],
  },
  {
    pack: 'txdot',
    provider: 'TxDOT',
    city: 'Texas',
    listHost: 'txdot',
    districts: TEXAS_DISTRICTS,
    listPaths: (district) => [`/its/DistrictIts/GetCctvStatusListByDistrict?districtCode=${district}`],
    comesShort: true,
    read: fromJson(readers.readTxdot),
    mediaHosts: ['txdot'],
    stillFreshMs: 30 * SECOND_MS,
    unwrapStill: (bytes) => Buffer.from(JSON.parse(Buffer.from(bytes).toString()).snippet, 'base64'),
  },
  {
    pack: 'deldot',
    provider: 'DelDOT',
    city: 'Delaware',
    listHost: 'deldotCameras',
    listPaths: () => ['/json/videocamera.json'],
    read: fromJson(readers.readDeldot),
    mediaHosts: ['deldotVideo'],
  },
  {
    pack: 'caltrans',
    provider: 'Caltrans',
    city: 'California',
    license: 'Caltrans conditions of use',
    listHost: 'caltrans',
    districts: Array.from({ length: 12 }, (_, index) => String(index + 1)),
    listPaths: (district) => [`/data/d${district}/cctv/cctvStatusD${district.padStart(2, '0')}.json`],
    read: fromJson(readers.readCaltrans),
    mediaHosts: ['caltrans', 'caltransVideo'],
  },
  {
    pack: 'tfl',
    provider: 'Transport for London',
    city: 'London',
    cityId: 'london',
    credit: 'Powered by TfL Open Data',
    listHost: 'tflCameras',
    listPaths: () => ['/Place/Type/JamCam'],
    key: { setting: 'ZLM_TFL_APP_KEY', name: 'app_key', isNeeded: false },
    read: fromJson(readers.readTfl),
    mediaHosts: ['tflPictures'],
  },
  {
    pack: 'ontario',
    provider: 'Ontario 511',
    city: 'Ontario',
    listHost: 'ontario511',
    listPaths: () => ['/api/v2/get/cameras?format=json&lang=en'],
    key: { setting: 'ZLM_ONTARIO_511_KEY', name: 'key', isNeeded: true },
    read: fromJson(readers.readOntario),
    mediaHosts: ['ontario511'],
  },
  {
    pack: 'fintraffic',
    provider: 'Fintraffic',
    city: 'Finland',
    license: 'CC BY 4.0',
    credit: 'Fintraffic / digitraffic.fi',
    listHost: 'fintrafficCameras',
    listPaths: () => ['/api/weathercam/v1/stations'],
    headers: { 'accept-encoding': 'gzip', 'digitraffic-user': 'zelmora/1.0' },
    read: fromJson(readers.readFintraffic),
    mediaHosts: ['fintrafficPictures'],
    stillFreshMs: 2 * MINUTE_MS,
  },
  {
    pack: 'calgary',
    provider: 'City of Calgary',
    city: 'Calgary',
    license: 'Open Government Licence – City of Calgary',
    listHost: 'calgaryCameras',
    listPaths: () => ['/resource/k7p9-kppz.json?$limit=1000'],
    read: fromJson(readers.readCalgary),
    mediaHosts: ['calgaryPictures'],
  },
  {
    pack: 'vegvesen',
    provider: 'Statens vegvesen',
    city: 'Norway',
    license: 'NLOD',
    listHost: 'vegvesenCameras',
    listPaths: () => ['/ogc/features/v1/collections/datex_3_1:CctvSimple/items?f=application/geo%2Bjson&limit=5000'],
    read: fromJson(readers.readVegvesen),
    mediaHosts: ['vegvesenPictures', 'vegvesenVideo'],
  },
  {
    pack: 'drivebc',
    provider: 'DriveBC',
    city: 'British Columbia',
    license: 'Open Government Licence – British Columbia',
    listHost: 'driveBc',
    listPaths: () => ['/api/webcams/'],
    read: fromJson(readers.readDriveBc),
    mediaHosts: ['driveBc'],
  },
  {
    pack: 'nsw',
    provider: 'Transport for NSW',
    city: 'New South Wales',
    license: 'CC BY 4.0',
    listHost: 'nswCameras',
    listPaths: () => ['/cameras/traffic-cam.json'],
    asksForBrowser: true,
    read: fromJson(readers.readNsw),
    mediaHosts: ['nswPictures'],
  },
  {
    pack: 'tarktee',
    provider: 'Estonian Transport Administration',
    city: 'Estonia',
    listHost: 'tarktee',
    listPaths: () => ['/api/v1/datex/roadCameraLocations', '/api/v1/datex/roadCameraImages'],
    // Every new picture has a new address.
    listFreshMs: 15 * MINUTE_MS,
    read: ([locations, images]) => readers.readTarktee(locations!, images!),
    mediaHosts: ['tarktee'],
  },
];
