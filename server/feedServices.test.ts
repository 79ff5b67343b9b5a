import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { createFeedServices } from './feedServices.ts';
import { createLog } from './log.ts';
import { readSettings } from './settings.ts';

async function setUp() {
  const folder = await mkdtemp(join(tmpdir(), 'zelmora-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const settings = readSettings({}, join(folder, '.env'));
  const lines: string[] = [];
  const start = () => createFeedServices(settings, { now: Date.now, log: createLog((line) => lines.push(line)) });
  return { settings, lines, start };
}

test('heights outlive a restart', async () => {
  const { start } = await setUp();
  await start().heightRecords.write('cell', [1]);
  const { heightRecords } = start();
  expect([await heightRecords.read('cell'), await heightRecords.read('other')]).toEqual([[1], undefined]);
});

test('says once that the cache folder is not writable', async () => {
  const { settings, lines, start } = await setUp();
  await writeFile(settings.cacheFolder, 'a file where the folder should be');
  const { records, heightRecords } = start();
  await heightRecords.write('a', 1);
  await records.write('b', 2);
  expect(lines).toEqual([expect.stringContaining('not writable')]);
});
