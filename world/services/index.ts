import type { WorldService } from '../service.ts';
import { adsbdb } from './adsbdb.ts';
import { adsbLol } from './adsbLol.ts';
import { aisStream } from './aisStream.ts';
import { dataSf, naturalEarth } from './boundarySources.ts';
import { CAMERA_OPERATORS } from './cameras/cameraOperators.ts';
import { plateReaders } from './cameras/plateReaders.ts';
import { celestrak } from './celestrak.ts';
import { cesiumIon } from './cesiumIon.ts';
import { esriImagery } from './esriImagery.ts';
import { firms } from './firms.ts';
import { gfs, ifs } from './forecastStores.ts';
import { gbfs } from './gbfs.ts';
import { gdelt } from './gdelt.ts';
import { googleGeocoding, googlePlaces, nominatim, photon } from './geocoders.ts';
import { googleNews } from './googleNews.ts';
import { googleOauth } from './googleOauth.ts';
import { googleTiles } from './googleTiles.ts';
import { hurricaneCentre } from './hurricaneCentre.ts';
import { launchLibrary } from './launchLibrary.ts';
import { localDecoders } from './localDecoders.ts';
import { mapillary } from './mapillary.ts';
import { nasaImagery } from './nasaImagery.ts';
import { ncepRadar, nowCoast } from './nowCoast.ts';
import { openAi } from './openAi.ts';
import { openFreeMap } from './openFreeMap.ts';
import { openMeteo } from './openMeteo.ts';
import { openSky } from './openSky.ts';
import { osmTiles } from './osmTiles.ts';
import { osrm } from './osrm.ts';
import { overpass } from './overpass.ts';
import { radioBrowser } from './radioBrowser.ts';
import { reearthTerrain } from './reearthTerrain.ts';
import { tomTom } from './tomTom.ts';
import { transit } from './transit.ts';
import { usgs } from './usgs.ts';
import { inciweb, wfigs } from './wildfireAgencies.ts';

/** Every outside service that the simulated Earth stands in for, one file each. */
export const WORLD_SERVICES: readonly WorldService[] = [
  adsbdb,
  adsbLol,
  celestrak,
  ...CAMERA_OPERATORS,
  plateReaders,
  aisStream,
  cesiumIon,
  dataSf,
  esriImagery,
  firms,
  gdelt,
  googleGeocoding,
  googleNews,
  googleOauth,
  googlePlaces,
  googleTiles,
  launchLibrary,
  localDecoders,
  nasaImagery,
  mapillary,
  naturalEarth,
  nominatim,
  openAi,
  openFreeMap,
  openMeteo,
  openSky,
  osmTiles,
  osrm,
  overpass,
  photon,
  radioBrowser,
  reearthTerrain,
  tomTom,
  usgs,
  nowCoast,
  ncepRadar,
  gfs,
  ifs,
  hurricaneCentre,
  wfigs,
  inciweb,
  gbfs,
  transit,
];
