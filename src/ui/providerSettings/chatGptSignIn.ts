import { pause } from '../../lib/abort.ts';

export interface ChatGptSignInOptions {
  /** Asks the companion server. */
  request: (path: string, init?: RequestInit) => Promise<Response>;
  /** Tells the user how it goes. */
  say: (text: string) => void;
  signal: AbortSignal;
}

interface SignInStatus {
  readonly available?: boolean;
  readonly code?: string | null;
  readonly error?: string | null;
  readonly loginFailed?: boolean;
}

const PATIENCE_MS = 120_000;
const ASK_EVERY_MS = 1000;
const SELECTED = 'ChatGPT OAuth selected for cloud voice. Your API key stays saved and available.';

/** Finds this machine's ChatGPT sign-in, or has the user make one. The text tells how it ended. */
export async function signInToChatGpt(options: ChatGptSignInOptions): Promise<{ signedIn: boolean; text: string }> {
  const { request, say } = options;
  say('Checking local ChatGPT OAuth sign-in…');
  const status = await readStatus(options, 'Could not check ChatGPT sign-in.');
  if (status.available) return { signedIn: true, text: SELECTED };

  const hasExpired = status.code === 'CODEX_OAUTH_REAUTH_REQUIRED';
  say(hasExpired ? 'ChatGPT sign-in expired. Opening sign-in again…' : 'Opening ChatGPT sign-in in your browser…');
  const response = await request('/api/realtime/oauth-login', { method: 'POST' });
  const login = await readAnswer(response);
  if (!response.ok) {
    const text = login.error || status.error || 'Could not start ChatGPT sign-in on this machine.';
    return { signedIn: false, text };
  }
  if (login.available) return { signedIn: true, text: SELECTED };

  say('Finish ChatGPT sign-in in the browser. Waiting for it to complete…');
  return (await waitForOauthSignIn(options))
    ? { signedIn: true, text: 'ChatGPT sign-in complete. OAuth will be used for the next cloud voice session.' }
    : { signedIn: false, text: 'ChatGPT sign-in timed out. Click USE CHATGPT OAUTH to try again.' };
}

async function waitForOauthSignIn(options: ChatGptSignInOptions): Promise<boolean> {
  const failureText = 'Could not check ChatGPT sign-in. Try again.';
  const deadline = Date.now() + PATIENCE_MS;
  while (Date.now() < deadline) {
    const { available, loginFailed, error } = await readStatus(options, failureText);
    if (loginFailed) throw new Error(error || failureText);
    if (available) return true;
    await pause(ASK_EVERY_MS, options.signal);
  }
  return false;
}

async function readStatus({ request }: ChatGptSignInOptions, failureText: string): Promise<SignInStatus> {
  const response = await request('/api/realtime/oauth-status');
  const status = await readAnswer(response);
  if (!response.ok) throw new Error(status.error || failureText);
  return status;
}

async function readAnswer(response: Response): Promise<SignInStatus> {
  return (await response.json().catch(() => null)) ?? {};
}
