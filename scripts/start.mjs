// `npm start` serves the built page, `npm run dev` the live one, `npm run world` either over the simulated outside world.
import { spawn } from 'node:child_process';
import { buildPage } from './build.mjs';
import { root, setUp } from './setup.mjs';

const dev = process.argv.includes('--dev');
const world = process.argv.includes('--world');

setUp();
if (!dev) buildPage();

const program = world ? 'world/main.ts' : 'server/main.ts';
const server = spawn(process.execPath, ['--import', 'tsx', program, ...(dev ? ['--dev'] : [])], {
  cwd: root,
  stdio: 'inherit',
});
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, (received) => server.kill(received));
server.on('exit', (code, signal) => process.exit(code ?? (signal === 'SIGINT' || signal === 'SIGTERM' ? 0 : 1)));
