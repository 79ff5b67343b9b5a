// Every check in one run: types, lint, tests in Node, tests in Chromium, journeys through the whole application.

import { ensureBrowser } from './browser.mjs';
import { buildPage } from './build.mjs';
import { run, setUp } from './setup.mjs';

setUp();
const node = (...args) => run(process.execPath, args);

for (const project of ['src', 'contract', 'server'])
  node('node_modules/typescript/bin/tsc', '-p', `tsconfig.${project}.json`);
node('node_modules/@biomejs/biome/bin/biome', 'check', '--error-on-warnings', '--diagnostic-level=warn');
await ensureBrowser();
buildPage();
// One after the other: side by side the browser tests starve each other and time out.
for (const project of ['node', 'browser', 'journeys'])
  node('node_modules/vitest/vitest.mjs', 'run', '--project', project);
