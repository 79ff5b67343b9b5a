import type { WorldService } from '../service.ts';

/** Google's exchange of a service account's signed claim for a token. Signatures are taken on trust. */
export const googleOauth: WorldService = {
  name: 'google-oauth',
  settings: { ZLM_GOOGLE_OAUTH_URL: '' },

  async handle(request, path, { clock }) {
    if (path !== '/token' || request.method !== 'POST') return new Response(null, { status: 404 });
    const form = new URLSearchParams(await request.text());
    const nowS = Math.floor(clock.now() / 1000);
    const isRightGrant = form.get('grant_type') === 'urn:ietf:params:oauth:grant-type:jwt-bearer';
    if (!isRightGrant || !isValidClaim(form.get('assertion') ?? '', nowS)) {
      return Response.json({ error: 'invalid_grant', error_description: 'Invalid JWT.' }, { status: 400 });
    }
    return Response.json({ access_token: `${TOKEN}${nowS}`, expires_in: LIFE_S, token_type: 'Bearer' });
  },
};

const TOKEN = 'ya29.simulated-';
const LIFE_S = 3599;

/** A token tells when it was given. */
export function isValidToken(token: string, nowMs: number): boolean {
  const ageS = nowMs / 1000 - Number(token.startsWith(TOKEN) ? token.slice(TOKEN.length) : Number.NaN);
  return ageS > -60 && ageS < LIFE_S;
}

function isValidClaim(assertion: string, nowS: number): boolean {
  const [head, claim, signature] = assertion.split('.').map((part) => Buffer.from(part, 'base64url').toString());
  try {
    const { iss, scope, aud, iat, exp } = JSON.parse(claim ?? '');
    const isNow = Math.abs(iat - nowS) < 300 && exp > nowS && exp - iat <= 3600;
    const isForUs = aud === 'https://oauth2.googleapis.com/token' && /cloud-platform/.test(scope) && Boolean(iss);
    return JSON.parse(head ?? '').alg === 'RS256' && Boolean(signature) && isNow && isForUs;
  } catch {
    return false;
  }
}
