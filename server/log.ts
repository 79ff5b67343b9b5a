/** Lines for whoever runs the server; no key and no query ever gets into them. */
export interface Log {
  info(text: string): void;
  /** `cause` is told in its own words, and those of what caused it. */
  problem(text: string, cause?: unknown): void;
  /** Never shows these again. */
  hide(secrets: readonly string[]): void;
}

export function createLog(write: (line: string) => void = console.log): Log {
  const hidden = new Set<string>();

  function info(text: string): void {
    let line = text.replace(/(\w+:\/\/[^\s?"'<>]*)\?[^\s"'<>]*/g, '$1?…');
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
  // Mistakes in our own code throw these: then the place helps more than the words.
  const isMistake = [TypeError, ReferenceError, RangeError].includes(cause.constructor as typeof TypeError);
  if (isMistake && !cause.cause && cause.stack) return cause.stack;
  // These quote what an outside service sent.
  const quotes = cause.name === 'ValiError' || cause.name === 'SyntaxError';
  const text = quotes ? cause.message.replace(/['"].*/s, '…') : cause.message || cause.name;
  return cause.cause === undefined ? text : `${text} (${describeCause(cause.cause)})`;
}
