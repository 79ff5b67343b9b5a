import { expect, test } from 'vitest';
import { createTestServices } from '../../catalog/testing/testServices.ts';
import { createMapillarySource } from '../../layers/imagery/street/mapillary/mapillarySource.ts';
import { createStreetLevelLayer } from '../../layers/imagery/street/streetLevelLayer.ts';
import { buildStreetPanelView } from './streetPanelView.ts';

const state = createStreetLevelLayer({
  ...createTestServices(),
  sources: { mapillary: createMapillarySource() },
}).getUIState();

test.each([
  [0, 0, 'ANY DATE'],
  [365, 5, 'LAST YEAR · SINCE 2025-01-01'],
  [2739, 1, 'LAST 2739 DAYS · SINCE 2018-07-03'],
])('places %d days on the slider', (sinceDays, index, label) => {
  const view = buildStreetPanelView({ ...state, filter: { pano: 'all', sinceDays } }, Date.parse('2026-01-01'));
  expect(view.since).toEqual({ index, label });
});

test('a missing key gates the filters and is told by the chip; a rejected one is an error', () => {
  const providers = state.providers.map((row) => ({ ...row, keyRequired: true }));
  const gated = { ...state, keyRequired: true, providers, coverage: { ...state.coverage, error: 'Refused' } };
  expect(buildStreetPanelView(gated)).toMatchObject({
    status: { text: 'KEY REQUIRED' },
    controlsDisabled: true,
    error: null,
    providers: [{ title: expect.stringContaining('MAPILLARY_CLIENT_TOKEN') }],
  });
  expect(buildStreetPanelView({ ...gated, keyRejected: true })).toMatchObject({
    status: { text: 'KEY REJECTED' },
    error: 'Refused',
  });
});
