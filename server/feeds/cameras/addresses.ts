import type { OutsideService } from '../../outsideAddresses.ts';

const service = (name: string, url: string, title: string, atOnce?: number): OutsideService => ({
  setting: `ZLM_${name}_URL`,
  url,
  title,
  atOnce,
});

/** Where the operators of public cameras keep their lists, pictures and streams. Nothing else is ever fetched. */
export const CAMERA_ADDRESSES = {
  austinCameras: service('AUSTIN_CAMERAS', 'https://data.austintexas.gov', 'Austin Open Data'),
  austinPictures: service('AUSTIN_PICTURES', 'https://cctv.austinmobility.io', 'Austin Mobility'),
  txdot: service('TXDOT', 'https://its.txdot.gov', 'TxDOT'),
  deldotCameras: service('DELDOT_CAMERAS', 'https://tmc.deldot.gov', 'DelDOT'),
  deldotVideo: service('DELDOT_VIDEO', 'https://video.deldot.gov', 'DelDOT video'),
  caltrans: service('CALTRANS', 'https://cwwp2.dot.ca.gov', 'Caltrans'),
  caltransVideo: service('CALTRANS_VIDEO', 'https://wzmedia.dot.ca.gov', 'Caltrans video'),
  tflCameras: service('TFL_CAMERAS', 'https://api.tfl.gov.uk', 'Transport for London'),
  tflPictures: service('TFL_PICTURES', 'https://s3-eu-west-1.amazonaws.com/jamcams.tfl.gov.uk', 'TfL JamCams'),
  ontario511: service('ONTARIO_511', 'https://511on.ca', 'Ontario 511'),
  fintrafficCameras: service('FINTRAFFIC_CAMERAS', 'https://tie.digitraffic.fi', 'Fintraffic'),
  fintrafficPictures: service('FINTRAFFIC_PICTURES', 'https://weathercam.digitraffic.fi', 'Fintraffic cameras'),
  calgaryCameras: service('CALGARY_CAMERAS', 'https://data.calgary.ca', 'Open Calgary'),
  calgaryPictures: service('CALGARY_PICTURES', 'https://trafficcam.calgary.ca', 'Calgary cameras'),
  vegvesenCameras: service('VEGVESEN_CAMERAS', 'https://ogckart-sn1.atlas.vegvesen.no', 'Statens vegvesen'),
  vegvesenPictures: service('VEGVESEN_PICTURES', 'https://kamera.atlas.vegvesen.no', 'Vegvesen cameras'),
  vegvesenVideo: service('VEGVESEN_VIDEO', 'https://kamera.vegvesen.no', 'Vegvesen video'),
  driveBc: service('DRIVEBC', 'https://www.drivebc.ca', 'DriveBC'),
  nswCameras: service('NSW_CAMERAS', 'https://data.livetraffic.com', 'Live Traffic NSW'),
  nswPictures: service('NSW_PICTURES', 'https://webcams.transport.nsw.gov.au', 'Transport for NSW'),
  tarktee: service('TARKTEE', 'https://tarktee.transpordiamet.ee', 'Tarktee'),
  streetView: service('STREET_VIEW', 'https://maps.googleapis.com/maps/api/streetview', 'Google Street View', 4),
};

export type CameraAddressName = keyof typeof CAMERA_ADDRESSES;

/**
 * Where to ask for an address that an operator named: at one of its own hosts, or at the setting that replaces that
 * host. Undefined for every other address.
 */
export function locate(
  address: string | undefined,
  hosts: readonly CameraAddressName[],
  configured: Readonly<Record<CameraAddressName, string>>,
): string | undefined {
  if (!address || !URL.canParse(address.trim())) return undefined;
  // Parsing drops ":443" and resolves "..", so the comparison sees the address that would be fetched.
  const { href, pathname } = new URL(address.trim());
  if (/%2f|%5c/i.test(pathname)) return undefined;
  const secure = href.replace(/^http:/, 'https:');
  for (const host of hosts) {
    const [real, base] = [CAMERA_ADDRESSES[host].url, configured[host]];
    if (!base) continue;
    if (href.startsWith(`${base}/`)) return href;
    if (secure.startsWith(`${real}/`)) return base + secure.slice(real.length);
  }
  return undefined;
}
