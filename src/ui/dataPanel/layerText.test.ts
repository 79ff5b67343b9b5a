import { expect, test } from 'vitest';
import type { LayerRow } from '../../data/manager/managerEvents.ts';
import { groupLayers } from './layerGroups.ts';
import { describeLayer, describeToggle, formatLayerCount } from './layerText.ts';

type Changes = Partial<Omit<LayerRow, 'stats'>> & { stats?: Partial<LayerRow['stats']> };

function row({ stats, ...changes }: Changes): LayerRow {
  return {
    id: 'tides',
    name: 'Tides',
    icon: '~',
    source: 'NOAA',
    showInTogglePanel: true,
    requiresKeyId: null,
    enabled: true,
    lifecycleState: 'enabled',
    lifecycleUncertain: false,
    ...changes,
    stats: { count: 0, lastUpdate: null, loading: false, refreshing: false, managerRefreshError: null, ...stats },
  };
}

const minuteAgo = Date.now() - 61_000;

test.each<[Changes, string]>([
  [{ stats: { lastUpdate: minuteAgo } }, 'NOAA · 1m ago'],
  [{ stats: { lastUpdate: Date.now(), source: 'Mirror' } }, 'Mirror · just now'],
  [{ source: undefined }, 'never'],
  [{ lifecycleState: 'enabling', stats: { loading: true } }, 'ENABLING · NOAA'],
  [{ lifecycleUncertain: true }, 'UNCERTAIN · NOAA · lifecycle state requires reconciliation'],
  [{ stats: { lastError: 'HTTP 503', count: 3, retryInSec: 20 } }, 'DEGRADED · NOAA · HTTP 503 · retry 20s'],
  [{ stats: { error: 'HTTP 503', lastUpdate: minuteAgo } }, 'DEGRADED · NOAA · HTTP 503 · data from 1m ago'],
  [{ stats: { status: 'zoom-in', statusMessage: ' Zoom in ' } }, 'NOAA · Zoom in'],
  [{ stats: { loading: true, loadingLabel: ' ' } }, 'NOAA · loading...'],
  [{ stats: { mode: 'sim', coverage: 'Texas' } }, 'FALLBACK · NOAA · Texas'],
  [
    { stats: { partial: true, acceptedRowCount: 80, rawRowCount: 100 } },
    'PARTIAL · NOAA · 80 of 100 records accepted · never',
  ],
  [{ stats: { partial: true, acceptedRowCount: 80, rawRowCount: 80 } }, 'PARTIAL · NOAA · incomplete snapshot · never'],
  [{ stats: { stale: true, lastUpdate: minuteAgo, retryInSec: 5 } }, 'STALE · NOAA · 1m ago · retrying in 5s'],
])('%j reads "%s"', (changes, text) => expect(describeLayer(row(changes))).toBe(text));

test('the switch says what the layer does and what keeps it from it', () => {
  const describe = (changes: Changes) => {
    const { accessibleName, classes, isDisabled } = describeToggle(row(changes));
    return [accessibleName, classes.replace('data-toggle-btn', '').trim(), isDisabled];
  };
  const off = { enabled: false, lifecycleState: 'disabled' } as const;
  const gone = { sourceUnavailable: true, error: 'No receiver' };
  expect(describe(off)).toEqual(['Tides: OFF', '', false]);
  expect(describe({ stats: { stale: true, count: 1 } })).toEqual(['Tides: STALE', 'active feed-stale', false]);
  expect(describe({ ...off, stats: gone })).toEqual(['Tides: UNAVAILABLE. No receiver', 'feed-unavailable', true]);
  expect(describe({ stats: gone })).toEqual(['Tides: UNAVAILABLE. No receiver', 'active feed-unavailable', false]);
  expect(describe({ lifecycleUncertain: true })).toEqual(['Tides: UNCERTAIN', 'active lifecycle-uncertain', false]);
  expect(describe({ ...off, requiresKeyId: 'firms', stats: { keyRequired: true } })[0]).toMatch(
    /^Tides: OFF\. Needs .+ — add it under POWER UP$/,
  );
});

test('counts stay short', () => {
  expect([0, 999, 1000, 12_345].map((count) => formatLayerCount({ count }))).toEqual(['—', '999', '1.0K', '12.3K']);
  expect(formatLayerCount({ count: 3, countLabel: '3/9' })).toBe('3/9');
});

test('layers stand in their groups, strangers last', () => {
  const layers = ['new-layer', 'radio', 'flights', 'waves', 'directions', 'satellites'].map((id) => ({ id }));
  const groups = groupLayers(layers).map(({ label, layers: members }) => [label, ...members.map(({ id }) => id)]);
  expect(groups).toEqual([
    ['Movement', 'satellites', 'flights'],
    ['Utilities', 'directions', 'radio'],
    ['Other layers', 'new-layer', 'waves'],
  ]);
});
