// Finds the Chromium that the browser tests drive, and installs one when the machine has none.
import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { run } from './setup.mjs';

const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'chrome'];
const USUAL_PLACES = [
  '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  '/Applications/Chromium.app/Contents/MacOS/Chromium',
  `${process.env.PROGRAMFILES}\\Google\\Chrome\\Application\\chrome.exe`,
];

/** The path of a Chromium or Chrome: named in ZLM_BROWSER, on PATH, in a usual place, or freshly installed. */
export async function ensureBrowser() {
  const found = findBrowser() ?? installDebianPackage() ?? (await installWithPlaywright());
  process.env.ZLM_BROWSER = found;
  return found;
}

export function findBrowser() {
  const named = process.env.ZLM_BROWSER;
  if (named) {
    if (existsSync(named)) return named;
    throw new Error(`ZLM_BROWSER names ${named}, which does not exist.`);
  }
  const onPath = (process.env.PATH ?? '').split(delimiter).flatMap((folder) => NAMES.map((name) => join(folder, name)));
  return [...onPath, ...USUAL_PLACES].find((path) => existsSync(path));
}

function installDebianPackage() {
  if (process.getuid?.() !== 0 || spawnSync('apt-get', ['--version']).status !== 0) return undefined;
  console.log('Installing Chromium for the browser tests…');
  /** @type {import('node:child_process').SpawnSyncOptions} */
  const quietly = {
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    stdio: ['ignore', 'ignore', 'inherit'],
  };
  run('apt-get', ['update', '-qq'], quietly);
  run('apt-get', ['install', '-y', '-qq', 'chromium'], quietly);
  return findBrowser();
}

async function installWithPlaywright() {
  run(process.execPath, ['node_modules/playwright/cli.js', 'install', 'chromium']);
  const { chromium } = await import('playwright');
  return chromium.executablePath();
}
