import { beforeEach, expect, test, vi } from 'vitest';
import { LiveSourceError } from '../../../app/sources/liveSource.ts';
import type { AircraftSnapshot } from '../contacts.ts';
import { contact, createTestFleet, snapshot } from '../testing/testFleet.ts';
import { feedStats } from './feedRecord.ts';
import { createIngestion } from './ingestion.ts';
import type { ApplySnapshot } from './snapshotApplier.ts';

beforeEach(() => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});

function feedOf(getSnapshot: () => Promise<AircraftSnapshot>, apply?: ApplySnapshot) {
  const time = { nowMs: 1_000_000 };
  const source = { label: 'Flights', getSnapshot: vi.fn(getSnapshot) };
  const fleet = createTestFleet({ now: () => time.nowMs, source });
  const setSourceLabel = vi.fn();
  const ingestion = createIngestion({
    state: fleet.state,
    getQuery: () => ({}),
    applySnapshot: apply ?? fleet.apply,
    setSourceLabel,
    tracking: fleet.tracking,
  });
  return { ...ingestion, ...fleet, time, source, setSourceLabel, stats: () => feedStats(fleet.state.feed, time.nowMs) };
}

test('leaves a feed alone that asked for it, and says why', async () => {
  const limited = new LiveSourceError('limited', 'OpenSky rate limited', {
    status: 429,
    retryAfterMs: 45_000,
    source: 'X',
  });
  const { update, time, source, stats, setSourceLabel } = feedOf(() => Promise.reject(limited));
  await update(null);
  expect(stats()).toMatchObject({ error: 'OpenSky rate limited', status: 429, retryInSec: 45, stale: true });
  expect(setSourceLabel, 'the row goes on naming the provider').not.toHaveBeenCalled();
  time.nowMs += 10_000;
  await update(null);
  expect(source.getSnapshot).toHaveBeenCalledOnce();
  time.nowMs += 40_000;
  const old = { ...snapshot(time.nowMs, []), stale: true, ageMs: 270_000 };
  source.getSnapshot.mockResolvedValueOnce(old).mockResolvedValueOnce({ ...old, reason: 'X is silent' });
  await update(null);
  expect(stats()).toMatchObject({ error: 'Source snapshot 5 min old', retryInSec: 0, source: 'Test' });
  await update(null);
  expect(stats().error).toBe('Source snapshot 5 min old · X is silent');
});

test('a slow response never overwrites a newer one', async () => {
  const answers: ((snapshot: AircraftSnapshot) => void)[] = [];
  const { update, state } = feedOf(() => new Promise((resolve) => answers.push(resolve)));
  const updates = [update(null), update(null)];
  answers[1]!(snapshot(1_000_000, [contact({ id: 'new' })]));
  await updates[1];
  answers[0]!(snapshot(970_000, [contact({ id: 'old' })]));
  await updates[0];
  expect([...state.fleet.keys()]).toEqual(['new']);
  expect(state.feed.refreshOutcome).toMatchObject({ epoch: 2, status: 'accepted', ids: new Set(['new']) });
});

test('a cancelled update is no failure; one that breaks while it is applied is', async () => {
  const { update, refreshSoon, abortActiveUpdates, stats } = feedOf(() => new Promise(() => {}));
  refreshSoon(null);
  const updating = update(null, { signal: AbortSignal.abort() });
  await expect(updating).rejects.toMatchObject({ name: 'AbortError', message: 'Flights update aborted' });
  abortActiveUpdates();
  expect(stats().error).toBeNull();

  const broken = feedOf(
    async () => snapshot(1, []),
    () => {
      throw new Error('no scene');
    },
  );
  await broken.update(null);
  expect(broken.stats()).toMatchObject({ error: 'Live data unavailable', retryInSec: 20 });
});
