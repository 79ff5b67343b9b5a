import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { serveFeed } from '../../testing/serveFeed.ts';
import { voiceSignIn } from './voiceSignIn.ts';
import { voiceToken } from './voiceToken.ts';

const claims = { 'https://api.openai.com/auth': { chatgpt_account_id: 'account-1' } };
const token = `head.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.secret`;

const SIGNED_IN = { result: { authMethod: 'chatgpt', authToken: token } };
const SIGNED_OUT = { result: { authMethod: null, authToken: null } };
const EXPIRED = { result: { authMethod: 'chatgpt', authToken: null } };
const API_KEY = { result: { authMethod: 'apikey', authToken: 'sk-codex' } };
const TOO_OLD = { error: { code: -32600, message: 'unknown variant `getAuthStatus`' } };

/** A server beside a Codex CLI that is signed in like this, and whose `login` notes its process and runs `login`. */
function setUp(signIn: object | null, { login = '', fetchImpl = vi.fn<typeof fetch>() } = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'zelmora-codex-'));
  const [program, loginsFile] = [join(folder, 'codex.mjs'), join(folder, 'logins')];
  const code = `
    import { appendFileSync } from 'node:fs';
    import { createInterface } from 'node:readline';
    if (process.argv[2] === 'login') {
      appendFileSync(${JSON.stringify(loginsFile)}, process.pid + ' ');
      ${login}
    } else for await (const line of createInterface({ input: process.stdin })) {
      const { id, method } = JSON.parse(line);
      console.log(JSON.stringify(method === 'getAuthStatus' ? { id, ...${JSON.stringify(signIn)} } : { id, result: {} }));
    }`;
  if (signIn) writeFileSync(program, code);
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const lines: string[] = [];
  const call = serveFeed([voiceSignIn, voiceToken], {
    fetchImpl,
    env: { ZLM_CODEX: `"${process.execPath}" "${program}"`, OPENAI_API_KEY: 'sk-own' },
    writeLog: (line) => lines.push(line),
  });
  const ask = async (path: string, method = 'GET') => {
    const response = await call(`/api/realtime/${path}`, { method, headers: { origin: 'http://localhost' } });
    return { status: response.status, ...(await response.json()) };
  };
  const logins = () => (existsSync(loginsFile) ? readFileSync(loginsFile, 'utf8').trim().split(' ').map(Number) : []);
  return { ask, logins, lines };
}

const no = { status: 200, available: false, loginFailed: false, error: null, code: null };

// biome-ignore format: a table
test.each([
  ['a ChatGPT account', SIGNED_IN, { ...no, available: true }, { status: 200, available: true, error: null }],
  ['an API key', API_KEY, no, { status: 409, error: expect.stringContaining('without ChatGPT') }],
  ['a version without this question', TOO_OLD, { status: 503, error: expect.stringContaining('update') }, { status: 503 }],
  ['no program', null, { status: 503, error: expect.stringContaining('npm install -g @openai/codex') }, { status: 503 }],
])('with %s, no sign-in is started', async (_, signIn, status, login) => {
  const { ask, logins } = setUp(signIn);
  expect(await ask('oauth-status')).toEqual(status);
  expect(await ask('oauth-login', 'POST')).toMatchObject(login);
  expect(logins()).toEqual([]);
});

test('one sign-in waits for the user at a time, and ends with the server', async () => {
  let login = 0;
  onTestFinished(() => vi.waitFor(() => expect(() => process.kill(login, 0)).toThrow('ESRCH')));
  const { ask, logins } = setUp(EXPIRED, { login: 'setInterval(() => {}, 1000);' });
  expect(await ask('oauth-status')).toEqual({ ...no, code: 'CODEX_OAUTH_REAUTH_REQUIRED' });
  const press = () => ask('oauth-login', 'POST');
  expect(await Promise.all([press(), press()])).toEqual(Array(2).fill({ status: 200, available: false, error: null }));
  expect(await ask('oauth-status')).toEqual(no);
  await vi.waitFor(() => expect(logins()).toHaveLength(1));
  login = logins()[0]!;
});

test('a sign-in that fails is told', async () => {
  const { ask } = setUp(SIGNED_OUT, { login: 'process.exit(1);' });
  await ask('oauth-login', 'POST');
  const failed = { ...no, loginFailed: true, error: expect.stringContaining('not completed') };
  await vi.waitFor(async () => expect(await ask('oauth-status')).toEqual(failed), 10_000);
});

// biome-ignore format: a table
test.each([
  ['opens a session, also while the key has no credit', SIGNED_IN, { value: 'ek_1', expires_at: 9 }, 200, { value: 'ek_1' }],
  ['is refused', SIGNED_IN, { error: token }, 403, { error: 'OpenAI refused the ChatGPT account.' }],
  ['has ended', SIGNED_OUT, {}, 200, { error: 'The ChatGPT sign-in has ended.' }],
])("the voice's ChatGPT sign-in %s", async (_, signIn, body, status, answer) => {
  const fetchImpl = vi.fn<typeof fetch>(async (_, init) => {
    const headers = new Headers(init!.headers);
    if (headers.get('authorization') === 'Bearer sk-own') return new Response(null, { status: 429 });
    expect([headers.get('authorization'), headers.get('chatgpt-account-id')]).toEqual([`Bearer ${token}`, 'account-1']);
    return Response.json(body, { status });
  });
  const { ask, lines } = setUp(signIn, { fetchImpl });
  expect(await ask('token')).toMatchObject({ status: 429 });
  const result = await ask('token?auth=oauth');
  expect(result).toMatchObject(answer);
  expect(JSON.stringify(result) + lines).not.toContain(token);
});
