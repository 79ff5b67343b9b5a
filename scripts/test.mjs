// Every check in one run: types, lint, floors, unused code, tests in Node and in Chromium, and the journeys.
// With paths, only the tests in those files and folders.

import { spawnSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { relative } from 'node:path';
import { ensureBrowser } from './browser.mjs';
import { buildPage } from './build.mjs';
import { reachOf, sourceFiles } from './imports.mjs';
import { fail, root, run, setUp } from './setup.mjs';

const paths = process.argv.slice(2).map((path) => relative(root, path).replaceAll('\\', '/'));
setUp();
/** @param {string[]} args */
const node = (args) => run(process.execPath, args);

if (paths.length === 0) {
  for (const project of ['src', 'contract', 'server'])
    node(['node_modules/typescript/bin/tsc', '-p', `tsconfig.${project}.json`]);
  node(['node_modules/@biomejs/biome/bin/biome', 'check', '--error-on-warnings', '--diagnostic-level=warn']);
  node(['scripts/floors.mjs']);
  node(['node_modules/knip/bin/knip.js', '--no-progress']);
}

const files = sourceFiles('src', 'contract', 'server', 'world', 'scripts', 'tests').filter(
  (file) => file.endsWith('.test.ts') && (paths.length === 0 || paths.some((path) => file.startsWith(path))),
);
if (files.length === 0) fail(`There are no tests in ${paths.join(', ')}.`);
const kinds = files.map(kindOf);
const [inNode = [], panels = [], globes = [], journeys = []] = ['inNode', 'panels', 'globes', 'journeys'].map((kind) =>
  files.filter((_, index) => kinds[index] === kind),
);

/** A group that fails doesn't stop the later ones: a run is too long to learn of one fault at a time. */
const failed = new Set();
vitest('node', inNode);
if (inNode.length < files.length) await ensureBrowser();
vitest('browser', panels, { ZLM_PANELS_ONLY: '1' });
vitest('browser', globes);
if (journeys.length > 0) buildPage();
vitest('journeys', journeys);
if (failed.size > 0) fail(`Tests failed in: ${[...failed].join(', ')}.`);

/** @param {string} file */
function kindOf(file) {
  if (file.startsWith('tests/')) return 'journeys';
  if (!file.endsWith('.browser.test.ts')) return 'inNode';
  const drawsGlobe = [...reachOf(file)].some((path) => readFileSync(path, 'utf8').includes('new CesiumWidget('));
  return drawsGlobe ? 'globes' : 'panels';
}

/**
 * @param {string} project
 * @param {string[]} chosen
 * @param {NodeJS.ProcessEnv} [env]
 */
function vitest(project, chosen, env) {
  if (chosen.length === 0) return;
  // All of the Node tests would make a longer command line than some systems take.
  const named = project === 'node' && paths.length === 0 ? [] : chosen;
  const args = ['node_modules/vitest/vitest.mjs', 'run', '--project', project, '--silent=passed-only', ...named];
  const { status } = spawnSync(process.execPath, args, { stdio: 'inherit', env: { ...process.env, ...env } });
  if (status !== 0) failed.add(project);
}
