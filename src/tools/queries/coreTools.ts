import type { ToolDefinition } from '../runtime/defineTool.ts';
import { aircraftInArea, findAircraft, getAircraftInfo, getAircraftTrack } from './aircraft.ts';
import { getHudCaption, getRegionalBrief, militaryAwareness, situationBrief } from './briefs.ts';
import { findAlprCameras, findCctvCameras, getCctvSnapshot } from './cameras.ts';
import { getBhoteKoshiFlood } from './flood.ts';
import { getMapFeatures, getRecentImagery, getTerrainHeight } from './ground.ts';
import { getActiveFires, getEarthquakes, getFirePerimeters } from './hazards.ts';
import { panelRequest } from './host/panelRequest.ts';
import { showInZelmora } from './host/showView.ts';
import { findInfrastructure, findMilitaryInstallations, findSubmarineCables } from './infrastructure.ts';
import { getBikeShare, getTransitVehicles } from './mobility.ts';
import { placesNearby, planRoute, searchPlaces } from './places.ts';
import { findRadioStations } from './radio.ts';
import { getRecentLaunches, nextSatellitePass, satellitesOverhead } from './space.ts';
import { getTrafficFlow } from './traffic.ts';
import { findVessel, getVesselTrack, vesselsInArea } from './vessels.ts';
import { getCyclones, getWeather, getWeatherMap, getWind } from './weather.ts';

/** In the order of `QUERY_TOOLS`. */
export const coreTools: readonly ToolDefinition[] = Object.freeze([
  getEarthquakes,
  getActiveFires,
  getRecentLaunches,
  aircraftInArea,
  findAircraft,
  getAircraftTrack,
  getAircraftInfo,
  vesselsInArea,
  findVessel,
  getVesselTrack,
  nextSatellitePass,
  satellitesOverhead,
  findCctvCameras,
  getCctvSnapshot,
  findAlprCameras,
  findRadioStations,
  searchPlaces,
  placesNearby,
  planRoute,
  getBikeShare,
  getTransitVehicles,
  getTrafficFlow,
  getWeather,
  getWeatherMap,
  getWind,
  getRecentImagery,
  findSubmarineCables,
  findInfrastructure,
  getBhoteKoshiFlood,
  getRegionalBrief,
  getCyclones,
  getFirePerimeters,
  getTerrainHeight,
  findMilitaryInstallations,
  getMapFeatures,
  situationBrief,
  militaryAwareness,
  getHudCaption,
  showInZelmora,
  panelRequest,
]);
