import { startJourney } from '../../tests/journey.ts';

/** Ends with the first frame in which every tile of the view is loaded. */
const UNTIL_WHOLE = `new Promise((resolve) => {
  const look = () => {
    const globe = window.__zelmora?.viewer?.scene.globe;
    if (globe?.tilesLoaded && globe._surface._tilesToRender.length > 0) resolve(performance.now());
    else requestAnimationFrame(look);
  };
  look();
})`;
const ROUNDS = 5;
/** Browsers under test draw with the processor, which takes minutes over a large window. */
const WINDOW = { viewport: { width: 600, height: 400 } };

const journey = await startJourney();
try {
  const { ZLM_ESRI_IMAGERY_URL: imagery = '', ZLM_TERRAIN_URL: terrain = '' } = journey.world.settings;
  const bare = `/bench/bareGlobe.html?${new URLSearchParams({ imagery, terrain })}`;
  const pages = { 'the page': '/', 'the engine alone': bare };
  const times: Record<string, number[]> = Object.fromEntries(Object.keys(pages).map((name) => [name, []]));
  for (let round = 0; round <= ROUNDS; round++) {
    for (const [name, address] of Object.entries(pages)) {
      const { page } = await journey.open(address, WINDOW);
      const ms = (await page.evaluate(UNTIL_WHOLE)) as number;
      await page.context().close();
      if (round > 0) times[name]!.push(ms); // the first round draws the simulated Earth
    }
  }
  const [whole, floor] = Object.values(times).map((all) => all.sort((a, b) => a - b)[Math.floor(ROUNDS / 2)]!);
  console.log('From opening to the first frame with all tiles loaded (median):');
  console.log(`  the page          ${whole!.toFixed(0)} ms`);
  console.log(`  the engine alone  ${floor!.toFixed(0)} ms`);
  console.log(`  ratio             ${(whole! / floor!).toFixed(2)}`);
} finally {
  await journey.end();
}
