/*
 * Saves the cost of a Vite build by keeping a SHA-256 hash of all build inputs in `dist/.sources`
 * and comparing it on the next call.
 */
import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { run } from './setup.mjs';

/** Builds the page unless the standing build was made from just these sources. */
export function buildPage() {
  const stamp = 'dist/.sources';
  const sources = fingerprint([
    'index.html',
    'vite.config.ts',
    'package-lock.json',
    'scripts',
    'src',
    'contract',
    'packs',
    'public',
  ]);
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === sources) return;
  console.log('Building the page…');
  run(process.execPath, ['node_modules/vite/bin/vite.js', 'build', '--logLevel', 'warn']);
  // Written only after the build step, so that the stamp describes sources that have been through
  // it.
  writeFileSync(stamp, sources);
}

/** @param {string[]} paths */
function fingerprint(paths) {
  const hash = createHash('sha256');
  /** @param {string} path */
  const visit = (path) => {
    if (path === 'public/engine' || !existsSync(path)) return;
    if (statSync(path).isDirectory()) {
      for (const name of readdirSync(path).sort()) visit(join(path, name));
    } else {
      // The zero bytes mark where path and content end; without them, file `ab` holding `c` would
      // hash like file `a` holding `bc`.
      hash.update(`${path}\0`).update(readFileSync(path)).update('\0');
    }
  };
  paths.forEach(visit);
  return hash.digest('hex');
}
