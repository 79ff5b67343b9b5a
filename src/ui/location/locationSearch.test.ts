import { expect, test } from 'vitest';
import type { SearchAnswer } from '../../places/flights/searchAndFlyTo.ts';
import { LocationSearch } from './locationSearch.ts';

const FOUND = { label: 'Oslo', place: { lat: 0, lon: 0 }, navigationMode: 'city-overview', rangeM: null };

function setUp() {
  const navigation = { generation: 0 };
  const calls: {
    signal: AbortSignal;
    beforeFly(): boolean;
    resolve(answer: SearchAnswer): void;
    reject(error: Error): void;
  }[] = [];
  const runner = new LocationSearch({
    reserve() {
      const generation = ++navigation.generation;
      return { generation, isCurrent: () => generation === navigation.generation, claim: () => true };
    },
    search: (_, options) => new Promise((resolve, reject) => calls.push({ ...options, resolve, reject })),
  });
  const events: string[] = [];
  runner.subscribe(({ change }) => change && events.push(`${change.type} ${change.query}`));
  return { runner, calls, events, navigation };
}

test('a new search replaces the running one, whose late failure is silent', async () => {
  const { runner, calls, events } = setUp();
  const runs = [runner.run('Rome'), runner.run(' Oslo ')];
  expect([calls[0]!.signal.aborted, calls[0]!.beforeFly(), calls[1]!.beforeFly()]).toEqual([true, false, true]);
  calls[0]!.reject(new Error('late'));
  await runs[0];
  expect(runner.getState().searching).toBe(true);
  calls[1]!.resolve(FOUND);
  await runs[1];
  expect(events).toEqual(['started Rome', 'started Oslo', 'settled Rome', 'found Oslo', 'settled Oslo']);
  expect(runner.getState()).toMatchObject({ status: 'found', searching: false, destination: FOUND });
});

test('another navigation cancels a search; after its end the runner starts none', async () => {
  const { runner, calls, events, navigation } = setUp();
  const run = runner.run('Rome');
  navigation.generation++;
  calls[0]!.resolve(null);
  await run;
  expect([runner.getState().status, events]).toEqual(['cancelled', ['started Rome', 'settled Rome']]);
  runner.destroy();
  await runner.run('Oslo');
  expect([runner.getState().status, calls.length]).toEqual(['disposed', 1]);
});
