import { afterEach, expect, test, vi } from 'vitest';
import { pointerOwnership } from '../../../overlay/picking/pointerOwnership.ts';
import { createDirectionsLayer, type DirectionsLayerOptions } from './directionsLayer.ts';

vi.mock('./routeDrawing.ts', () => ({
  drawMarker() {},
  RouteDrawing: class {
    selectStep() {}
  },
}));
vi.mock('./routeTour.ts', () => ({
  flyDirectionsRoute(_viewer: unknown, _route: unknown, { onStep }: { onStep(step: number | null): void }) {
    onStep(0);
    return () => onStep(null);
  },
}));

const page = Object.assign(new EventTarget(), { documentElement: {} });
const STEP = { lat: 52.5, lon: 13.4, instruction: 'Start', distanceM: 456, durationS: 40 };
const ROUTE = {
  ok: true,
  geometry: [
    [13.4, 52.5],
    [13.405, 52.52],
  ],
  distanceM: 456,
  durationS: 40,
  steps: [STEP],
};

afterEach(() => void vi.unstubAllGlobals());

async function setUp(getRoute: () => Promise<object>) {
  vi.stubGlobal('document', page);
  const layer = createDirectionsLayer({
    source: { getRoute },
    clicks: { listenForGlobeClicks: () => () => {} },
    pointer: pointerOwnership,
    render: { governorRequestRender() {} },
  } as unknown as DirectionsLayerOptions);
  layer.enable({ scene: { canvas: new EventTarget() } } as unknown as Parameters<typeof layer.enable>[0]);
  layer.placeEndpoint('a', { lat: 52.5, lon: 13.4 });
  layer.placeEndpoint('b', { lat: 52.52, lon: 13.405 });
  await vi.waitFor(() => expect(layer.getStats().loading).toBeFalsy());
  const chip = (name: string) => layer.getRowControls().chips?.find(({ id }) => id === name);
  return { layer, chip, press: (name: string) => layer.setParams(chip(name)?.params) };
}

test('a second press ends the flight; before it closes a panel, Escape ends a flight or the setting of an end', async () => {
  const { chip, press } = await setUp(async () => ROUTE);
  press('fly');
  expect(chip('fly')?.label).toBe('FLYING');
  press('fly');
  expect(chip('fly')?.label).toBe('FLY');

  for (const [name, label] of [
    ['fly', 'FLY'],
    ['set-a', 'A ✓'],
  ] as const) {
    press(name);
    const key = Object.assign(new Event('keydown', { cancelable: true }), { key: 'Escape' });
    page.dispatchEvent(key);
    expect([chip(name)?.label, key.defaultPrevented]).toEqual([label, true]);
  }
});

test('after a failure a press on the chosen mode asks again', async () => {
  const getRoute = vi.fn(async () => ROUTE).mockRejectedValueOnce(new TypeError('Failed to fetch'));
  const { layer, press } = await setUp(getRoute);
  expect(layer.getStats().error).toMatch('Routing unavailable');
  press('mode-car');
  await vi.waitFor(() => expect(layer.getStats()).toMatchObject({ error: null, count: 1 }));
  press('mode-car');
  expect(getRoute).toHaveBeenCalledTimes(2);
});
