import { join } from 'node:path';
import { messageOf } from '../../contract/messageOf.ts';
import { createFeedServices } from '../feedServices.ts';
import { createLog } from '../log.ts';
import { readSettings } from '../settings.ts';
import { fetchPack } from './fetchPacks.ts';
import { OUTSIDE_PACKS } from './index.ts';

/** Fetches the usual packs anew, or those that must be asked for by this name, and reports to the console. False when one failed. */
export async function renewPacks(request?: string): Promise<boolean> {
  const settings = readSettings(process.env, join(import.meta.dirname, '..', '..', '.env'));
  const services = createFeedServices(settings, { now: Date.now, log: createLog() });
  let allFetched = true;
  for (const pack of OUTSIDE_PACKS.filter(({ onRequest }) => onRequest === request)) {
    try {
      await fetchPack(pack, { ...services, settings, signal: new AbortController().signal });
      console.log(`${pack.file}: ${pack.title}`);
    } catch (error) {
      console.error(`${pack.file}: ${messageOf(error)}`);
      allFetched = false;
    }
  }
  return allFetched;
}
