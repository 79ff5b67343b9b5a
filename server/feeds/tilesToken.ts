import { createSign } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import * as v from 'valibot';
import type { TilesToken } from '../../contract/core.ts';
import { HttpError } from '../http/httpError.ts';
import { HOUR_MS, MINUTE_MS, SECOND_MS } from '../upstream/upstream.ts';
import type { Feed, FeedServices } from './feed.ts';

/** Google demands this scope. The page gets the token, so the account must have no other rights. */
const SCOPE = 'https://www.googleapis.com/auth/cloud-platform';
const AUDIENCE = 'https://oauth2.googleapis.com/token';
/** The page's start waits for the answer. */
const PATIENCE_MS = 1500;

/** Lets the page load Google's 3D tiles without a key, in the name of the owner's service account. */
export const tilesToken: Feed = (services) => {
  const account = readAccount(services);
  const mint = () => mintToken(services, account!);
  if (account) mint().catch(() => {}); // ahead, so that the first page finds it ready
  return [
    {
      method: 'GET',
      path: '/api/google/tiles-token',
      async handle() {
        if (!account) throw new HttpError(503, 'This server has no Google service account.');
        const { value } = await mint().catch((cause) => {
          throw new HttpError(503, 'Google gave no access just now.', { cause });
        });
        if (value.expiresAt <= services.now()) throw new HttpError(503, 'Google gave no access just now.');
        return Response.json(value);
      },
    },
  ];
};

/**
 * A page that asks again was refused, or its token runs out: then one minute old is too old. While Google is slow or
 * away the last token serves on.
 */
function mintToken({ settings, upstream, now }: FeedServices, account: Account) {
  return upstream.share({
    key: `tiles token ${account.client_email}`,
    freshMs: MINUTE_MS,
    staleMs: HOUR_MS,
    failureMs: MINUTE_MS,
    patienceMs: PATIENCE_MS,
    async make(signal): Promise<TilesToken> {
      const askedAt = now();
      const answer = await upstream.fetch({
        url: `${settings.addresses.googleOauth}/token`,
        headers: { 'content-type': 'application/x-www-form-urlencoded' },
        body: new URLSearchParams({
          grant_type: 'urn:ietf:params:oauth:grant-type:jwt-bearer',
          assertion: signedClaim(account, Math.floor(askedAt / SECOND_MS)),
        }).toString(),
        signal,
      });
      const { access_token, expires_in } = v.parse(Token, answer.json());
      return { accessToken: access_token, expiresAt: askedAt + expires_in * SECOND_MS };
    },
  });
}

const Token = v.object({
  access_token: v.pipe(v.string(), v.nonEmpty()),
  expires_in: v.pipe(v.number(), v.minValue(1)),
});

const Account = v.object({
  client_email: v.pipe(v.string(), v.nonEmpty()),
  private_key: v.pipe(v.string(), v.nonEmpty()),
});
type Account = v.InferOutput<typeof Account>;

function readAccount({ settings, log }: FeedServices): Account | undefined {
  const path = settings.option('ZLM_GOOGLE_TILES_ACCOUNT');
  if (!path) return undefined;
  try {
    return v.parse(Account, JSON.parse(readFileSync(resolve(dirname(settings.envFile), path), 'utf8')));
  } catch {
    // Its own words could quote the key.
    log.problem('ZLM_GOOGLE_TILES_ACCOUNT names no readable key file of a Google service account');
    return undefined;
  }
}

function signedClaim({ client_email, private_key }: Account, nowS: number): string {
  const claim = { iss: client_email, scope: SCOPE, aud: AUDIENCE, iat: nowS, exp: nowS + 3600 };
  const text = [{ alg: 'RS256', typ: 'JWT' }, claim]
    .map((part) => Buffer.from(JSON.stringify(part)).toString('base64url'))
    .join('.');
  return `${text}.${createSign('RSA-SHA256').update(text).sign(private_key, 'base64url')}`;
}
