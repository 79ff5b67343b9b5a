// `npm run packs` fetches or renews the data packs that the repository leaves out.
import { fail, setUp } from './setup.mjs';

setUp();
const { register } = await import('tsx/esm/api');
register();
const { renewPacks } = await import('../server/packs/renewPacks.ts');

if (!(await renewPacks())) fail('Some packs could not be fetched; their old files stay.');
