import { Cartesian3, Cartographic, Event } from '@cesium/engine';
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { NavigationCoordinator } from '../../data/links/navigationCoordinator.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { LocationNavigation } from './locationNavigation.ts';

vi.mock('../../places/flights/presetFlights.ts', () => ({ flyToPOI: () => ({ targetPosition: new Cartesian3() }) }));

function setUp() {
  document.body.innerHTML = `
    <button id="search-toggle">search</button><input id="location-search" />
    <button id="location-toggle"><output id="location-mini-city"></output><output id="location-mini-poi"></output></button>
    <div id="location-pills"></div><div id="poi-row"></div>`;
  const searchInput = document.querySelector<HTMLInputElement>('#location-search')!;
  const [place, moveEnd] = [Cartographic.fromDegrees(2.3, 48.9, 700), new Event()];
  const camera = { cancelFlight() {}, lookAtTransform() {}, positionCartographic: place, moveEnd };
  const scene = { tweens: [], preRender: new Event() };
  const globe = { canvas: document.body, trackedEntityChanged: new Event(), isDestroyed: () => false };
  const viewer = { ...globe, camera, scene } as unknown as GlobeViewer;
  const parts: { location?: LocationNavigation } = {};
  const navigation = new NavigationCoordinator({
    viewer,
    searchInput,
    clearLocation: () => parts.location?.clearSearchedLocation(),
  });
  const searchAndFlyTo = vi.fn(async () => null);
  const showToast = vi.fn();
  parts.location = new LocationNavigation({
    viewer,
    navigation,
    searchAndFlyTo,
    showToast,
  } as unknown as ConstructorParameters<typeof LocationNavigation>[0]);
  return { place, moveEnd, navigation, searchInput, searchAndFlyTo, showToast, location: parts.location };
}

test('a place keeps its name until the camera goes elsewhere', () => {
  const { place, moveEnd, navigation, location } = setUp();
  document.querySelector<HTMLElement>('[data-location-id="paris"]')!.click();
  expect(document.body.textContent).toContain('📍 Paris');
  navigation.stampNavigation(); // as when a contact is followed
  expect(document.body.textContent).toContain('📍 Location: --');
  expect(document.querySelector('.active')).toBeNull();

  place.longitude = 1;
  location.setOrbit(true); // its first frame brings the camera back
  expect(document.body.textContent).toContain('📍 Paris');
  location.setOrbit(false);

  location.showFoundPlace({ city: '📍 Tokyo', poi: '' }, undefined, { lat: 35.7, lon: 139.7 }); // the flight is cut short
  expect(document.body.textContent).toContain('📍 Location: --');

  for (const drag of [{ longitude: 0.2 }, { height: 5e6 }, { longitude: 2 }]) {
    location.showFoundPlace({ city: '📍 Oslo', poi: '' });
    place.latitude += 0.001;
    moveEnd.raiseEvent();
    expect(document.body.textContent).toContain('📍 Oslo');
    Object.assign(place, drag);
    moveEnd.raiseEvent();
    expect(document.body.textContent).toContain('📍 Location: --');
  }
  location.destroy();
});

test('a search that finds nothing leaves its text to be corrected, also when it was sent twice', async () => {
  const { searchInput, showToast, location } = setUp();
  searchInput.focus();
  searchInput.value = 'Pariss';
  for (const key of ['Enter', 'Enter']) searchInput.dispatchEvent(new KeyboardEvent('keydown', { key }));
  await vi.waitFor(() => expect(showToast).toHaveBeenCalledWith('Location not found'));
  await Promise.resolve();
  expect([searchInput.value, document.activeElement]).toEqual(['Pariss', searchInput]);
  expect(searchInput.className).toBe('');
  location.showFoundPlace({ city: 'Oslo', poi: '' }, 'Oslo'); // the device's position comes late
  expect(searchInput.value).toBe('Pariss');
  location.destroy();
});

test('a click on the name of the place opens the search field, and the magnifier sends what is typed there', async () => {
  const { searchInput, searchAndFlyTo, location } = setUp();
  const magnifier = document.getElementById('search-toggle')!;
  await userEvent.click(document.getElementById('location-mini-city')!);
  expect(searchInput.className).toBe('expanded');
  await userEvent.click(magnifier);
  expect(searchInput.className).toBe('');
  location.showFoundPlace({ city: 'Oslo', poi: '' }, 'Oslo'); // the device's position is no wish to fly there
  await userEvent.dblClick(magnifier);
  expect(searchInput.className).toBe('');
  expect(searchAndFlyTo).not.toHaveBeenCalled();
  await userEvent.click(magnifier);
  await userEvent.keyboard('Vienna');
  await userEvent.click(magnifier);
  expect(searchAndFlyTo).toHaveBeenCalledWith(expect.anything(), 'Vienna', expect.anything());
  location.destroy();
});
