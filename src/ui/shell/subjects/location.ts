import { LocationNavigation } from '../../location/locationNavigation.ts';
import { formatLocationStatus } from '../../location/locationStatus.ts';
import { goToMyLocation } from '../../location/myLocation.ts';
import type { ShellSubject } from '../shellSubject.ts';

const GPS_TOAST_MS = 4_000;

/** The location bar and the my-location button. */
export const location: ShellSubject = {
  setUp(parts) {
    const { viewer, navigation, placeSearch, searchAndFlyTo, worldJump, feedback, lifetime } = parts;
    const ground = parts.surface.groundFloor;
    const showToast = (text: string) => feedback.showToast(text);
    parts.location = new LocationNavigation({
      viewer,
      navigation,
      placeSearch,
      searchAndFlyTo,
      ground,
      worldJump,
      showToast,
      onPlaceChosen: () => parts.panels.closeSheet('location-bar'),
    });

    const button = document.getElementById('my-location-btn');
    lifetime.listen(button, 'click', async () => {
      button!.classList.add('locating');
      await goToMyLocation(viewer, {
        navigation,
        ground,
        report: (text) => feedback.showToast(text, GPS_TOAST_MS),
        showPlace: (...place) => parts.location.showFoundPlace(...place),
      });
      button!.classList.remove('locating');
    });
  },

  operations: (parts) => ({
    setOrbit: (flag) => parts.location.setOrbit(flag),
    toggleOrbit: () => parts.location.toggleOrbit(),
    clearSearchedLocation: () => parts.location.clearSearchedLocation(),
    namePlace: (label, place) =>
      parts.location.showFoundPlace(formatLocationStatus({ searchedLabel: label }), undefined, place),
    subscribeLocationSearch: (listener, options) => parts.location.subscribeLocationSearch(listener, options),
  }),

  controlState: ({ location }) => ({ orbiting: location.orbiting }),

  tearDown: ({ location }) => location?.destroy(),
};
