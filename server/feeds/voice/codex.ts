import { type ChildProcessByStdio, spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import type { Readable, Writable } from 'node:stream';
import * as v from 'valibot';
import { HttpError } from '../../http/httpError.ts';
import { createDeadline, type Deadline } from '../../upstream/deadline.ts';
import { MINUTE_MS, SECOND_MS } from '../../upstream/upstream.ts';
import type { FeedServices } from '../feed.ts';

/** How OpenAI's Codex CLI is signed in on this machine. */
export interface CodexSignIn {
  /** "chatgpt", "apikey" or another; null when nobody is signed in. */
  readonly method: string | null;
  /** For requests in the name of the ChatGPT account. Null without one, and when its sign-in has expired. */
  readonly token: string | null;
  readonly accountId?: string;
}

/** It starts in one to two seconds, and may first have to renew the token. */
const MAX_ANSWER_MS = 15 * SECOND_MS;
/** The page waits as long for the user. */
const MAX_LOGIN_MS = 2 * MINUTE_MS;

const QUESTIONS = [
  { id: 0, method: 'initialize', params: { clientInfo: { name: 'zelmora', version: '0.1.0' } } },
  { method: 'initialized' },
  { id: 1, method: 'getAuthStatus', params: { includeToken: true } },
];

const OptionalText = v.nullish(v.string(), null);
const Answer = v.pipe(
  v.string(),
  v.parseJson(),
  v.object({
    id: v.literal(1),
    result: v.optional(v.object({ authMethod: OptionalText, authToken: OptionalText })),
  }),
);

/** Asks the program, as it may keep the sign-in in the system's keyring, and renews it by itself. */
export async function readCodexSignIn({ settings, signal }: FeedServices): Promise<CodexSignIn> {
  const life = createDeadline(MAX_ANSWER_MS, () => new HttpError(504, 'Codex did not answer in time.'), signal);
  const { stdin, stdout } = startCodex(settings, 'app-server', life);
  stdin.write(QUESTIONS.map((question) => `${JSON.stringify(question)}\n`).join(''));
  try {
    for await (const line of createInterface({ input: stdout })) {
      const answer = v.safeParse(Answer, line);
      if (!answer.success) continue; // a notice, or another answer
      if (!answer.output.result) break;
      const { authMethod, authToken } = answer.output.result;
      if (authMethod !== 'chatgpt' || !authToken) return { method: authMethod, token: null };
      return { method: authMethod, token: authToken, accountId: accountOf(authToken) };
    }
  } finally {
    stdin.end(); // which ends the program
  }
  life.signal.throwIfAborted();
  throw new HttpError(
    503,
    'Install or update OpenAI\'s Codex CLI with "npm install -g @openai/codex", then try again.',
  );
}

/**
 * Opens ChatGPT's sign-in page in the user's browser, and resolves when that has ended, with whether it worked.
 * Codex drops any other sign-in as soon as this begins.
 */
export function signInToCodex({ settings, signal }: FeedServices): Promise<boolean> {
  const life = createDeadline(MAX_LOGIN_MS, () => new Error('The sign-in took too long.'), signal);
  const login = startCodex(settings, 'login', life);
  return new Promise((resolve) => {
    login.once('exit', (code) => resolve(code === 0));
  });
}

const Claims = v.pipe(
  v.string(),
  v.parseJson(),
  v.object({ 'https://api.openai.com/auth': v.object({ chatgpt_account_id: v.string() }) }),
);

/** The token itself says whose it is. */
function accountOf(token: string): string | undefined {
  const claims = v.safeParse(Claims, Buffer.from(token.split('.')[1] ?? '', 'base64url').toString());
  return claims.success ? claims.output['https://api.openai.com/auth'].chatgpt_account_id : undefined;
}

/** Starts the user's own program, which ends with `life` at the latest. */
function startCodex(
  settings: FeedServices['settings'],
  command: 'app-server' | 'login',
  life: Deadline,
): ChildProcessByStdio<Writable, Readable, null> {
  const isWindows = process.platform === 'win32';
  const program = settings.option('ZLM_CODEX') || 'codex';
  // On Windows npm installs it as `codex.cmd`, which only a shell can start. Elsewhere it takes the shell's place.
  const child = spawn(`${isWindows ? '' : 'exec '}${program} ${command}`, {
    shell: true,
    windowsHide: true,
    stdio: ['pipe', 'pipe', 'ignore'],
  });
  child.stdin.on('error', () => {}); // it has ended already
  child.once('exit', life.release);
  life.signal.addEventListener('abort', () => {
    if (isWindows) spawn('taskkill', ['/pid', String(child.pid), '/t', '/f']);
    else child.kill();
  });
  return child;
}
