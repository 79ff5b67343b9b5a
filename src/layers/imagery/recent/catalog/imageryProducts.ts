import type { Box } from '../../../../../contract/geo.ts';
import { outsideAddress } from '../../../../app/clientEnvironment.ts';
import { normalizeImageryBox } from './imageryBox.ts';

/** In the order in which the products of one day are listed. */
export const IMAGERY_PRODUCT_KEYS = ['S30', 'L30', 'VIIRS'] as const;
export type ImageryProductKey = (typeof IMAGERY_PRODUCT_KEYS)[number];

export interface ImageryProduct {
  readonly label: string;
  readonly name: string;
  /** The switch of the layer that shows it. */
  readonly source: 'hls' | 'viirs';
  readonly sensor: string;
  readonly resolutionM: number;
  readonly gibsLayer: string;
  readonly maxLevel: number;
  readonly format: 'png' | 'jpg';
  readonly cmrCollection: string | null;
  /** A coarse daily mosaic of the whole Earth, which needs no search. */
  readonly overview: boolean;
}

const HLS = { source: 'hls', resolutionM: 30, maxLevel: 12, format: 'png', overview: false } as const;

export const IMAGERY_PRODUCTS: Readonly<Record<ImageryProductKey, ImageryProduct>> = {
  S30: {
    ...HLS,
    label: 'HLS S30',
    name: 'Sentinel-2',
    sensor: 'Sentinel-2 via HLS',
    gibsLayer: 'HLS_S30_Nadir_BRDF_Adjusted_Reflectance',
    cmrCollection: 'C2021957295-LPCLOUD',
  },
  L30: {
    ...HLS,
    label: 'HLS L30',
    name: 'Landsat 8/9',
    sensor: 'Landsat 8/9 via HLS',
    gibsLayer: 'HLS_L30_Nadir_BRDF_Adjusted_Reflectance',
    cmrCollection: 'C2021957657-LPCLOUD',
  },
  VIIRS: {
    label: 'VIIRS',
    name: 'Daily overview',
    source: 'viirs',
    sensor: 'VIIRS NOAA-21',
    resolutionM: 250,
    gibsLayer: 'VIIRS_NOAA21_CorrectedReflectance_TrueColor',
    maxLevel: 9,
    format: 'jpg',
    cmrCollection: null,
    overview: true,
  },
};

/** "Sentinel-2 · 30 m" */
export function sensorLabel(product: ImageryProductKey): string {
  const { name, resolutionM } = IMAGERY_PRODUCTS[product];
  return `${name} · ${resolutionM} m`;
}

export function gibsTileTemplate(product: ImageryProductKey, day: string): string {
  const { gibsLayer, maxLevel, format } = IMAGERY_PRODUCTS[product];
  const layer = `${outsideAddress('gibsTiles')}/wmts/epsg3857/best/${gibsLayer}`;
  return `${layer}/default/${day}/GoogleMapsCompatible_Level${maxLevel}/{z}/{y}/{x}.${format}`;
}

export interface SnapshotRequest {
  product: ImageryProductKey;
  day: string;
  box: Box;
  width: number;
  height: number;
  format?: string;
}

/** One picture of a box, cut by Worldview. It takes the latitude first. */
export function imagerySnapshotUrl({ product, day, width, height, format = 'image/png', ...rest }: SnapshotRequest) {
  const box = normalizeImageryBox(rest.box);
  if (!box) throw new TypeError('A finite box is required');
  const edges = [box.south, box.west, box.north, box.east].map((edge) => Number(edge.toFixed(6)));
  return (
    `${outsideAddress('gibsSnapshot')}?REQUEST=GetSnapshot&LAYERS=${IMAGERY_PRODUCTS[product].gibsLayer}` +
    `&CRS=EPSG:4326&TIME=${day}&BBOX=${edges}&WIDTH=${Math.round(width)}&HEIGHT=${Math.round(height)}&FORMAT=${format}`
  );
}
