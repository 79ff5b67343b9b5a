// `npm run packs` fetches the outlines of seas and physical regions, which the repository leaves out.
import { fail, setUp } from './setup.mjs';

setUp();
const { register } = await import('tsx/esm/api');
register();
const { makeOutsidePacks } = await import('./outsidePacks.ts');

try {
  await makeOutsidePacks('packs');
  console.log('Restart the server to use them.');
} catch (error) {
  fail(error.message);
}
