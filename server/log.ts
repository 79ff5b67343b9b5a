import { writeFile } from 'node:fs';
import { setTimeout as pause } from 'node:timers/promises';

/** The server's log. Keys, URL queries and passwords in URLs are removed from every line. */
export interface Log {
  info(text: string): void;
  /** Logs the text with the message of `cause`, and of its causes. */
  problem(text: string, cause?: unknown): void;
  /** Removes these secrets from all later lines. */
  hide(secrets: readonly string[]): void;
}

const STDOUT = 1;
const MAX_WAITING_CHARS = 64 * 1024;
const LAST_LINE_LIMIT_MS = 200;

export function createLog(write: (line: string) => void = console.log): Log {
  const hidden = new Set<string>();

  function info(text: string): void {
    let line = text.replace(/(\w+:\/\/[^\s?"'<>]*)\?[^\s"'<>]*/g, '$1?…');
    line = line.replace(/:\/\/[^\s/"'<>]*@/g, '://…@');
    for (const secret of hidden) line = line.replaceAll(secret, '…');
    write(line);
  }

  return {
    info,
    problem: (text, cause) => info(cause === undefined ? text : `${text}: ${describeCause(cause)}`),
    hide(secrets) {
      for (const secret of secrets) if (secret) hidden.add(secret);
    },
  };
}

/**
 * Writes lines from another thread. `console.log` would stop the whole server for as long as the terminal stands still
 * (Ctrl+S). What such a terminal can't take any more is dropped.
 */
export function createTerminalWriter() {
  let waiting = '';
  let isWriting = false;

  function writeWaiting(): void {
    if (isWriting || !waiting) return;
    isWriting = true;
    const text = waiting;
    waiting = '';
    // A terminal that is gone or full costs these lines, and perhaps not the next.
    writeFile(STDOUT, text, () => {
      isWriting = false;
      writeWaiting();
    });
  }

  return {
    write(line: string): void {
      if (waiting.length < MAX_WAITING_CHARS) waiting += `${line}\n`;
      writeWaiting();
    },
    /** Ends the program, after the last line where the terminal takes it. */
    async exit(): Promise<void> {
      // `process.exit` would wait for a terminal that stands still (Ctrl+S), and nothing could end it any more.
      if (isWriting) await pause(LAST_LINE_LIMIT_MS);
      if (isWriting) process.kill(process.pid, 'SIGKILL');
      process.exit(0);
    },
  };
}

function describeCause(cause: unknown): string {
  if (!(cause instanceof Error)) return String(cause);
  // These errors usually mean a bug in our own code, so the stack trace is logged.
  const isMistake = [TypeError, ReferenceError, RangeError].includes(cause.constructor as typeof TypeError);
  if (isMistake && !cause.cause && cause.stack) return cause.stack;
  // These quote what an outside service sent.
  const quotes = cause.name === 'ValiError' || cause.name === 'SyntaxError';
  const text = quotes ? cause.message.replace(/['"].*/s, '…') : cause.message || cause.name;
  return cause.cause === undefined ? text : `${text} (${describeCause(cause.cause)})`;
}
