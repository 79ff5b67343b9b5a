import { expect, test } from 'vitest';
import type { LayerStats } from './dataLayer.ts';
import { normalizeFeedState, worstFeedState } from './feedState.ts';

test.each<[LayerStats | undefined, string]>([
  [undefined, 'nominal'],
  [{ error: 'down' }, 'unavailable'],
  [{ error: 'down', count: 12 }, 'degraded'],
  [{ available: false, lastUpdate: 1 }, 'degraded'],
  [{ status: 'Zoom-In', error: 'too far', count: 0 }, 'nominal'],
  [{ status: 'zoom-in', stale: true }, 'stale'],
  [{ status: 'offline', loading: true }, 'unavailable'],
  [{ loading: true, stale: true, count: 1 }, 'loading'],
  [{ source: 'Regional Fallback feed', count: 1 }, 'fallback'],
  [{ source: 'fallbacks', count: 1 }, 'nominal'],
  [{ source: 'adsb.lol', count: 1 }, 'fallback'],
  [{ source: 'adsb.lol', fallback: false, count: 1 }, 'nominal'],
  [{ mode: 'sim', stale: true, count: 1 }, 'fallback'],
  [{ partial: true, count: 1 }, 'partial'],
])('%o is %s', (stats, state) => expect(normalizeFeedState(stats)).toBe(state));

test('the worst state stands for all', () => {
  expect(worstFeedState(['nominal', 'stale', 'degraded', 'partial'])).toBe('degraded');
  expect(worstFeedState(['fallback', 'partial', 'off'])).toBe('partial');
  expect(worstFeedState([])).toBeNull();
});
