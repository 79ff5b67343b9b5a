import { adsbdb } from './adsbdb.ts';
import { cameras } from './cameras/cameras.ts';
import { celestrak } from './celestrak.ts';
import type { Feed } from './feed.ts';
import { flights } from './flights.ts';
import { geocode } from './geocode.ts';
import { googleGeocoding } from './googleGeocoding.ts';
import { googlePlaces } from './googlePlaces.ts';
import { cyclones } from './hazards/cyclones.ts';
import { firePerimeters } from './hazards/firePerimeters.ts';
import { firms } from './hazards/firms.ts';
import { inciweb } from './hazards/inciweb.ts';
import { hudSummary } from './hudSummary.ts';
import { launches } from './launches.ts';
import { localReceivers } from './localReceivers.ts';
import { mapillary } from './mapillary.ts';
import { military } from './military.ts';
import { militaryInstallations } from './militaryInstallations.ts';
import { gbfs } from './mobility/gbfs.ts';
import { tomTom } from './mobility/tomTom.ts';
import { transit } from './mobility/transit.ts';
import { weatherEffects } from './openMeteo.ts';
import { overpass } from './overpass.ts';
import { radio } from './radio.ts';
import { regionalBrief } from './regionalBrief.ts';
import { routing } from './routing.ts';
import { terrainHeights } from './terrainHeights.ts';
import { tilesToken } from './tilesToken.ts';
import { vessels } from './vessels/vessels.ts';
import { voiceDebugLog } from './voice/voiceDebugLog.ts';
import { voiceSignIn } from './voice/voiceSignIn.ts';
import { voiceToken } from './voice/voiceToken.ts';
import { weatherImagery } from './weather/weatherImagery.ts';
import { wind } from './weather/wind.ts';

/** Every feed of the server, one line each. */
export const FEEDS: readonly Feed[] = [
  overpass,
  militaryInstallations,
  radio,
  terrainHeights,
  weatherEffects,
  regionalBrief,
  geocode,
  googleGeocoding,
  googlePlaces,
  routing,
  hudSummary,
  tilesToken,
  voiceSignIn,
  voiceToken,
  voiceDebugLog,
  flights,
  military,
  localReceivers,
  vessels,
  adsbdb,
  cameras,
  celestrak,
  launches,
  weatherImagery,
  wind,
  cyclones,
  firms,
  firePerimeters,
  inciweb,
  mapillary,
  tomTom,
  gbfs,
  transit,
];
