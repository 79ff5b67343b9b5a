import type { WebSocket } from 'ws';
import type { Clock } from './clock.ts';

/**
 * The stand-in of one outside service. It answers at the service's own paths and in its own formats,
 * from the one simulated Earth.
 */
export interface WorldService {
  readonly name: string;
  /** Server settings that lead to this stand-in, each with the path that its address ends in. */
  readonly settings: Readonly<Record<string, string>>;
  /** Provider keys with which this stand-in lets callers in, by their names in the settings. */
  readonly keys?: Readonly<Record<string, string>>;
  /** `path` begins after the service's own root. */
  handle(request: Request, path: string, world: World): Response | Promise<Response>;
  /** For services that push: a caller has opened a socket. A fault can begin while it is open. */
  connect?(socket: WebSocket, path: string, world: World, currentFault: () => Fault | undefined): void;
  /** For services that hold connections of their own: the world closes. */
  close?(world: World): Promise<void>;
}

export interface World {
  readonly clock: Clock;
  /** Repeatable: the same seed makes the same Earth. */
  readonly seed: number;
}

/** Ways in which a service can misbehave, switched on by `POST /world/faults`. */
export type Fault =
  | { kind: 'hang' }
  | { kind: 'refuse'; status: number; retryAfterS?: number }
  | { kind: 'nonsense' }
  /** 200 with this text as JSON. */
  | { kind: 'answer'; body: string }
  | { kind: 'endless' }
  | { kind: 'slow'; delayMs: number }
  /** Answers as it would have so long ago. */
  | { kind: 'old'; ageMs: number };
