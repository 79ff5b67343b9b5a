import { expect, test, vi } from 'vitest';
import type { ToolContext } from '../toolContext.ts';
import { flyToLocation } from './flyToLocation.ts';

test('the dock names the place that the agent flew to', async () => {
  const controls = { namePlace: vi.fn() };
  const place = { lat: 59.9, lon: 10.7 };
  const searchNavigation = async () => ({ label: 'Oslo, Norway', place });
  await flyToLocation({ query: 'Oslo' }, { controls, searchNavigation, progress() {} } as unknown as ToolContext);
  expect(controls.namePlace).toHaveBeenCalledWith('Oslo, Norway', place);
});
