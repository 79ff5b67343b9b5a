import { WebSocket } from 'ws';
import type { AisTransport } from '../../../contract/vessels.ts';
import type { Log } from '../../log.ts';
import { MINUTE_MS, SECOND_MS } from '../../upstream/upstream.ts';
import { AisKeys } from './aisKeys.ts';
import { readAisMessage, VESSEL_MESSAGE_TYPES, type VesselReport } from './aisMessages.ts';

export interface AisConnectionOptions {
  url: string;
  onReport(report: VesselReport): void;
  now: () => number;
  log: Log;
}

/** Reconnecting quickly has got addresses blocked for days. */
const BACKOFF_MS = [5 * SECOND_MS, 30 * SECOND_MS, 2 * MINUTE_MS, 10 * MINUTE_MS, 30 * MINUTE_MS];
const JITTER = 0.2;
/** From so many failures in a row on, the feed counts as down. */
const DOWN_AFTER_FAILURES = 4;
/** Only a connection that delivered for so long resets the backoff. */
const STEADY_AFTER_MS = 5 * MINUTE_MS;
/** The whole world is never quiet for this long. */
const STALE_AFTER_MS = 30 * SECOND_MS;
const MAX_SILENCE_MS = 3 * MINUTE_MS;
const HANDSHAKE_TIMEOUT_MS = 15 * SECOND_MS;
const CLOSE_TIMEOUT_MS = SECOND_MS;
const MAX_MESSAGE_BYTES = 65_536;
/** One subscription that never changes: changing boxes has been taken for too many connections. */
const WHOLE_WORLD = [
  [
    [-90, -180],
    [90, 180],
  ],
];

interface Line {
  readonly socket: WebSocket;
  readonly key: string;
  readonly openedAt: number;
  heardAt: number | null;
}

/** The one standing connection to AISStream. It has no timer: whatever is due happens in `maintain`. */
export class AisConnection {
  readonly keys: AisKeys;
  readonly #options: AisConnectionOptions;
  #line: Line | null = null;
  #failures = 0;
  #nextAttemptAt = 0;
  #lastMessageAt: number | null = null;

  constructor(options: AisConnectionOptions) {
    this.#options = options;
    this.keys = new AisKeys(options.now);
  }

  /** Follows a change of key, gives up a silent socket, and connects when the pause is over. */
  maintain(): void {
    const nowMs = this.#options.now();
    const key = this.keys.choose(this.#line?.key);
    if (this.#line && this.#line.key !== key) this.close();
    if (this.#line && this.#silenceOf(this.#line) > MAX_SILENCE_MS) this.#fail(this.#line, 'fell silent');
    if (!this.#line && key && nowMs >= this.#nextAttemptAt) this.#open(key);
  }

  /** For callers who have a key: without a usable one, it was refused. */
  getTransport(): AisTransport {
    const line = this.#line;
    const lastMessageAt = this.#lastMessageAt;
    if (!line && !this.keys.choose()) return { status: 'auth-failed', lastMessageAt };
    const silentForMs = line ? this.#silenceOf(line) : 0;
    if (silentForMs > STALE_AFTER_MS) return { status: 'stale', lastMessageAt, silentForMs };
    if (line?.heardAt) return { status: 'live', lastMessageAt };
    if (this.#failures === 0) return { status: 'connecting', lastMessageAt };
    return {
      status: this.#failures < DOWN_AFTER_FAILURES ? 'reconnecting' : 'down',
      lastMessageAt,
      reconnectAttempt: this.#failures,
      ...(!line && { nextAttemptAt: this.#nextAttemptAt }),
    };
  }

  /** A socket that isn't closed cleanly can occupy one of the account's few places for days. */
  close(): void {
    const socket = this.#line?.socket;
    this.#line = null;
    if (!socket) return;
    socket.close(1000);
    setTimeout(() => socket.terminate(), CLOSE_TIMEOUT_MS).unref();
  }

  #open(key: string): void {
    const { url, now } = this.#options;
    const socket = new WebSocket(url, { handshakeTimeout: HANDSHAKE_TIMEOUT_MS, maxPayload: MAX_MESSAGE_BYTES });
    const line: Line = { socket, key, openedAt: now(), heardAt: null };
    this.#line = line;
    socket.on('open', () =>
      socket.send(
        JSON.stringify({ APIKey: key, BoundingBoxes: WHOLE_WORLD, FilterMessageTypes: VESSEL_MESSAGE_TYPES }),
      ),
    );
    socket.on('message', (data) => this.#receive(line, String(data)));
    socket.on('error', (cause) => this.#fail(line, 'could not be reached', cause));
    socket.on('close', () => this.#fail(line, 'closed the connection'));
  }

  #receive(line: Line, text: string): void {
    if (line !== this.#line) return;
    const message = readAisMessage(text);
    if (message.kind === 'unreadable') return;
    if (message.kind === 'error') {
      if (message.isAboutKey) this.#refuse(line);
      else this.#fail(line, 'turned the connection away');
      return;
    }
    line.heardAt = this.#options.now();
    this.#lastMessageAt = line.heardAt;
    if (line.heardAt - line.openedAt > STEADY_AFTER_MS) this.#failures = 0;
    if (message.kind === 'report') this.#options.onReport(message);
  }

  #refuse({ key }: Line): void {
    this.close();
    this.keys.refuse(key);
    this.#options.log.problem('AISStream refused the key');
    this.maintain();
  }

  #fail(line: Line, what: string, cause?: unknown): void {
    if (line !== this.#line) return;
    this.close();
    const pauseMs = (BACKOFF_MS[this.#failures++] ?? BACKOFF_MS.at(-1)!) * (1 + JITTER * Math.random());
    this.#nextAttemptAt = Math.round(this.#options.now() + pauseMs);
    this.#options.log.problem(`AISStream ${what}, next try in ${Math.round(pauseMs / SECOND_MS)} s`, cause);
  }

  #silenceOf({ heardAt, openedAt }: Line): number {
    return this.#options.now() - (heardAt ?? openedAt);
  }
}
