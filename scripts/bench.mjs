// Speed, run by hand: `npm run bench` measures the page's start and every hot loop, each next to its floor;
// `npm run bench -- start` the start alone, `npm run bench -- labelArbiter` the loops whose path has that word.
import { spawnSync } from 'node:child_process';
import { ensureBrowser } from './browser.mjs';
import { buildPage } from './build.mjs';
import { run, setUp } from './setup.mjs';

setUp();
await ensureBrowser();
const wanted = process.argv.slice(2);

if (wanted.length === 0 || wanted.includes('start')) {
  buildPage();
  run(process.execPath, ['node_modules/vite/bin/vite.js', 'build', '--config', 'scripts/bench/vite.config.ts']);
  run(process.execPath, ['--import', 'tsx', 'scripts/bench/pageStart.ts']);
}
const loops = wanted.filter((word) => word !== 'start');
if (wanted.length === 0 || loops.length > 0) {
  for (const project of ['node', 'browser']) {
    const vitest = ['node_modules/vitest/vitest.mjs', 'bench', '--run', '--project', project, '--passWithNoTests'];
    spawnSync(process.execPath, [...vitest, ...loops], { stdio: 'inherit' });
  }
}
