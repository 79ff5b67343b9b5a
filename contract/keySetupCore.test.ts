import { expect, test } from 'vitest';
import { providerKeyRequirement } from './keySetupCore.ts';

test.each([
  ['firms', 'Needs FIRMS_MAP_KEY — add it under POWER UP'],
  ['opensky', 'Needs OPENSKY_CLIENT_ID + OPENSKY_CLIENT_SECRET — add it under POWER UP'],
  ['google-maps-server', ''],
  ['nobody', ''],
])('says what %s needs', (id, text) => {
  expect(providerKeyRequirement(id)).toBe(text);
});
