import {
  ArcGisMapServerImageryProvider,
  buildModuleUrl,
  type ImageryProvider,
  IonImageryProvider,
  IonWorldImageryStyle,
  OpenStreetMapImageryProvider,
  TileMapServiceImageryProvider,
} from '@cesium/engine';
import { limitImageryRequests } from '../../engine/tileRequests.ts';
import { outsideAddress } from '../clientEnvironment.ts';
import { answerWithin } from './answerWithin.ts';

const ANSWER_LIMIT_MS = 10_000;

export const ESRI_CREDIT = '<a href="https://www.esri.com/" target="_blank" rel="noopener">Powered by Esri</a>';

export interface ImageryOptions {
  signal?: AbortSignal | null;
}

export function createOsmImagery({ signal }: ImageryOptions = {}): Promise<ImageryProvider> {
  const provider = new OpenStreetMapImageryProvider({
    url: `${outsideAddress('osmTiles')}/`,
    maximumLevel: 19,
    credit: '© OpenStreetMap contributors',
  });
  return proven(Promise.resolve(provider), 'OpenStreetMap', signal);
}

export function createEsriImagery({ signal }: ImageryOptions = {}): Promise<ImageryProvider> {
  const provider = ArcGisMapServerImageryProvider.fromUrl(outsideAddress('esriImagery'), {
    enablePickFeatures: false,
    credit: 'Powered by Esri — Source: Esri, Maxar, Earthstar Geographics, and the GIS User Community',
  });
  return proven(provider, 'Esri World Imagery', signal);
}

export async function createIonImagery(
  style: keyof typeof IonWorldImageryStyle,
  token: string,
  { signal }: ImageryOptions = {},
): Promise<ImageryProvider> {
  if (!token.trim()) throw new Error('Ion imagery requires an explicit token');
  const provider = IonImageryProvider.fromAssetId(IonWorldImageryStyle[style], { accessToken: token });
  return proven(provider, 'Cesium ion', signal);
}

/** A coarse picture of the Earth that comes with the page itself. */
export function createBuiltInImagery(): Promise<ImageryProvider> {
  return TileMapServiceImageryProvider.fromUrl(buildModuleUrl('Assets/Textures/NaturalEarthII'), {
    credit: 'Natural Earth II',
  });
}

/**
 * A provider may be built and yet its pictures never come, which leaves the globe blank. Only one that has shown its
 * first picture is let onto the globe; the picture is in the browser's cache then.
 */
async function proven(
  building: Promise<ImageryProvider>,
  who: string,
  signal?: AbortSignal | null,
): Promise<ImageryProvider> {
  const ask = <T>(answer: Promise<T>): Promise<T> => {
    const named = answer.catch((cause) => {
      throw new Error(`${who} sends no pictures`, { cause }); // the engine only says "Request has failed."
    });
    return answerWithin(ANSWER_LIMIT_MS, who, named, signal);
  };
  const provider = await ask(building);
  limitImageryRequests(provider);
  const picture = provider.requestImage(0, 0, provider.minimumLevel ?? 0);
  if (picture) await ask(picture as Promise<unknown>);
  return provider;
}
