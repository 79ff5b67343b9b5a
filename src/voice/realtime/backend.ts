import * as v from 'valibot';
import { normalizeVoiceTier, VOICE_HEADERS, VOICE_TOKEN_PATH } from '../../../contract/voice.ts';
import { outsideAddress } from '../../app/clientEnvironment.ts';
import type { VoiceCloudAuthMode } from '../../app/keys/voiceCloudAuth.ts';
import { defaultFetch } from '../../app/sources/liveSource.ts';
import { joinSignals } from '../../lib/abort.ts';

export interface VoiceCredential {
  /** The short-lived client secret. */
  readonly token: string;
  readonly model: string | null;
  readonly tier: string | null;
  readonly transcribeModel: string | null;
  /** Seconds since 1970. */
  readonly expiresAt?: number;
}

/** The two HTTP exchanges before a call. */
export interface RealtimeBackend {
  /** Asks our server, which puts the whole session configuration into the secret. */
  requestToken(request: {
    tier?: string;
    authMode?: VoiceCloudAuthMode;
    signal?: AbortSignal;
  }): Promise<VoiceCredential>;
  /** Sends the service our offer, and returns its answer. */
  negotiate(request: { offerSdp: string; credential: VoiceCredential; signal?: AbortSignal }): Promise<string>;
}

export interface RealtimeBackendOptions {
  tokenEndpoint?: string;
  callsEndpoint?: string;
  fetchImpl?: typeof fetch;
  timeoutMs?: number;
  now?: () => number;
}

const Secret = v.object({ value: v.optional(v.string()), expires_at: v.optional(v.unknown()) });
const TokenAnswer = v.object({
  ...Secret.entries,
  client_secret: v.nullish(
    v.union([
      v.pipe(
        v.string(),
        v.transform((value) => ({ value, expires_at: undefined })),
      ),
      Secret,
    ]),
  ),
  session: v.nullish(v.object({ model: v.optional(v.string()) })),
  error: v.nullish(
    v.union([
      v.string(),
      v.pipe(
        v.object({ message: v.string() }),
        v.transform(({ message }) => message),
      ),
    ]),
  ),
});

export function createRealtimeBackend({
  tokenEndpoint = VOICE_TOKEN_PATH,
  callsEndpoint = `${outsideAddress('openAi')}/realtime/calls`,
  fetchImpl = defaultFetch,
  timeoutMs = 30_000,
  now = () => Date.now(),
}: RealtimeBackendOptions = {}): RealtimeBackend {
  function send(url: string, { signal, ...init }: RequestInit): Promise<Response> {
    const limited = joinSignals(signal, AbortSignal.timeout(timeoutMs));
    return fetchImpl(url, { ...init, cache: 'no-store', redirect: 'error', signal: limited });
  }

  function checkExpiry(expiresAt: number | undefined): void {
    if (expiresAt === undefined || (Number.isFinite(expiresAt) && expiresAt * 1000 > now())) return;
    throw new Error('Realtime client secret has expired; reconnect to request a new one');
  }

  return {
    async requestToken({ tier, authMode, signal }) {
      const query = `tier=${normalizeVoiceTier(tier)}${authMode === 'oauth' ? '&auth=oauth' : ''}`;
      const response = await send(`${tokenEndpoint}${tokenEndpoint.includes('?') ? '&' : '?'}${query}`, { signal });
      const body = v.parse(v.fallback(TokenAnswer, {}), await response.json().catch(() => null));
      signal?.throwIfAborted();
      if (!response.ok) throw new Error(body.error || `Realtime token failed: HTTP ${response.status}`);
      const token = body.value || body.client_secret?.value;
      if (!token) throw new Error('Realtime token response did not include a client secret');
      const expiry = body.expires_at ?? body.client_secret?.expires_at;
      const expiresAt = expiry == null ? undefined : Number(expiry);
      checkExpiry(expiresAt);
      return {
        token,
        expiresAt,
        model: response.headers.get(VOICE_HEADERS.model) || body.session?.model || null,
        tier: response.headers.get(VOICE_HEADERS.tier),
        transcribeModel: response.headers.get(VOICE_HEADERS.transcribeModel),
      };
    },

    async negotiate({ offerSdp, credential, signal }) {
      checkExpiry(credential.expiresAt); // the microphone prompt may have stood for long
      const headers = { Authorization: `Bearer ${credential.token}`, 'Content-Type': 'application/sdp' };
      const response = await send(callsEndpoint, { method: 'POST', headers, body: offerSdp, signal });
      if (response.ok) return response.text();
      await response.body?.cancel().catch(() => {});
      throw new Error(`Realtime SDP failed: HTTP ${response.status}`);
    },
  };
}
