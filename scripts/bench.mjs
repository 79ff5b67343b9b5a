// Speed, run by hand: `npm run bench` measures the page's start, a whole frame and every hot loop, each next to its
// floor; `npm run bench -- start` or `-- frame` one of the first two, `-- labelArbiter` the loops whose path has that word.
import { spawnSync } from 'node:child_process';
import { ensureBrowser } from './browser.mjs';
import { buildPage } from './build.mjs';
import { run, setUp } from './setup.mjs';

setUp();
await ensureBrowser();
const wanted = process.argv.slice(2);

/** These run the built page next to the bare engine. */
const WHOLE_PAGE = { start: 'scripts/bench/pageStart.ts', frame: 'scripts/bench/wholeFrame.ts' };
const scripts = Object.entries(WHOLE_PAGE).filter(([word]) => wanted.length === 0 || wanted.includes(word));
if (scripts.length > 0) {
  buildPage();
  run(process.execPath, ['node_modules/vite/bin/vite.js', 'build', '--config', 'scripts/bench/vite.config.ts']);
  for (const [, script] of scripts) run(process.execPath, ['--import', 'tsx', script]);
}
const loops = wanted.filter((word) => !(word in WHOLE_PAGE));
if (wanted.length === 0 || loops.length > 0) {
  for (const project of ['node', 'browser']) {
    const vitest = ['node_modules/vitest/vitest.mjs', 'bench', '--run', '--project', project, '--passWithNoTests'];
    if (spawnSync(process.execPath, [...vitest, ...loops], { stdio: 'inherit' }).status !== 0) process.exitCode = 1;
  }
}
