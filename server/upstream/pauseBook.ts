import { readFileSync } from 'node:fs';
import { writeFileAtomically } from '../files/writeFileAtomically.ts';
import { MINUTE_MS } from './upstream.ts';

/** Stores which services are paused after a refusal, so that the pauses survive a restart. */
export interface PauseBook {
  find(service: string): Pause | undefined;
  write(service: string, pause: Pause): void;
}

export interface Pause {
  readonly since: number;
  readonly lengthMs: number;
  /** What the service refused with, if it answered at all. */
  readonly status?: number;
}

const MIN_KEPT_MS = MINUTE_MS;

export function createPauseBook(path: string): PauseBook {
  const pauses = readPauses(path);
  let written = Promise.resolve();
  return {
    find: (service) => pauses[service],
    write(service, pause) {
      if (pause.lengthMs < MIN_KEPT_MS) return;
      pauses[service] = pause;
      const text = JSON.stringify(pauses);
      written = written.then(() => writeFileAtomically(path, text)).catch(() => {});
    },
  };
}

function readPauses(path: string): Record<string, Pause> {
  try {
    const entries = Object.entries<Pause>(JSON.parse(readFileSync(path, 'utf8')));
    return Object.fromEntries(entries.filter(([, { since, lengthMs }]) => Number.isFinite(since + lengthMs)));
  } catch {
    return {};
  }
}
