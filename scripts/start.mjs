// `npm start` serves the built page, `npm run dev` the live one, `npm run world` either over the simulated outside world.
import { spawn } from 'node:child_process';
import { buildPage } from './build.mjs';
import { root, setUp } from './setup.mjs';

const dev = process.argv.includes('--dev');
const world = process.argv.includes('--world');
const parent = process.ppid;

setUp();
if (!dev) buildPage();

const program = world ? 'world/main.ts' : 'server/main.ts';
const server = spawn(process.execPath, ['--import', 'tsx', program, ...(dev ? ['--dev'] : [])], {
  cwd: root,
  stdio: 'inherit',
});
// SIGHUP comes when the terminal window is closed.
const endings = ['SIGINT', 'SIGTERM', 'SIGHUP'];
for (const signal of endings) process.on(signal, (received) => server.kill(received));
// `kill` on npm ends only npm and its shell, and this program then gets another parent. On Windows it never does.
if (process.env.npm_lifecycle_event) setInterval(() => process.ppid === parent || server.kill(), 1000);
server.on('exit', (code, signal) => process.exit(code ?? (endings.includes(String(signal)) ? 0 : 1)));
