import { readFile, realpath } from 'node:fs/promises';
import {
  PROVIDER_KEY_NAMES,
  PROVIDER_KEYS,
  type ProviderKeyName,
  type ProviderKeyStatus,
} from '../../contract/keySetupCore.ts';
import { editEnvText } from '../files/editEnvText.ts';
import { readEnvText } from '../files/readEnvText.ts';
import { writeFileAtomically } from '../files/writeFileAtomically.ts';
import { readJsonBody } from '../http/body.ts';
import { HttpError } from '../http/httpError.ts';
import type { Route } from '../http/route.ts';
import { type Settings, withSavedKeys } from '../settings.ts';

export interface SetupRoutesOptions {
  settings: Settings;
  /** Called once the keys are saved, before the answer goes out. */
  onSaved: () => void;
}

const MAX_BODY_BYTES = 64 * 1024;

/** Lets the page's settings panel see which provider keys are set, and change those in our own `.env`. */
export function createSetupRoutes({ settings, onSaved }: SetupRoutesOptions): readonly Route[] {
  return [
    { method: 'GET', path: '/api/setup/status', handle: () => Response.json(describeKeys(settings)) },
    {
      method: 'POST',
      path: '/api/setup/keys',
      async handle(request) {
        if (!/^application\/json\s*(;|$)/i.test(request.headers.get('content-type') ?? '')) {
          throw new HttpError(400, 'Keys must be sent as JSON.');
        }
        const changes = checkChanges(await readJsonBody(request, MAX_BODY_BYTES), settings.externalKeys);
        await inTurn(() => saveChanges(settings.envFile, changes)).catch((cause) => {
          if (cause instanceof HttpError) throw cause;
          throw new HttpError(500, 'The .env file could not be changed; nothing was saved.', { cause });
        });
        onSaved();
        const status = describeKeys(withSavedKeys(settings));
        return Response.json({ ok: true, error: null, status, saved: Object.keys(changes) });
      },
    },
  ];
}

/** Tells about every provider, never a key itself. */
function describeKeys({ keys, externalKeys }: Settings) {
  const rows = PROVIDER_KEYS.map(({ hidden, ...row }): ProviderKeyStatus => {
    const names = row.envVars as readonly ProviderKeyName[];
    const set = names.every((name) => keys[name]);
    // A half-set pair stays open, so that its other half can be added.
    const managed =
      set && names.some((name) => externalKeys.has(name))
        ? 'external'
        : names.some((name) => keys[name] && !externalKeys.has(name))
          ? 'file'
          : undefined;
    return { ...row, set, managed };
  });
  return { keys: rows, setCount: rows.filter(({ set }) => set).length, total: rows.length, store: 'env-file' };
}

type KeyChanges = Partial<Record<ProviderKeyName, string | null>>;

/** Anything else could set any variable of this server, or break out of its line in the file. */
function checkChanges(body: unknown, externalKeys: ReadonlySet<ProviderKeyName>): KeyChanges {
  if (typeof body !== 'object' || body === null || Array.isArray(body) || Object.keys(body).length === 0) {
    throw new HttpError(400, 'There is no key to save.');
  }
  const changes: KeyChanges = {};
  for (const [name, value] of Object.entries(body)) {
    if (!isKeyName(name)) throw new HttpError(400, 'Only provider keys can be saved here.');
    if (externalKeys.has(name)) throw new HttpError(400, `${name} is set outside this app: change it there.`);
    // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what must not get in.
    if (value !== null && (typeof value !== 'string' || /[\u0000-\u001f\u007f-\u009f\u2028\u2029]/.test(value))) {
      throw new HttpError(400, `The value for ${name} is no key.`);
    }
    changes[name] = value?.trim() || null;
  }
  return changes;
}

const isKeyName = (name: string): name is ProviderKeyName => (PROVIDER_KEY_NAMES as readonly string[]).includes(name);

async function saveChanges(envFile: string, changes: KeyChanges): Promise<void> {
  // Some keep their settings elsewhere and link to them.
  const path = await realpath(envFile).catch(() => envFile);
  const bytes = await readFile(path).catch((cause) => {
    if (cause.code === 'ENOENT') return Buffer.alloc(0);
    throw cause;
  });
  const text = readEnvText(bytes);
  if (text === null) throw new HttpError(409, 'The .env file is not UTF-8 text. Save it as UTF-8, then try again.');
  await writeFileAtomically(path, editEnvText(text, changes), { flush: true });
}

let lastTurn: Promise<unknown> = Promise.resolve();

/** One change after the other, or the later would undo the earlier. */
function inTurn<T>(work: () => Promise<T>): Promise<T> {
  const turn = lastTurn.then(work);
  lastTurn = turn.catch(() => {});
  return turn;
}
