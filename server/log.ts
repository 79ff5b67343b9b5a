/** The server's log. Keys, URL queries and passwords in URLs are removed from every line. */
export interface Log {
  info(text: string): void;
  /** Logs the text with the message of `cause`, and of its causes. */
  problem(text: string, cause?: unknown): void;
  /** Removes these secrets from all later lines. */
  hide(secrets: readonly string[]): void;
}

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
