// The time from opening the page until a view has all its tiles, next to the bare engine with the same map and view.
// The bare engine is as it comes: it also draws the air behind the ground, which the page skips (engine/hiddenSky.ts).
import { setTimeout } from 'node:timers/promises';
import { median, printComparison, startComparison } from './comparison.ts';

const ROUNDS = 5;
/** Browsers under test draw with the processor, which takes minutes over a large window. */
const WINDOW = { viewport: { width: 600, height: 400 } };

/** The browser clears a closed page's graphics away in the background, which would slow the next start. */
const SETTLE_MS = 1_000;

/**
 * Both pages must end at the same view. Stopping at any loaded view would not do: a page that catches up with the
 * opening flight on the way would be done, and one that is a moment later would pay for the whole flight.
 */
const HIGH_VIEW = { prepare: 'camera.moveBackward(100);', belowM: 26_000 }; // who moves the camera ends the flight
const LOW_VIEW = { prepare: '', belowM: 601 };

const { journey, bareAddress } = await startComparison();
try {
  const cases = {
    page: { address: '/', ...HIGH_VIEW },
    bare: { address: bareAddress, ...HIGH_VIEW },
    flownPage: { address: '/', ...LOW_VIEW },
    flownBare: { address: bareAddress, ...LOW_VIEW },
  };
  const times = new Map(Object.values(cases).map((each) => [each, [] as number[]]));
  for (let round = 0; round <= ROUNDS; round++) {
    for (const [each, all] of times) {
      const ms = await timeStart(each);
      if (round > 0) all.push(ms); // the first round draws the simulated Earth
    }
  }
  const ms = (name: keyof typeof cases) => median(times.get(cases[name])!);
  printComparison('From opening to the first view with all tiles loaded (median)', ms('page'), ms('bare'));
  printComparison(
    'From opening to the end of the opening flight (4.5 s on both sides) with all tiles loaded',
    ms('flownPage'),
    ms('flownBare'),
  );
} finally {
  await journey.end();
}

/** `prepare` runs as soon as the page has published its parts. */
async function timeStart({ address, prepare, belowM }: { address: string; prepare: string; belowM: number }) {
  const { page } = await journey.open('about:blank', WINDOW);
  await page.addInitScript(`window.whole = new Promise((resolve) => {
    Object.defineProperty(window, '__zelmora', { configurable: true, set(value) {
      Object.defineProperty(window, '__zelmora', { value });
      const { viewer } = value;
      const { globe, camera } = viewer.scene;
      ${prepare}
      const look = () => {
        const isThere = camera.positionCartographic.height < ${belowM};
        const hasMap = viewer.imageryLayers.length > 0 && globe._surface._tilesToRender.some(({ level }) => level > 8);
        if (isThere && hasMap && globe.tilesLoaded) resolve(performance.now());
        else requestAnimationFrame(look);
      };
      look();
    } });
  })`);
  await page.goto(new URL(address, journey.url).href);
  const ms = await page.evaluate<number>('whole');
  await page.context().close();
  await setTimeout(SETTLE_MS);
  return ms;
}
