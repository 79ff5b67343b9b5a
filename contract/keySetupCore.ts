/** One outside provider whose key switches on more of the system. */
export interface ProviderKey {
  readonly id: string;
  readonly title: string;
  /** What the key switches on, in one line. */
  readonly unlocks: string;
  /** Where the user gets or manages the key. */
  readonly getUrl: string;
  readonly envVars: readonly string[];
  /** "metered" needs an account with billing. */
  readonly tier: 'metered' | 'free';
  /** Runs in the browser, so it must be restricted at the provider. */
  readonly clientExposed?: true;
  /** Optional: texts about missing keys never name it. */
  readonly hidden?: true;
}

const REGISTRY = [
  {
    id: 'google-maps',
    title: 'GOOGLE MAPS',
    unlocks: 'The photorealistic 3D planet + place search',
    getUrl: 'https://console.cloud.google.com/google/maps-apis/credentials',
    envVars: ['GOOGLE_MAPS_API_KEY'],
    tier: 'metered',
    clientExposed: true,
  },
  {
    id: 'google-maps-server',
    title: 'GOOGLE MAPS — SERVER',
    unlocks: 'Places context + Street View fallback; optional separate key',
    getUrl: 'https://console.cloud.google.com/google/maps-apis/credentials',
    envVars: ['GOOGLE_MAPS_SERVER_API_KEY'],
    tier: 'metered',
    hidden: true,
  },
  {
    id: 'openai',
    title: 'OPENAI',
    unlocks: 'Voice control — API key or ChatGPT OAuth',
    getUrl: 'https://platform.openai.com/api-keys',
    envVars: ['OPENAI_API_KEY'],
    tier: 'metered',
  },
  {
    id: 'aisstream',
    title: 'AISSTREAM',
    unlocks: 'Live ships, worldwide',
    getUrl: 'https://aisstream.io/apikeys',
    envVars: ['AISSTREAM_API_KEY'],
    tier: 'free',
  },
  {
    id: 'firms',
    title: 'NASA FIRMS',
    unlocks: 'Live active-fire detections',
    getUrl: 'https://firms.modaps.eosdis.nasa.gov/api/map_key/',
    envVars: ['FIRMS_MAP_KEY'],
    tier: 'free',
  },
  {
    id: 'tomtom',
    title: 'TOMTOM',
    unlocks: 'Real live traffic (keyless runs a simulation)',
    getUrl: 'https://developer.tomtom.com/user/me/apps',
    envVars: ['TOMTOM_API_KEY'],
    tier: 'free',
  },
  {
    id: 'cesium-ion',
    title: 'CESIUM ION',
    unlocks: 'Bing imagery map stacks + world terrain',
    getUrl: 'https://ion.cesium.com/tokens',
    envVars: ['CESIUM_ION_TOKEN'],
    tier: 'free',
    clientExposed: true,
  },
  {
    id: 'opensky',
    title: 'OPENSKY',
    unlocks: 'More flight-polling credits (anonymous works without)',
    getUrl: 'https://opensky-network.org/my-opensky/account',
    envVars: ['OPENSKY_CLIENT_ID', 'OPENSKY_CLIENT_SECRET'],
    tier: 'free',
  },
  {
    id: 'mapillary',
    title: 'MAPILLARY',
    unlocks:
      'Street-level imagery and coverage in the Street Level layer. Free: register an app in the Mapillary developer dashboard and paste its Client Token',
    getUrl: 'https://www.mapillary.com/dashboard/developers',
    envVars: ['MAPILLARY_CLIENT_TOKEN'],
    tier: 'free',
    clientExposed: true,
  },
  {
    id: 'launch-library',
    title: 'LAUNCH LIBRARY',
    unlocks: 'Higher space-missions request allowance',
    getUrl: 'https://thespacedevs.com/llapi',
    envVars: ['LL2_API_TOKEN'],
    tier: 'free',
  },
] as const satisfies readonly ProviderKey[];

export type ProviderKeyName = (typeof REGISTRY)[number]['envVars'][number];

export const PROVIDER_KEYS: readonly ProviderKey[] = Object.freeze(REGISTRY.map((entry) => Object.freeze(entry)));

export const PROVIDER_KEY_NAMES: readonly ProviderKeyName[] = REGISTRY.flatMap(({ envVars }) => envVars);

/** What to tell the user when a provider's key is missing; empty for an unknown or optional one. */
export function providerKeyRequirement(id: string): string {
  const entry = PROVIDER_KEYS.find((candidate) => candidate.id === id);
  if (!entry || entry.hidden) return '';
  return `Needs ${entry.envVars.join(' + ')} — add it under POWER UP`;
}

/** One provider as the server's settings panel shows it. */
export interface ProviderKeyStatus extends Omit<ProviderKey, 'hidden'> {
  readonly set: boolean;
  /** "external" keys were set outside this app, which only shows them; "file" ones lie in its own configuration. */
  readonly managed?: 'external' | 'file';
}

/** What the server tells of its provider keys: never a key itself. */
export interface SetupStatus {
  readonly keys: readonly ProviderKeyStatus[];
  readonly setCount: number;
  readonly total: number;
  /** "pinokio-environment" for the configuration of a launcher; any other value means our `.env`. */
  readonly store: string;
}
