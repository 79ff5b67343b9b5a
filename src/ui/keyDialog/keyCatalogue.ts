import { VOICE_MODELS } from '../../../contract/voice.ts';
import { KEY_NAMES, type KeyName } from '../../app/keys/keyStore.ts';

/** Only the companion server can use them, and it reads its own. */
export const SERVER_KEYS: readonly KeyName[] = [KEY_NAMES.OPENAI, KEY_NAMES.OPENSKY_ID, KEY_NAMES.LL2];

type KeyCategory = 'Map & 3D Globe' | 'AI & Voice Agent' | 'Live Telemetry' | 'Street Level & Ground Imagery';

export interface KeyDescription {
  readonly name: string;
  readonly category: KeyCategory;
  readonly freeQuota: string;
  readonly description: string;
  /** What the page does without the key. */
  readonly fallback: string;
  readonly signupUrl: string;
  readonly guideSteps: readonly string[];
}

/** One card of the key dialog each, in this order. OPENSKY_CLIENT_SECRET has none: it belongs to the server. */
export const KEY_CATALOGUE: Readonly<Record<Exclude<KeyName, 'OPENSKY_CLIENT_SECRET'>, KeyDescription>> = {
  GOOGLE_MAPS_API_KEY: {
    name: 'Google Photorealistic 3D Tiles',
    category: 'Map & 3D Globe',
    freeQuota: '1,000 free 3-hour sessions per month',
    description: 'Powers high-resolution photorealistic 3D cities and global 3D tile geometry.',
    fallback: 'OpenStreetMap + Re:Earth 3D Terrain (100% Free & Keyless)',
    signupUrl: 'https://console.cloud.google.com/google/maps-apis/credentials',
    guideSteps: [
      'Open the Google Cloud Console (console.cloud.google.com).',
      'Create a new project, for example "Zelmora".',
      'Under APIs & Services, Library, enable the Map Tiles API.',
      'Under Credentials, create an API key.',
      'Optionally restrict the key to the Map Tiles API.',
      'Copy the key and paste it here.',
    ],
  },
  OPENAI_API_KEY: {
    name: 'OpenAI Realtime Voice & AI HUD',
    category: 'AI & Voice Agent',
    freeQuota: `Pay-per-usage (cents/minute on ${VOICE_MODELS.mini}, more on ${VOICE_MODELS.standard})`,
    description: 'Enables hands-free conversational voice commands and real-time visual scene analysis.',
    fallback: 'Voice is disabled; full tactical touch/mouse HUD navigation remains 100% functional.',
    signupUrl: 'https://platform.openai.com/api-keys',
    guideSteps: [
      'Log into the OpenAI platform (platform.openai.com).',
      'Open API Keys in the dashboard.',
      'Create a new secret key named "Zelmora".',
      'Copy the generated key (it begins with sk-) and paste it here.',
      'Ensure your OpenAI account has at least $1 in credit balance to use Realtime models.',
    ],
  },
  AISSTREAM_API_KEY: {
    name: 'AISStream Live Marine Vessels',
    category: 'Live Telemetry',
    freeQuota: '100% Free instant developer key',
    description: 'Streams real-time worldwide cargo, tanker, passenger, and maritime ship telemetry via WebSocket.',
    fallback: 'Vessels layer is inactive when key is missing.',
    signupUrl: 'https://aisstream.io/authenticate',
    guideSteps: [
      'Visit aisstream.io and sign up.',
      'Create a free account with your email.',
      'Go to your dashboard to generate your API Key.',
      'Copy the key and paste it here.',
    ],
  },
  FIRMS_MAP_KEY: {
    name: 'NASA FIRMS Active Wildfires',
    category: 'Live Telemetry',
    freeQuota: '100% Free key from NASA EOSDIS',
    description: 'Displays active thermal anomalies and global wildfires from VIIRS & MODIS satellite sensors.',
    fallback: 'Fires layer is inactive when key is missing.',
    signupUrl: 'https://firms.modaps.eosdis.nasa.gov/api/map_key/',
    guideSteps: [
      'Visit the NASA FIRMS Map Key generator page.',
      'Enter your email address and ask for the map key.',
      'Check your inbox for the confirmation email containing your MAP KEY.',
      'Paste your key here.',
    ],
  },
  TOMTOM_API_KEY: {
    name: 'TomTom Live Traffic Flow',
    category: 'Live Telemetry',
    freeQuota: 'Free tier (~200,000 traffic tiles/month)',
    description: 'Colors street-level traffic according to live rush-hour jams and vehicular speeds.',
    fallback: 'Built-in animated traffic simulation (white dots with standard road-speed flow).',
    signupUrl: 'https://developer.tomtom.com/user/register',
    guideSteps: [
      'Sign up for a free developer account at developer.tomtom.com.',
      'Open Keys in your dashboard.',
      'Copy your primary API Key and paste it here.',
    ],
  },
  CESIUM_ION_TOKEN: {
    name: 'Cesium Ion Access Token',
    category: 'Map & 3D Globe',
    freeQuota: '100% Free personal community tier',
    description: 'Enables Bing Aerial satellite imagery and Cesium World Terrain elevation data.',
    fallback: 'Re:Earth 3D Terrain / OSM (Keyless).',
    signupUrl: 'https://ion.cesium.com/tokens',
    guideSteps: [
      'Create a free account at ion.cesium.com.',
      'Open the Access Tokens tab.',
      'Copy your default token (or create one with assets:read permission).',
      'Paste it here.',
    ],
  },
  MAPILLARY_CLIENT_TOKEN: {
    name: 'Mapillary Street Level Imagery',
    category: 'Street Level & Ground Imagery',
    freeQuota: '100% Free developer access (Unlimited client token)',
    description:
      'Powers interactive street-level 360-degree photography and roadside imagery in the Street Level layer.',
    fallback: 'Street Level layer displays preview / unavailable without token.',
    signupUrl: 'https://www.mapillary.com/dashboard/developers',
    guideSteps: [
      'Open the Mapillary developer dashboard and sign in or register.',
      'Register an application.',
      'Name it, for example "Zelmora", and give http://localhost as its redirect address.',
      "Copy the application's Client Token.",
      'Paste the Client Token here.',
    ],
  },
  OPENSKY_CLIENT_ID: {
    name: 'OpenSky Network Live Flights',
    category: 'Live Telemetry',
    freeQuota: 'Keyless anonymous mode works out-of-the-box (100% Free)',
    description: 'Live commercial and civil aviation flight tracking across global airspace.',
    fallback: '100% Free keyless anonymous mode active by default.',
    signupUrl: 'https://opensky-network.org/my-opensky/account',
    guideSteps: [
      'OpenSky Network flights stream keyless out-of-the-box in anonymous mode with zero configuration.',
      'Register a free account at opensky-network.org for higher polling credits and lower rate limits.',
      'Navigate to your account dashboard to obtain OAuth client credentials.',
      'Paste your client ID here (and client secret in server .env if using local proxy).',
    ],
  },
  LL2_API_TOKEN: {
    name: 'Launch Library 2 (Space Missions)',
    category: 'Live Telemetry',
    freeQuota: '100% Free public access works keyless out-of-the-box',
    description: 'Live orbital rocket launches, payload trajectories, and upcoming spaceflight countdowns.',
    fallback: '100% Free public rate-limited access active by default.',
    signupUrl: 'https://thespacedevs.com/llapi',
    guideSteps: [
      'Rocket launch telemetry streams keyless out-of-the-box using the public Launch Library 2 tier.',
      'Register with The Space Devs for higher request allowances and dedicated access.',
      'Paste your personal API token here.',
    ],
  },
};
