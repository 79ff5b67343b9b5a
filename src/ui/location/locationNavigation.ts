import type { Cartesian3 } from '@cesium/engine';
import { CITY_POIS, type Landmark } from '../../../contract/cityPresets.ts';
import { haversineKm, type LatLon } from '../../../contract/geo.ts';
import type { NavigationCoordinator } from '../../data/links/navigationCoordinator.ts';
import { isCameraFlying } from '../../engine/cameraState.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { latLonOf } from '../../engine/inDegrees.ts';
import { listenToScene } from '../../engine/sceneEvents.ts';
import { OrbitController } from '../../overlay/camera/orbitController.ts';
import type { FlightGround } from '../../places/flights/landmarkFlight.ts';
import { flyToPOI } from '../../places/flights/presetFlights.ts';
import type { SearchAndFlyTo } from '../../places/flights/searchAndFlyTo.ts';
import type { PlaceFinder } from '../../places/search/placeSearch.ts';
import { LocationControls } from './locationControls.ts';
import {
  LocationSearch,
  type LocationSearchChange,
  type LocationSearchListener,
  type LocationSearchState,
} from './locationSearch.ts';
import { formatLocationStatus, type LocationLines } from './locationStatus.ts';
import type { WorldJump } from './worldJump.ts';

/** In a city one may look around, and see it whole, without having left. */
const CITY_REACH_M = 20_000;
/** A country is seen from higher up than it is wide, on a phone from above all of the globe. */
const MAX_REACH_M = 4_000_000;

export interface LocationNavigationOptions {
  viewer: GlobeViewer;
  navigation: NavigationCoordinator;
  placeSearch: PlaceFinder;
  searchAndFlyTo: SearchAndFlyTo;
  ground: FlightGround;
  worldJump: WorldJump;
  showToast(text: string): void;
  /** The camera is on its way to a city, a landmark or a search's result. */
  onPlaceChosen?(): void;
}

export type OrbitResult = { ok: boolean; orbiting: boolean; error?: string };

/** The controller of the location bar: flights to cities and landmarks, searches, and the orbit. */
export class LocationNavigation {
  readonly #options: LocationNavigationOptions;
  readonly #view: LocationControls;
  readonly #search: LocationSearch;
  readonly #orbit: OrbitController;
  #activeCity: string | null = null;
  #expandedCity: string | null = null;
  /** The landmark last flown to, which is also the centre of the orbit. */
  #landmark: { readonly poi: Landmark; readonly index: number; readonly position: Cartesian3 } | null = null;
  /** The name of the place that the camera was sent to; null once it went elsewhere. */
  #lines: LocationLines | null = null;
  /** Where that place is, and from how high the camera saw it first; null on the way there. */
  #arrival: (LatLon & { readonly heightM: number }) | null = null;
  #goal: LatLon | null = null;
  readonly #stopWatching: () => void;

  constructor(options: LocationNavigationOptions) {
    const { viewer, navigation, placeSearch, searchAndFlyTo, showToast } = options;
    this.#options = options;
    this.#view = new LocationControls({
      getExpandedCity: () => this.#expandedCity,
      onCity: (cityId) => this.#onCity(cityId),
      onPoi: (cityId, index) => this.#flyToLandmark(cityId, index),
      onSearch: (text) => void this.#search.run(text),
    });
    this.#orbit = new OrbitController(viewer, { onStop: () => this.#view.showOrbit(false) });
    this.#search = new LocationSearch({
      input: this.#view.search,
      reserve: () => {
        // Else the search that this one replaces would empty the field.
        navigation.activeLocationSearchGeneration = null;
        return navigation.reserve('location');
      },
      search: (text, call) => searchAndFlyTo(viewer, text, { placeSearch, ...call }),
      onResult: ({ message }) => message && showToast(message),
      onError: (error) => console.error('[Search] Geocoding failed:', error),
    });
    this.#search.subscribe(({ state, change }) => change && this.#onSearchChange(state, change));
    this.#stopWatching = listenToScene(viewer.camera.moveEnd, 'name of the place', () => this.#noteDeparture());
    this.#renderStatus();
  }

  get orbiting(): boolean {
    return this.#orbit.active;
  }

  subscribeLocationSearch(listener: LocationSearchListener, options?: { emitCurrent?: boolean }): () => void {
    return this.#search.subscribe(listener, options);
  }

  /** Names a place that is none of the presets; `searchText` is left in the search field, unless somebody types there. */
  showFoundPlace(lines: LocationLines, searchText?: string, place?: LatLon): void {
    this.#namePlace(lines, place);
    this.#activeCity = null;
    this.#landmark = null;
    this.#collapsePoiRow();
    this.#renderStatus();
    const { search } = this.#view;
    if (searchText && search && search !== document.activeElement) search.value = searchText;
  }

  /** The landmark stays the centre of the next orbit. */
  clearSearchedLocation(): void {
    if (!this.#lines) return;
    this.#lines = null;
    this.#renderStatus();
  }

  toggleOrbit(): void {
    if (this.#landmark || this.orbiting) this.setOrbit();
    else this.#options.showToast('Fly to a POI first');
  }

  /** Without a flag it toggles. */
  setOrbit(flag?: unknown): OrbitResult {
    const orbit = this.#orbit;
    const isWanted = typeof flag === 'boolean' ? flag : !orbit.active;
    if (!isWanted) this.stopOrbit();
    else if (!orbit.active) {
      if (!this.#landmark)
        return { ok: false, orbiting: false, error: 'No active landmark to orbit — fly to a landmark first' };
      const { position, poi } = this.#landmark;
      const start = () => orbit.start(position, { radius: poi.alt, pitch: poi.pitch });
      if (this.#options.navigation.order('location', start) === false)
        return { ok: false, orbiting: false, error: 'Exit cockpit to orbit a landmark' };
      this.#view.showOrbit(true);
      this.#nameLandmark();
      this.#arrival = { lat: poi.lat, lon: poi.lon, heightM: poi.alt };
    }
    return { ok: true, orbiting: orbit.active };
  }

  stopOrbit(): void {
    if (this.#orbit.active) this.#orbit.stop();
  }

  destroy(): void {
    this.#stopWatching();
    this.#search.destroy();
    this.#view.destroy();
    this.stopOrbit();
  }

  #onCity(cityId: string): void {
    if (this.#expandedCity === cityId) this.#collapsePoiRow();
    else if (this.#flyToLandmark(cityId, 0)) {
      this.#expandedCity = cityId;
      this.#view.showPois(cityId);
      this.#view.highlightPoi(0);
    }
  }

  /** False when the flight was refused. */
  #flyToLandmark(cityId: string, index: number): boolean {
    const { viewer, navigation, ground, worldJump } = this.#options;
    const isInterCity = this.#activeCity !== null && this.#activeCity !== cityId;
    const jump = isInterCity && { onStart: worldJump.begin, onComplete: worldJump.end, onCancel: worldJump.end };
    const flight = navigation.order('location', () => flyToPOI(viewer, cityId, index, { ground, ...jump }));
    if (!flight) return false;
    this.#activeCity = cityId;
    this.#landmark = { poi: CITY_POIS[cityId]!.pois[index]!, index, position: flight.targetPosition };
    this.#nameLandmark();
    this.#options.onPlaceChosen?.();
    return true;
  }

  #nameLandmark(): void {
    const poi = this.#landmark?.poi;
    this.#namePlace(formatLocationStatus({ city: CITY_POIS[this.#activeCity ?? ''], currentPoi: poi }), poi);
    this.#renderStatus();
  }

  #namePlace(lines: LocationLines, goal: LatLon | null = null): void {
    this.#lines = lines;
    this.#goal = goal;
    this.#arrival = null;
    this.#noteDeparture();
  }

  /**
   * Drags and zooming are nobody's order, but they lead away as well. The higher the view, the wider the place. An orbit
   * is named before its first frame brings the camera there.
   */
  #noteDeparture(): void {
    const { camera, scene } = this.#options.viewer;
    if (!this.#lines || this.orbiting || isCameraFlying(scene)) return;
    const { lat, lon } = latLonOf(camera.positionCartographic);
    const heightM = camera.positionCartographic.height;
    // A flight that the user cut short may have ended far from its goal. So may the view of all Russia, from high up.
    const from = this.#arrival ?? { ...(this.#goal ?? { lat, lon }), heightM };
    const maxM = this.#arrival ? MAX_REACH_M : Math.max(MAX_REACH_M, heightM / 4);
    this.#arrival ??= { lat, lon, heightM };
    const reachM = Math.max(from.heightM, CITY_REACH_M);
    const awayM = 1000 * haversineKm(lat, lon, from.lat, from.lon);
    // A mountain range is seen at a slant, from beside it.
    if (awayM > Math.min(1.5 * reachM, maxM) || heightM > 2 * reachM) this.clearSearchedLocation();
  }

  #onSearchChange(
    { destination, status }: LocationSearchState,
    { type, generation, query }: LocationSearchChange,
  ): void {
    const { navigation, showToast, onPlaceChosen } = this.#options;
    if (type === 'started') navigation.activeLocationSearchGeneration = generation;
    if (type === 'found') {
      const lines = formatLocationStatus({ searchedLabel: destination?.label || query });
      this.showFoundPlace(lines, undefined, destination?.place);
      onPlaceChosen?.();
    }
    if (type === 'missing') showToast('Location not found');
    if (type === 'failed') showToast('Search failed');
    if (type === 'settled')
      navigation.settleLocationSearchUi(generation, { keepsText: status === 'missing' || status === 'failed' });
  }

  #collapsePoiRow(): void {
    this.#expandedCity = null;
    this.#view.hidePois();
  }

  #renderStatus(): void {
    this.#view.highlightCity(this.#lines && this.#activeCity);
    this.#view.highlightPoi(this.#lines && (this.#landmark?.index ?? null));
    this.#view.renderStatus(this.#lines ?? formatLocationStatus({}));
  }
}
