import { type BoundingSphere, Cartographic } from '@cesium/engine';
import { expect, onTestFinished, test, vi } from 'vitest';
import { degrees, wrapLongitude } from '../../../contract/geo.ts';
import { armClearanceLift } from '../../overlay/camera/clearanceLift.ts';
import { flyToFreeView } from '../../overlay/camera/freeView.ts';
import { endFlightsOnGesture, protectFlight } from '../../overlay/camera/globeGesture.ts';
import { type Place, placeBox } from '../search/place.ts';
import { createPlaceSearch } from '../search/placeSearch.ts';
import { searchFinding, square, testFeatures, testPacks, testViewer } from '../testing/testPlaces.ts';
import { CANCELLED_SEARCH } from './flight.ts';
import { findPoiByName, flyToPOI } from './presetFlights.ts';
import { type SearchFlightOptions, searchAndFlyTo } from './searchAndFlyTo.ts';

vi.mock('../../overlay/camera/freeView.ts', () => ({ flyToFreeView: vi.fn() }));

const packs = testPacks();

async function fly(place: Partial<Place> | null, options: SearchFlightOptions = {}) {
  const { viewer, camera } = testViewer(0, 0, 1e7);
  const answer = await searchAndFlyTo(viewer, 'query', {
    placeSearch: searchFinding(place),
    features: testFeatures(),
    packs,
    ...options,
  });
  const area = vi.mocked(flyToFreeView).mock.lastCall?.[1];
  const [sphere, close] = camera.flyToBoundingSphere.mock.lastCall ?? [];
  return {
    viewer,
    camera,
    answer,
    sphere,
    close,
    sides: area && sidesOf(area),
  };
}

/** The meridians that a circle reaches. */
function sidesOf({ center, radius }: BoundingSphere): number[] {
  const { longitude, latitude } = Cartographic.fromCartesian(center);
  const reachDeg = radius / (111_320 * Math.cos(latitude));
  return [-reachDeg, reachDeg].map((reach) => Math.round(wrapLongitude(degrees(longitude) + reach)));
}

const SMALL = placeBox(0, 0, 0.1, 0.1);

test.each([
  ['locality', SMALL, {}, 'city-overview', null],
  ['locality', SMALL, { forceClose: true }, 'city-close', 250],
  ['locality', SMALL, { range: 2_000 }, 'explicit-range', 2_000],
  ['route', SMALL, {}, 'street-corridor', null],
  ['route', null, {}, 'street-corridor', 900],
  ['natural_feature', placeBox(27, 73, 35, 95), {}, 'natural-region-swath', 280_000],
  ['coordinate', SMALL, {}, 'precise-place', 250],
])('a %s (%#) is flown to as it suits', async (type, viewport, options, navigationMode, rangeM) => {
  expect((await fly({ types: [type], viewport }, options)).answer).toMatchObject({ navigationMode, rangeM });
});

test.each([
  ['Fiji', -18, 179.5, null, [174, -177]],
  ['United States', 39.8, -100.4, placeBox(-14, -180, 71, 180), [-132, -60]],
  ['Россия', 64.7, 97.7, placeBox(41, -180, 82, 180), [8, -150]],
  ['Netherlands', 52.2, 5.6, placeBox(11.8, -68.6, 53.7, 7.2), [2, 8]],
  ['Malaysia', 4.6, 102.3, placeBox(-5.1, 105.3, 9.9, 120.4), [97, 122]],
  ['Micronesia', 6.9, 158.2, placeBox(0.8, 137.2, 10.3, 163.2), [135, 166]],
  ['Kiribati', 0.3, 173.8, placeBox(-11.7, -180, 4.9, 180), [168, -148]],
  ['Saint Helena', -16, -5.7, placeBox(-16.1, -5.8, -15.9, -5.6), [-6, -6]],
  ['Indonesia', -2.5, 118, placeBox(-11.2, 94.8, 6.2, 141), [89, 146]],
  ['Hawaii', 19.6, -155.4, placeBox(18.9, -178.4, 28.5, -154.8), [-161, -154], 'administrative_area_level_1'],
  ['Scotland', 56.8, -4.1, placeBox(54.6, -13.7, 60.9, -0.7), [-12, 3], 'administrative_area_level_1'],
  ['Texas', 31.8, -99.5, placeBox(25.8, -106.6, 36.5, -93.5), [-108, -92], 'administrative_area_level_1'],
])('%s is framed without far islands and lands overseas', async (name, lat, lng, viewport, sides, type = 'country') => {
  expect((await fly({ name, lat, lng, viewport, types: [type] })).sides).toEqual(sides);
});

test.each(['water', 'island'])('%s is seen whole, from above', async (type) => {
  const wide = { types: [type], viewport: placeBox(30, -6, 46, 36) };
  expect((await fly(wide)).sides).toEqual([-11, 41]);
});

test('a sea of which the geocoder knows only a point is framed by its outline', async () => {
  const polygons = [
    [
      [-6, 36],
      [36, 31],
      [36, 37],
      [13, 46],
    ],
  ];
  const marine = { features: [{ name: 'Mediterranean Sea', polygons }] };
  const sea = { name: 'Mediterranean Sea', lat: 37, lng: 17, types: ['water'], viewport: placeBox(31, 11, 43, 23) };
  const seaPacks = testPacks({ marine, regions: { features: [] } });
  expect((await fly(sea, { packs: seaPacks })).sides).toEqual([-11, 41]);
});

test("a city far from its box's centre is framed around itself", async () => {
  const tokyo = { lat: 35.7, lng: 139.7, types: ['locality'], viewport: placeBox(20, 136, 36, 154) };
  expect((await fly(tokyo)).sides).toEqual([139, 140]);
});

test('a tower is framed by its size, on the measured ground', async () => {
  const ground = { cachedGroundFloor: () => 5_000, warmGroundFloor() {}, async resolveGroundFloorCellsBounded() {} };
  const features = { getFocusFootprints: async () => [square(30, { building: 'yes', height: '100' })] };
  const { sphere, close } = await fly({}, { ground, features });
  expect(Cartographic.fromCartesian(sphere.center).height).toBeCloseTo(5_050);
  expect(degrees(close.offset.pitch)).toBeCloseTo(-12);
  const { cityId, index } = findPoiByName('fly me to the Empire State Building please')!;
  expect(flyToPOI(testViewer(0, 0, 1).viewer, cityId, index)?.range).toBeCloseTo(985, -1);
});

test('a place near the view stays, whichever geocoder found it, and costs no text search', async () => {
  const textSearch = vi.fn(async () => []);
  const { geocode } = searchFinding({ name: 'Mill Road', types: ['route'] });
  const placeSearch = createPlaceSearch({
    providers: { geocode: [searchFinding(null), { geocode }], textSearch },
  });
  expect((await fly(null, { placeSearch })).answer).toMatchObject({ navigationMode: 'street-corridor' });
  expect(textSearch).not.toHaveBeenCalled();
});

test('a miss, an outage and a refusal differ, and none moves the camera', async () => {
  expect((await fly(null)).answer).toBeNull();
  await expect(fly(null, { placeSearch: undefined })).rejects.toThrow('No geocoder answered');
  expect(await fly({}, { beforeFly: () => false })).toMatchObject({ answer: CANCELLED_SEARCH, sphere: undefined });
});

test('the wheel ends a flight, unless that is protected', async () => {
  const { viewer, camera } = await fly({});
  onTestFinished(endFlightsOnGesture(viewer));
  camera.cancelFlight.mockClear();
  const release = protectFlight();
  viewer.canvas.dispatchEvent(new Event('wheel'));
  expect(camera.cancelFlight).not.toHaveBeenCalled();
  release();
  viewer.canvas.dispatchEvent(new Event('wheel'));
  expect(camera.cancelFlight).toHaveBeenCalledTimes(1);
});

test('the clearance lift waits for the true ground, and yields to any other move', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { viewer, camera, globe } = testViewer(0, 0, 140);
  const onLift = vi.fn();
  Object.assign(globe, { getHeight: () => 90, tilesLoaded: false });
  armClearanceLift(viewer, { lat: 0, lon: 0 }, { onLift });
  vi.advanceTimersByTime(1_200);
  expect(onLift).not.toHaveBeenCalled();
  globe.tilesLoaded = true;
  vi.advanceTimersByTime(600);
  armClearanceLift(viewer, { lat: 0, lon: 0 }, { onLift });
  camera.cancelFlight();
  vi.runAllTimers();
  expect(onLift.mock.calls).toEqual([[70]]);
});
