import { HttpError } from '../../http/httpError.ts';
import { SECOND_MS } from '../../upstream/upstream.ts';
import type { Feed } from '../feed.ts';
import { readCodexSignIn, signInToCodex } from './codex.ts';

const TIME_LIMIT_MS = 20 * SECOND_MS;

/** Lets POWER UP find this machine's ChatGPT sign-in, and the user renew it. */
export const voiceSignIn: Feed = (services) => {
  let login: 'none' | 'waiting' | 'failed' = 'none';

  return [
    {
      method: 'GET',
      path: '/api/realtime/oauth-status',
      timeLimitMs: TIME_LIMIT_MS,
      async handle() {
        // The page asks every second while the user signs in.
        const { method, token } = login === 'waiting' ? { method: null, token: null } : await readCodexSignIn(services);
        const available = token !== null;
        const loginFailed = !available && login === 'failed';
        return Response.json({
          available,
          loginFailed,
          error: loginFailed ? 'The ChatGPT sign-in was not completed.' : null,
          code: method === 'chatgpt' && !available ? 'CODEX_OAUTH_REAUTH_REQUIRED' : null,
        });
      },
    },
    {
      method: 'POST',
      path: '/api/realtime/oauth-login',
      timeLimitMs: TIME_LIMIT_MS,
      async handle() {
        const { method, token } = await readCodexSignIn(services);
        if (method && method !== 'chatgpt') {
          throw new HttpError(
            409,
            'Codex is signed in without ChatGPT on this machine: run "codex login" to change that.',
          );
        }
        if (!token && login !== 'waiting') {
          login = 'waiting';
          void signInToCodex(services).then((hasWorked) => {
            login = hasWorked ? 'none' : 'failed';
          });
        }
        return Response.json({ available: token !== null, error: null });
      },
    },
  ];
};
