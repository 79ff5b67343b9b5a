// `npm run packs` fetches or renews the data packs that the repository leaves out.
import { createInterface } from 'node:readline/promises';
import { fail, setUp } from './setup.mjs';

setUp();
const { register } = await import('tsx/esm/api');
register();
const { renewPacks } = await import('../server/packs/renewPacks.ts');

const request = process.argv[2];
if (request !== undefined && request !== 'cables') fail('Usage: npm run packs [-- cables]');
if (request) {
  const { CABLE_TERMS } = await import('../server/packs/infrastructurePacks.ts');
  const terminal = createInterface(process.stdin, process.stdout);
  const answer = await terminal.question(`${CABLE_TERMS}\n\nFetch them? [y/N] `);
  terminal.close();
  if (!/^y/i.test(answer)) process.exit(0);
}

if (!(await renewPacks(request))) fail('Some packs could not be fetched; their old files stay.');
