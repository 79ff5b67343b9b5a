import { HttpError } from '../../http/httpError.ts';
import type { Feed } from '../feed.ts';

export const NO_CHATGPT_SIGN_IN = 'This server can not sign in to ChatGPT; the voice needs OPENAI_API_KEY.';

/** The cloud voice could also sign in with this machine's ChatGPT account. This server offers only the key so far. */
export const voiceSignIn: Feed = () => [
  {
    method: 'GET',
    path: '/api/realtime/oauth-status',
    handle: () => Response.json({ available: false, loginFailed: false, error: null, code: null }),
  },
  {
    method: 'POST',
    path: '/api/realtime/oauth-login',
    handle() {
      const details = { available: false };
      throw new HttpError(501, NO_CHATGPT_SIGN_IN, { details });
    },
  },
];
