// The script time of a whole frame with flights, ships, satellites and Detection on, next to the bare engine drawing as
// many still sprites at the same places.
import type { Page } from 'playwright';
import { lookDownOn, untilReady } from '../../tests/journey.ts';
import { median, printComparison, startComparison } from './comparison.ts';

const LAYERS = ['flights', 'ais-live-vessels', 'satellites'];
/** The North Atlantic with both its shores, where most of the traffic is. */
const VIEW = { lat: 40, lon: -35, heightM: 12_000_000 };
const ROUNDS = 7;
/** The first rounds let the browser compile the hot loops. */
const WARM_UP_ROUNDS = 8;
/** A second, so that every job with a pace of its own gets its turns. */
const FRAMES_PER_ROUND = 60;
const PATIENCE = { timeout: 240_000, polling: 250 };

/** What a graphics card would do. Here the processor would, and the script would wait for it. */
const SKIP_GRAPHICS = `for (const name of ['clear', 'blitFramebuffer', 'drawArrays', 'drawElements', 'drawArraysInstanced', 'drawElementsInstanced']) {
  WebGL2RenderingContext.prototype[name] = () => {};
}`;

/**
 * From here on, time passes only in `runFrames`, at 60 frames a second. On a slow machine every frame would otherwise
 * pay for the jobs that are meant for one frame in five or in sixty.
 */
const TAKE_OVER_CLOCK = `{
  const { scene, camera } = __zelmora.viewer;
  const [RealDate, epochMs] = [Date, Date.now() - performance.now()];
  const waiting = new Map();
  let [nowMs, lastId, drawn] = [performance.now(), 1e9, 0];
  performance.now = () => nowMs;
  Date = class extends RealDate {
    constructor(...parts) { parts.length > 0 ? super(...parts) : super(Date.now()); }
    static now() { return Math.floor(epochMs + nowMs); }
  };
  requestAnimationFrame = (callback) => (waiting.set(++lastId, callback), lastId);
  cancelAnimationFrame = (id) => waiting.delete(id);
  scene.postRender.addEventListener(() => drawn++);
  // In a timer, because only there does the browser count it as script.
  window.runFrames = (count, turnRad) => new Promise((resolve) => setTimeout(() => {
    drawn = 0;
    for (let frame = 0; frame < count; frame++) {
      nowMs += 17;
      if (turnRad) camera.rotateRight(turnRad);
      for (const [id, callback] of [...waiting]) if (waiting.delete(id)) callback(nowMs);
    }
    resolve(drawn);
  }));
}`;

/** Of every billboard and point, also of those behind the Earth. */
const SPRITE_POSITIONS = `(function positionsIn(thing) {
  if (thing.show === false && thing.get) return [];
  if (thing.get) return Array.from({ length: thing.length }, (_, index) => positionsIn(thing.get(index))).flat();
  return thing.position ? [{ ...thing.position }] : [];
})(__zelmora.viewer.scene.primitives)`;

const { journey, bareAddress } = await startComparison();
try {
  const page = await open(`/#v=2&lat=${VIEW.lat}&lon=${VIEW.lon}&alt=${VIEW.heightM}&pitch=-90`);
  await untilReady(page);
  await page.evaluate(`__zelmora.styleManager.setDetection({ enabled: true })`);
  for (const id of LAYERS) {
    await page.evaluate(`__zelmora.dataManager.setEnabled('${id}', true, { origin: 'user' })`);
    await page.waitForFunction(`__zelmora.dataManager.layers.get('${id}').module.getStats().count > 0`, null, PATIENCE);
  }
  const measurePage = await settle(page);
  const positions = await page.evaluate<unknown[]>(SPRITE_POSITIONS);

  const bare = await open(bareAddress);
  await bare.waitForFunction('window.__zelmora?.viewer.camera.positionCartographic.height < 1000', null, PATIENCE);
  await bare.evaluate(`addSprites(${JSON.stringify(positions)})`);
  const measureBare = await settle(bare);

  for (const [camera, turnRad] of [
    ['at rest', 0],
    ['turning', 0.0005],
  ] as const) {
    const times = { page: [] as number[], bare: [] as number[] };
    for (let round = 0; round < WARM_UP_ROUNDS + ROUNDS; round++) {
      const thereAndBack = round % 2 ? -turnRad : turnRad;
      times.page.push(await measurePage(thereAndBack));
      times.bare.push(await measureBare(thereAndBack));
    }
    const brackets = await page.evaluate('__zelmora.styleManager.getDetectionDiagnostics().visibleCount');
    printComparison(
      `Script time of a frame with ${positions.length} sprites and ${brackets} brackets, the camera ${camera} (median)`,
      median(times.page.slice(WARM_UP_ROUNDS)),
      median(times.bare.slice(WARM_UP_ROUNDS)),
      2,
    );
  }
} finally {
  await journey.end();
}

async function open(address: string): Promise<Page> {
  const { page } = await journey.open(address);
  await page.evaluate(SKIP_GRAPHICS);
  return page;
}

/** Waits for the view and stops the page's clock. Returns what runs one round, and answers a frame's processor time. */
async function settle(page: Page): Promise<(turnRad: number) => Promise<number>> {
  await lookDownOn(page, VIEW);
  await page.evaluate(
    'new Promise((resolve) => void __zelmora.viewer.scene.postRender.addEventListener(() => resolve()))',
  );
  await page.waitForFunction('__zelmora.viewer.scene.globe.tilesLoaded', null, PATIENCE);
  await page.evaluate(TAKE_OVER_CLOCK);
  // The frames that were asked for before still come from the browser.
  while ((await page.evaluate('runFrames(1, 0)')) === 0);

  const session = await page.context().newCDPSession(page);
  await session.send('Performance.enable', { timeDomain: 'threadTicks' });
  const scriptMs = async () => {
    const { metrics } = await session.send('Performance.getMetrics');
    return 1000 * metrics.find(({ name }) => name === 'ScriptDuration')!.value;
  };
  return async (turnRad) => {
    const beforeMs = await scriptMs();
    const drawn = await page.evaluate<number>(`runFrames(${FRAMES_PER_ROUND}, ${turnRad})`);
    if (drawn !== FRAMES_PER_ROUND) throw new Error(`Only ${drawn} of ${FRAMES_PER_ROUND} frames were drawn.`);
    return ((await scriptMs()) - beforeMs) / drawn;
  };
}
