import { availableParallelism } from 'node:os';
import { playwright } from '@vitest/browser-playwright';
import { defineConfig } from 'vitest/config';
import { findBrowser } from './scripts/browser.mjs';

// Without a graphics card the processor draws every globe: more of them at once would starve each other.
// Journeys have been steady with one more.
const MAX_GLOBES = Math.max(1, Math.floor((availableParallelism() * 3) / 8));
const MAX_JOURNEYS = Math.max(1, Math.floor(availableParallelism() / 2));
const patience = { setupFiles: ['scripts/patience.ts'], expect: { poll: { timeout: 20_000 } } };

export default defineConfig({
  test: {
    // What the server and the page log is shown for failed tests only.
    silent: 'passed-only',
    projects: [
      {
        test: {
          name: 'node',
          ...patience,
          include: ['{src,contract,server,world,scripts}/**/*.test.ts'],
          exclude: ['**/*.browser.test.ts'],
          benchmark: { include: ['{src,contract,server,world}/**/*.bench.ts'], exclude: ['**/*.browser.bench.ts'] },
          environment: 'node',
          // Worker threads take seconds to start on a busy machine.
          testTimeout: 60_000,
          hookTimeout: 60_000,
          // As one file: left in its 1,279, the globe engine takes each test file that needs it two seconds to load.
          deps: { optimizer: { ssr: { enabled: true, include: ['@cesium/engine'] } } },
          // The FM demodulator uses WebAssembly instructions that Node 20 offers only on request.
          execArgv: process.versions.node.startsWith('20.') ? ['--experimental-wasm-relaxed-simd'] : [],
        },
      },
      {
        extends: './vite.config.ts',
        test: {
          name: 'browser',
          ...patience,
          include: ['src/**/*.browser.test.ts'],
          // Tests of panels draw no globe, so they may take all processors.
          maxWorkers: process.env.ZLM_PANELS_ONLY ? undefined : MAX_GLOBES,
          testTimeout: 90_000,
          hookTimeout: 90_000,
          benchmark: { include: ['src/**/*.browser.bench.ts'] },
          browser: {
            enabled: true,
            headless: true,
            // The default window is as narrow as a phone.
            viewport: { width: 1440, height: 900 },
            screenshotFailures: false,
            connectTimeout: 180_000,
            instances: [{ browser: 'chromium' }],
            provider: playwright({
              launchOptions: {
                executablePath: findBrowser(),
                args: ['--use-angle=swiftshader', '--enable-unsafe-swiftshader', '--disable-background-networking'],
              },
            }),
          },
        },
      },
      {
        test: {
          name: 'journeys',
          ...patience,
          include: ['tests/**/*.test.ts'],
          environment: 'node',
          testTimeout: 300_000,
          hookTimeout: 300_000,
          maxWorkers: MAX_JOURNEYS,
          // Journeys of one worker share a simulated Earth: its painters take seconds to learn it.
          isolate: false,
          // Vitest demands it of projects with different numbers of workers.
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
