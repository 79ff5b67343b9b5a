import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Browser, type BrowserContextOptions, chromium, type Page } from 'playwright';
import { findBrowser } from '../scripts/browser.mjs';
import type { Log } from '../server/log.ts';
import { OUTSIDE_PACKS } from '../server/packs/index.ts';
import { readSettings } from '../server/settings.ts';
import { startServer } from '../server/startServer.ts';
import type {} from '../src/start/toolsStage.ts';
import { FIRST_RUN_SESSION_KEY } from '../src/ui/firstRun/firstRunMissions.ts';
import { askEarth } from '../world/drawing/earthPainter.ts';
import { type RunningWorld, startWorld } from '../world/worldServer.ts';

/** It beeps. A page gets it only with the permission `microphone`; calls may go to this machine. */
const FAKE_MICROPHONE = ['--use-fake-device-for-media-stream', '--allow-loopback-in-peer-connection'];

/**
 * Leaves out the smoothing of edges, and the air round the globe, a shell of 130,000 triangles. Without a graphics card
 * they take two thirds of a frame, and no journey looks at them.
 */
const DRAW_PLAINLY = `{
  const { prototype } = WebGL2RenderingContext;
  const { drawElements, renderbufferStorageMultisample } = prototype;
  prototype.drawElements = function (mode, count, ...rest) {
    if (count < 300_000) drawElements.call(this, mode, count, ...rest);
  };
  prototype.renderbufferStorageMultisample = function (target, samples, ...rest) {
    renderbufferStorageMultisample.call(this, target, 0, ...rest);
  };
}`;

export interface Journey {
  readonly url: string;
  readonly world: RunningWorld;
  /** Opens the page in an empty browser. Errors that it logs are collected. The launcher shows only with `?welcome=1`. */
  open(address?: string, options?: BrowserContextOptions): Promise<Visit>;
  end(): Promise<void>;
}

export interface Visit {
  readonly page: Page;
  readonly errors: readonly string[];
}

/** The whole application over the simulated Earth: the built page, the real server, a real browser. */
export async function startJourney(settings: Record<string, string> = {}, log?: Log): Promise<Journey> {
  const world = await startWorld();
  const server = await startServerOver(world, settings, log);
  const browser: Browser = await chromium.launch({
    executablePath: findBrowser(),
    args: [
      '--use-angle=swiftshader',
      '--enable-unsafe-swiftshader',
      '--disable-background-networking',
      ...FAKE_MICROPHONE,
    ],
  });
  // The simulated Earth takes longer to learn its ground and places than the page waits for a picture. Asked over HTTP, it
  // would answer with a picture of an earlier run, and learn nothing.
  await askEarth('aerial', { z: 0, x: 0, y: 0 });
  await askEarth('findByName', { text: 'Denver' });

  return {
    url: server.url,
    world,
    async open(address = '/', options = {}) {
      const context = await browser.newContext({ viewport: { width: 1440, height: 900 }, ...options });
      context.setDefaultTimeout(90_000); // a click waits for two frames, which the processor draws
      await context.addInitScript(DRAW_PLAINLY);
      await context.addInitScript(`try { sessionStorage.setItem('${FIRST_RUN_SESSION_KEY}', 'dismissed'); } catch {}`);
      const page = await context.newPage();
      const errors: string[] = [];
      page.on('pageerror', (error) => errors.push(String(error)));
      page.on('console', (message) => message.type() === 'error' && errors.push(message.text()));
      await page.goto(new URL(address, server.url).href);
      return { page, errors };
    },
    async end() {
      await browser.close();
      await Promise.all([server.close(), world.close()]);
    },
  };
}

/** The real server with an empty cache of its own. */
export async function startServerOver(world: RunningWorld, settings: Record<string, string> = {}, log?: Log) {
  const folder = mkdtempSync(join(tmpdir(), 'zelmora-journey-'));
  const server = await startServer(
    readSettings(
      { ...world.settings, ZLM_FETCH_PACKS: 'off', ...settings, ZLM_CACHE_FOLDER: join(folder, 'cache') },
      join(folder, '.env'),
    ),
    { port: 0, now: world.clock.now, packs: OUTSIDE_PACKS, log },
  );
  return {
    url: server.url,
    async close() {
      await server.close();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

/** Waits until the loading screen is gone and the link's view has been restored, with all its layers. */
export async function untilReady(page: Page): Promise<void> {
  await page.locator('#loading-screen.hidden').waitFor({ state: 'attached', timeout: 60_000 });
  await page.waitForFunction(() => window.__zelmora?.application?.getState().status === 'ready');
  await page.evaluate(async () => {
    const { styleManager, dataManager } = window.__zelmora!;
    await styleManager.initialRestorePromise;
    for (const id of dataManager.layers.keys()) await dataManager.waitForLayerSettled(id);
  });
}

/** Puts the camera straight above a place, at once. */
export async function lookDownOn(page: Page, view: { lat: number; lon: number; heightM: number }): Promise<void> {
  await page.evaluate(({ lat, lon, heightM }) => {
    const { scene, camera } = window.__zelmora!.viewer;
    const place = camera.positionCartographic.clone();
    [place.latitude, place.longitude, place.height] = [(lat * Math.PI) / 180, (lon * Math.PI) / 180, heightM];
    camera.cancelFlight();
    camera.setView({
      destination: scene.ellipsoid.cartographicToCartesian(place),
      orientation: { heading: 0, pitch: -Math.PI / 2, roll: 0 },
    });
    scene.requestRender();
  }, view);
}

/** A minute of silence that a browser can play. */
export function silence(): Buffer {
  const wave = Buffer.alloc(44 + 480_000, 128);
  wave.write('RIFF____WAVEfmt \x10\0\0\0\x01\0\x01\0\x40\x1f\0\0\x40\x1f\0\0\x01\0\x08\0data', 'latin1');
  wave.writeUInt32LE(wave.length - 8, 4);
  wave.writeUInt32LE(wave.length - 44, 40);
  return wave;
}
