import { safeStorage } from '../../lib/storage.ts';

/** How the cloud voice signs in: with OPENAI_API_KEY, or with the ChatGPT account of this machine. */
const VOICE_CLOUD_AUTH_MODES = ['api-key', 'oauth'] as const;
export type VoiceCloudAuthMode = (typeof VOICE_CLOUD_AUTH_MODES)[number];

const STORAGE_KEY = 'zelmora.voice.cloudAuth';

/** A choice that storage refused: it holds until the page closes, or the paid key would be spent against it. */
let unstored: VoiceCloudAuthMode | null = null;

export function readVoiceCloudAuth(): VoiceCloudAuthMode {
  return unstored ?? normalize(safeStorage().read(STORAGE_KEY));
}

export function writeVoiceCloudAuth(mode: string): VoiceCloudAuthMode {
  const chosen = normalize(mode);
  unstored = safeStorage().write(STORAGE_KEY, chosen) ? null : chosen;
  return chosen;
}

function normalize(mode: string | null): VoiceCloudAuthMode {
  const name = mode?.trim().toLowerCase();
  return VOICE_CLOUD_AUTH_MODES.find((known) => known === name) ?? 'api-key';
}
