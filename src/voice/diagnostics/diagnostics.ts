import { VOICE_DEBUG_LOG_PATH } from '../../../contract/voice.ts';
import { readJson, type SafeStorage } from '../../lib/storage.ts';
import { freshId } from '../realtime/recentIds.ts';
import type { VoiceStatus } from '../session/sessionEvents.ts';
import type { VoiceParts } from '../voiceController.ts';
import { redactForLog } from './redact.ts';

const VOICE_ERROR_STORAGE_KEY = 'zlm-realtime-errors';
const VOICE_ERROR_LOG_LIMIT = 30;
/** Browsers refuse keep-alive requests of 64 KiB. */
const MAX_KEEPALIVE_LENGTH = 60_000;

export interface VoiceErrorEntry {
  readonly timestamp: string;
  readonly source: string;
  readonly message: string;
  readonly [detail: string]: unknown;
}

interface DebugLogRecord {
  readonly timestamp: string;
  readonly sessionId: string;
  readonly event: string;
  readonly status: VoiceStatus;
  readonly payload: unknown;
}

export type DebugSink = (record: DebugLogRecord) => void;

type Voice = VoiceParts<'connection' | 'status' | 'setStatus'>;

/** The error log, kept across page loads, and the debug log. Nothing leaves here unredacted. */
export class RealtimeDiagnostics {
  readonly sessionId = freshId('zlm', '-', 8);
  readonly debugSink: DebugSink | null;
  /** Newest first. */
  errors: readonly VoiceErrorEntry[];
  readonly #voice: Voice;
  readonly #storage: SafeStorage;

  constructor(voice: Voice, debugSink: DebugSink | null, storage: SafeStorage) {
    this.#voice = voice;
    this.#storage = storage;
    this.debugSink = debugSink;
    this.errors = loadStoredVoiceErrors(storage);
  }

  /** Puts the session into the error status, but doesn't stop it. */
  reportError(source: string, error?: unknown, extra?: object): VoiceErrorEntry {
    const entry = this.logError(source, error, extra);
    this.#voice.setStatus('error', voiceErrorStatusText(entry));
    return entry;
  }

  logError(source: string, error?: unknown, extra: object = {}): VoiceErrorEntry {
    const entry = redactForLog(buildVoiceErrorEntry(source, error, extra)) as VoiceErrorEntry;
    this.errors = [entry, ...this.errors].slice(0, VOICE_ERROR_LOG_LIMIT);
    this.#storage.write(VOICE_ERROR_STORAGE_KEY, JSON.stringify(this.errors));
    console.error('[ZLM Realtime]', entry);
    this.debugLog('error', entry);
    return entry;
  }

  debugLog(event: string, payload: object = {}): void {
    const { sessionId } = this;
    const { status } = this.#voice;
    try {
      this.debugSink?.({
        timestamp: new Date().toISOString(),
        sessionId,
        event,
        status,
        payload: redactForLog(payload),
      });
    } catch {
      // Logging never disturbs the session.
    }
  }

  connectionDiagnostics() {
    const { dc, pc } = this.#voice.connection;
    return {
      dataChannelState: dc?.readyState ?? null,
      connectionState: pc?.connectionState ?? null,
      iceConnectionState: pc?.iceConnectionState ?? null,
      iceGatheringState: pc?.iceGatheringState ?? null,
      signalingState: pc?.signalingState ?? null,
      sctpState: pc?.sctp?.state ?? null,
    };
  }
}

/** A beacon also arrives when the page is closing. */
export const beaconDebugSink: DebugSink = (record) => {
  const body = JSON.stringify(record);
  if (navigator.sendBeacon?.(VOICE_DEBUG_LOG_PATH, new Blob([body], { type: 'application/json' }))) return;
  const headers = { 'Content-Type': 'application/json' };
  fetch(VOICE_DEBUG_LOG_PATH, { method: 'POST', headers, body, keepalive: body.length < MAX_KEEPALIVE_LENGTH }).catch(
    () => {},
  );
};

/** `error` is an exception, an error record of the service, or an event that wraps a WebRTC error. */
function buildVoiceErrorEntry(source: string, error: unknown, extra: { errorText?: string }): VoiceErrorEntry {
  const outer = (error ?? {}) as { error?: Partial<RTCError> } & Partial<RTCError>;
  const inner = outer.error ?? outer;
  return {
    timestamp: new Date().toISOString(),
    source,
    name: inner.name ?? null,
    message: inner.message || extra.errorText || outer.message?.trim() || 'No browser error message supplied',
    errorDetail: inner.errorDetail ?? null,
    sctpCauseCode: inner.sctpCauseCode ?? null,
    receivedAlert: inner.receivedAlert ?? null,
    sentAlert: inner.sentAlert ?? null,
    ...Object.fromEntries(Object.entries(extra).filter(([, value]) => value != null && value !== '')),
  };
}

function voiceErrorStatusText(entry: VoiceErrorEntry): string {
  const details = Object.entries({
    detail: entry.errorDetail,
    code: entry.code,
    sctp: entry.sctpCauseCode,
    pc: entry.connectionState,
    ice: entry.iceConnectionState,
    dc: entry.dataChannelState,
  }).flatMap(([name, value]) => (value == null ? [] : [`${name}=${value}`]));
  return `${entry.source}: ${entry.message}\n${details.join(' | ')}`.trimEnd();
}

function loadStoredVoiceErrors(storage: SafeStorage): VoiceErrorEntry[] {
  const stored = readJson(storage, VOICE_ERROR_STORAGE_KEY);
  return Array.isArray(stored) ? stored.slice(0, VOICE_ERROR_LOG_LIMIT) : [];
}
