import { afterEach, expect, test, vi } from 'vitest';
import type { DecoderFeed } from '../../../../contract/localReceivers.ts';
import { initialReceiverState } from '../../../sdr/receiverState.ts';
import { localRecord } from '../testing/localRecord.ts';
import { createDecoderFeedPoller } from './decoderFeeds.ts';
import { mergeLocalAircraft } from './localRecords.ts';
import { describeLocalAdsbStatus } from './localStatus.ts';

afterEach(() => vi.useRealTimers());

const feed = (band: DecoderFeed['band'], status: string): DecoderFeed => ({ band, status, aircraft: 1 });

test('merges by address, keeps unofficial ones apart, and forgets a band after a minute', () => {
  const memory = new Map();
  const records = [
    localRecord(1_000, { category: 'A3' }),
    localRecord(2_000, { band: '978', source: 'feed' }),
    localRecord(2_000, { icao: '~a1b2c3', band: '978', source: 'feed' }),
  ];
  expect(mergeLocalAircraft(records, memory, 3_000)).toMatchObject([
    { lastPositionAt: 2_000, category: 'A3', bands: ['1090', '978'], sources: ['webusb', 'feed'] },
    { icao: '~a1b2c3', category: null, bands: ['978'] },
  ]);
  expect(mergeLocalAircraft(records, memory, 61_000)[0]).toMatchObject({ bands: ['978'], sources: ['feed'] });
  expect([mergeLocalAircraft(records, memory, 62_000), memory.size]).toEqual([[], 0]);
});

test('the poller shifts times to our clock, lets records age while the server is away, and rests when stopped, be it at once', async () => {
  vi.useFakeTimers({ now: 100_000 });
  const feeds = [feed('1090', 'live'), feed('978', 'invalid')];
  const fetchImpl = vi
    .fn<typeof fetch>()
    .mockResolvedValueOnce(
      Response.json({ configured: true, generatedAt: 130_000, feeds, records: [localRecord(129_000), {}] }),
    )
    .mockRejectedValue(new TypeError('offline'));
  const poller = createDecoderFeedPoller({ fetchImpl });
  poller.start();
  await vi.advanceTimersByTimeAsync(5_000);
  expect(poller.getState()).toMatchObject({
    error: 'unavailable',
    feeds: [{ status: 'unreachable', aircraft: 0 }, { status: 'invalid' }],
    records: [{ lastPositionAt: 99_000, lastMessageAt: 99_000 }],
  });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(poller.getState()).toMatchObject({ polling: true, records: [] });
  poller.stop();
  fetchImpl.mockClear();
  poller.subscribe(({ polling }) => polling && poller.stop());
  poller.start();
  await vi.advanceTimersByTimeAsync(5_000);
  expect(fetchImpl).not.toHaveBeenCalled();
});

test('the poller asks again when the first request fails', async () => {
  vi.useFakeTimers();
  const fetchImpl = vi.fn<typeof fetch>().mockRejectedValueOnce(new TypeError('offline'));
  fetchImpl.mockImplementation(async () => Response.json({ configured: true, feeds: [feed('1090', 'live')] }));
  const poller = createDecoderFeedPoller({ fetchImpl });
  poller.start();
  await vi.advanceTimersByTimeAsync(5_000);
  expect(poller.getState()).toMatchObject({ polling: true, error: null, feeds: [{ status: 'live' }] });
  poller.stop();
});

test('without decoders the poller asks once for each start', async () => {
  vi.useFakeTimers();
  const fetchImpl = vi.fn(async () => Response.json({ configured: false }));
  const poller = createDecoderFeedPoller({ fetchImpl });
  await Promise.all([poller.probe(), poller.probe()]);
  poller.start();
  await vi.advanceTimersByTimeAsync(5_000);
  expect([fetchImpl.mock.calls.length, poller.getState().polling]).toEqual([2, false]);
});

const USB = { connected: true, mode: 'adsb', status: 'streaming', messagesPerSecond: 12.5 } as const;

test.each([
  [{}, [], { status: 'idle', statusMessage: 'connect a receiver in Radio' }],
  [USB, [], { status: 'streaming', loadingLabel: '3 heard · 12.5 msg/s' }],
  [USB, [feed('978', 'live')], { loadingLabel: '1 feed live · 3 heard · USB 12.5 msg/s' }],
  [{ ...USB, status: 'error' }, [feed('978', 'live')], { status: 'streaming', loadingLabel: '3 heard · USB error' }],
  [{}, [feed('1090', 'stale')], { status: 'stale', statusMessage: 'feed 1090 stale · 3 heard' }],
  [
    {},
    [feed('978', 'stale'), feed('1090', 'unreachable'), feed('1090', 'unreachable')],
    { status: 'error', error: 'feed 978 stale · feeds 1090 #1, 1090 #2 unreachable · 3 heard' },
  ],
] as const)('the row for receiver %j and feeds %j', (receiver, feeds, stats) => {
  const feedState = { ...createDecoderFeedPoller().getState(), configured: true, feeds };
  const input = { receiver: { ...initialReceiverState(true, 'auto'), ...receiver }, feedState, heard: 3 };
  expect(describeLocalAdsbStatus(input)).toMatchObject(stats);
});
