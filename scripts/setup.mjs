// Brings a fresh clone to the point where everything else can run. Node's own modules only:
// nothing is installed yet when this starts.
import { spawnSync } from 'node:child_process';
import { cpSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';

export const root = fileURLToPath(new URL('..', import.meta.url));

/** Installs packages and lays out the globe engine's files; does nothing when both already stand. */
export function setUp() {
  const [major = 0, minor = 0] = process.versions.node.split('.').map(Number);
  if (major < 20 || (major === 20 && minor < 19)) {
    fail(`Zelmora needs Node 20.19 or later; this is ${process.versions.node}.`);
  }
  process.chdir(root);
  installPackages();
  copyEngineFiles();
}

/**
 * Runs a command and waits for it. When it fails, this program exits with the same status.
 * @param {string} command
 * @param {string[]} args
 * @param {import('node:child_process').SpawnSyncOptions} [options]
 */
export function run(command, args, options = {}) {
  const { status, error } = spawnSync(command, args, { cwd: root, stdio: 'inherit', ...options });
  if (error) fail(`${command} could not be started: ${error.message}`);
  if (status !== 0) process.exit(status ?? 1);
}

/**
 * @param {string} message
 * @returns {never}
 */
export function fail(message) {
  console.error(message);
  process.exit(1);
}

function installPackages() {
  const lock = readFileSync('package-lock.json', 'utf8');
  const installed = 'node_modules/.zelmora-lock.json';
  if (existsSync(installed) && readFileSync(installed, 'utf8') === lock) return;
  console.log('Installing packages…');
  run('npm', ['ci', '--no-audit', '--no-fund', '--loglevel=error'], { shell: process.platform === 'win32' });
  writeFileSync(installed, lock);
}

/** The engine loads its workers, pictures and WebAssembly by address, so they are served as plain files. */
function copyEngineFiles() {
  const engine = 'node_modules/@cesium/engine';
  const { version } = JSON.parse(readFileSync(`${engine}/package.json`, 'utf8'));
  const stamp = 'public/engine/version.txt';
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === version) return;
  rmSync('public/engine', { recursive: true, force: true });
  mkdirSync('public/engine', { recursive: true });
  for (const [from, to] of [
    ['Build/Workers', 'Workers'],
    ['Build/ThirdParty', 'ThirdParty'],
    ['Source/ThirdParty', 'ThirdParty'],
    ['Source/Assets', 'Assets'],
  ]) {
    cpSync(`${engine}/${from}`, `public/engine/${to}`, { recursive: true });
  }
  writeFileSync(stamp, version);
}
