import { createLog } from '../../server/log.ts';
import { type Journey, startJourney } from '../../tests/journey.ts';

/** The application over the simulated Earth, with the server's log silenced, and the address of the bare engine. */
export async function startComparison(): Promise<{ journey: Journey; bareAddress: string }> {
  const journey = await startJourney(
    {},
    createLog(() => {}),
  );
  const { ZLM_ESRI_IMAGERY_URL: imagery = '', ZLM_TERRAIN_URL: terrain = '' } = journey.world.settings;
  return { journey, bareAddress: `/bench/bareGlobe.html?${new URLSearchParams({ imagery, terrain })}` };
}

export function median(values: readonly number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!;
}

/** Prints the page's time, its floor and their ratio. */
export function printComparison(title: string, pageMs: number, floorMs: number, digits = 0): void {
  console.log(`${title}:`);
  console.log(`  the page          ${pageMs.toFixed(digits)} ms`);
  console.log(`  the engine alone  ${floorMs.toFixed(digits)} ms`);
  console.log(`  ratio             ${(pageMs / floorMs).toFixed(2)}`);
}
