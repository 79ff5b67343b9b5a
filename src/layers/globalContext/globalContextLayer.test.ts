import { expect, test } from 'vitest';
import { formatAwarenessDistance, formatCohortCount } from './contextText.ts';
import { createTestContext } from './testing/testContext.ts';

function following(fleets: Parameters<typeof createTestContext>[0]) {
  const made = createTestContext(fleets);
  const { context } = made;
  void made.enable();
  made.layers.flights!.trackById!('a');
  const subject = () => context.getContextSnapshot()?.subject.id;
  const walk = (steps: string) =>
    [...steps].map((step) => (step === '>' ? context.navigateNext() : context.navigatePrevious()) && subject());
  return { ...made, subject, walk };
}

test('lists what is within 250 km without the subject, and a feed that is off or stale as unknown', () => {
  const { context, stats, walk } = following({ flights: { c: 200, a: 0, b: 30, far: 300 }, military: {} });
  const cohorts = () =>
    context.getContextSnapshot()!.cohorts.map((cohort) => `${formatCohortCount(cohort)} ${cohort.reason}`);
  expect(
    context.getContextSnapshot()!.cohorts[0]!.nearest.map(({ distanceM }) => formatAwarenessDistance(distanceM)),
  ).toEqual(['30 km', '200 km']);
  expect(cohorts().slice(1, 3)).toEqual(['0 no observed or mapped objects in current feeds', '? feed unavailable']);

  stats.flights = { stale: true };
  context.update();
  expect([cohorts()[0], context.getContextSnapshot()!.navigation.canNext, walk('>')]).toEqual([
    '? feed stale',
    false,
    [false],
  ]);
  expect(context.getAircraftQuerySnapshot()!.contactsWindow).toMatchObject({
    aircraft: 'unknown',
    military: 0,
    complete: false,
  });
});

test.each([
  [{ far: 300 }, ['?', '0']],
  [{ near: 90, far: 300 }, ['At least 1', '1']],
])('%o are counted as what is known until the ships round the subject are loaded', (ships, counts) => {
  const { context, layers } = following({ flights: { a: 0 }, 'ais-live-vessels': ships });
  const countWithin = (radiusKm: number) => {
    layers['ais-live-vessels']!.getLoadedArea = () => ({ parts: [{ lat: 0, lon: 0, radiusKm }] });
    context.update();
    return formatCohortCount(context.getContextSnapshot()!.cohorts[2]!);
  };
  expect([countWithin(100), countWithin(350)]).toEqual(counts);
});

test('NEXT goes to the nearest new aircraft, then beyond the window, then round again; PREVIOUS retraces', () => {
  const flights: Record<string, number> = { a: 0, b: 30, c: 200, far: 3_000 };
  const { walk } = following({ flights, military: {} });
  expect(walk('>><<<>>>>')).toEqual(['b', 'c', 'b', 'a', false, 'b', 'c', 'far', 'c']);
  delete flights.far;
  expect(walk('<')).toEqual(['c']);
});

test('the subject outlives a freed camera and its feed, but not the user letting it go', () => {
  const { context, emit, layers, stopTracking, subject } = following({ flights: { a: 0 } });
  expect([context.releaseCameraOwnership(), layers.flights!.getTrackedSubject!(), subject()]).toEqual([
    true,
    null,
    'a',
  ]);
  emit('cleared', { layerId: 'flights', id: 'a', reason: 'evicted' });
  expect(context.getContextSnapshot()!.subjectPresent).toBe(false);
  layers.flights!.trackById!('a');
  stopTracking();
  expect(context.getContextSnapshot()).toBeNull();
});

test('when not passive it finds a subject, and switches off again only what it switched on', async () => {
  const { context, enable, enabled } = createTestContext(
    { flights: { a: 90 }, military: { m: 20 }, 'ais-live-vessels': {} },
    ['flights'],
  );
  context.setParams({ passive: false });
  await enable();
  expect([enabled.size, context.getContextSnapshot()!.subject.id]).toEqual([3, 'm']);
  await context.disable();
  expect([[...enabled], context.getParams()]).toEqual([['flights'], { passive: true }]);
});
