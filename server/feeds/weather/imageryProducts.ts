import type { Box } from '../../../contract/geo.ts';
import type { WeatherProductName } from '../../../contract/weather.ts';
import type { OutsideServiceName } from '../../outsideAddresses.ts';

/** A layer of a map server. */
export interface ImageryOrigin {
  readonly service: OutsideServiceName;
  readonly path: string;
  readonly layer: string;
  readonly style: string;
}

export interface ImageryProduct {
  /** The first that answers is used. */
  readonly origins: readonly ImageryOrigin[];
  /** Nothing is asked for beyond these. */
  readonly bounds: Box;
  /** Whether neighbouring pixels may be blended. Colours that stand for values may not. */
  readonly isSmooth: boolean;
  readonly texts: { title: string; description: string; coverage: string; attribution: string };
}

export const IMAGERY_PRODUCTS: Readonly<Record<WeatherProductName, ImageryProduct>> = {
  radar: {
    origins: [
      { service: 'nowCoast', path: '/weather_radar/ows', layer: 'conus_base_reflectivity_mosaic', style: '' },
      { service: 'ncepRadar', path: '/conus_bref_qcd/ows', layer: 'conus_bref_qcd', style: 'radar_reflectivity' },
    ],
    bounds: { west: -130, south: 20, east: -60, north: 55 },
    isSmooth: false,
    texts: {
      title: 'Rain radar',
      description: 'Radar reflectivity in dBZ. A gap in the picture does not mean that no rain falls there.',
      coverage: 'Contiguous United States',
      attribution: 'NOAA NWS/OAR MRMS',
    },
  },
  clouds: {
    origins: [
      { service: 'nowCoast', path: '/satellite/ows', layer: 'global_longwave_imagery_mosaic', style: 'reflectance' },
    ],
    bounds: { west: -180, south: -60, east: 180, north: 60 },
    isSmooth: true,
    texts: {
      title: 'Global satellite clouds',
      description: 'Hourly longwave infrared mosaic, usually two to three hours late. Cold cloud tops are bright.',
      coverage: 'Global, 60°S to 60°N',
      attribution: 'NOAA NESDIS and global satellite partners',
    },
  },
  'clouds-regional': {
    origins: [{ service: 'nowCoast', path: '/satellite/ows', layer: 'goes_longwave_imagery', style: 'goes-lir' }],
    bounds: { west: -170, south: 0, east: -40, north: 70 },
    isSmooth: true,
    texts: {
      title: 'Regional satellite clouds',
      description: 'GOES longwave infrared, about every five minutes. Cold cloud tops are bright.',
      coverage: 'North America',
      attribution: 'NOAA NESDIS GOES',
    },
  },
  lightning: {
    origins: [
      {
        service: 'nowCoast',
        path: '/lightning_detection/ows',
        layer: 'ldn_lightning_strike_density',
        style: 'lightning_density',
      },
    ],
    bounds: { west: -180, south: -25, east: 180, north: 80 },
    isSmooth: false,
    texts: {
      title: 'Lightning density',
      description: 'Strikes per km² and minute × 1000, over 15 minutes. Not single strikes, and no safety warning.',
      coverage: 'From 110°E over the Pacific and the Americas to 0°, 25°S to 80°N',
      attribution: 'NOAA/NWS, derived from Vaisala NLDN/GLD360',
    },
  },
};
