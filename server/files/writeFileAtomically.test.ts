import { mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { removeOldDrafts } from './writeFileAtomically.ts';

test('removes old drafts, and nothing else', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'zelmora-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const draftOf = (digit: string) => `.env.${'00000000-0000-0000-0000-000000000000'.replaceAll('0', digit)}.tmp`;
  for (const name of ['.env', 'mine.tmp', draftOf('1'), draftOf('2')]) {
    writeFileSync(join(folder, name), '');
    if (name !== draftOf('2')) utimesSync(join(folder, name), 0, 0);
  }
  await removeOldDrafts(folder);
  expect(readdirSync(folder).sort()).toEqual(['.env', draftOf('2'), 'mine.tmp']);
});
