import { appendFile, mkdir, rename, stat } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { isRecord } from '../../../contract/values.ts';
import { VOICE_DEBUG_LOG_FILE, VOICE_DEBUG_LOG_PATH } from '../../../contract/voice.ts';
import { readJsonBody } from '../../http/body.ts';
import { HttpError } from '../../http/httpError.ts';
import type { Feed } from '../feed.ts';

const MAX_RECORD_BYTES = 1024 ** 2;
const MAX_FILE_BYTES = 10_000_000;

/** Keeps what the page logs of its voice sessions, a line each, in one file and the one before it. */
export const voiceDebugLog: Feed = ({ settings }) => {
  const file = resolve(dirname(settings.envFile), VOICE_DEBUG_LOG_FILE);
  let lastWrite: Promise<unknown> = Promise.resolve();
  return [
    {
      method: 'POST',
      path: VOICE_DEBUG_LOG_PATH,
      async handle(request) {
        const record = await readJsonBody(request, MAX_RECORD_BYTES);
        if (!isRecord(record)) throw new HttpError(400, 'A log record is a JSON object.');
        // One after the other, or two records could both rotate the file.
        const write = lastWrite.then(() => appendLine(file, `${JSON.stringify(record)}\n`));
        lastWrite = write.catch(() => {});
        await write;
        return new Response(null, { status: 204 });
      },
    },
  ];
};

async function appendLine(file: string, line: string): Promise<void> {
  const { size } = await stat(file).catch(() => ({ size: 0 }));
  if (size === 0) await mkdir(dirname(file), { recursive: true });
  else if (size + Buffer.byteLength(line) > MAX_FILE_BYTES) await rename(file, `${file}.1`);
  await appendFile(file, line, { mode: 0o600 }); // it holds what the user said
}
