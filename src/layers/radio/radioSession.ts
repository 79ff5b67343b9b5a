/*
 * Ties the selected station, the tuning needle and one spare station to a single player and the
 * static between stations. Choices go through `select`, which may start `play`; a failed start
 * comes back from the player to `tryRadioFallback`, which selects the spare. `publish` sets the
 * level of the static and then tells the owner, so shared state has to be settled before it runs.
 * Most user operations first ask `isAllowed`.
 */
import type { LatLon } from '../../../contract/geo.ts';
import type { RadioStation } from '../../../contract/radio.ts';
import { Listeners } from '../../lib/listeners.ts';
import {
  buildRadioCategories,
  filterRadioStations,
  type RadioRequest,
  rankRadioStationsForRequest,
  rankRadioStationsForViewport,
} from './radioCategories.ts';
import { createRadioPlayer, isSounding, type RadioPlayerOptions } from './radioPlayer.ts';
import { createTuningStatic } from './tuningStatic.ts';

const RADIO_TUNER_BAND_LIMIT = 750;
const TUNER_TURN_S = 0.35;
const CYCLE_TURN_S = 0.65;

export type RadioOrigin = 'user' | 'voice' | 'tool' | 'programmatic' | 'layer-disable' | 'voice-duck' | 'voice-cleanup';
export interface ByWhom {
  origin?: RadioOrigin;
  /** The voice names its own attempt, so that it never stops a station that the user started meanwhile. */
  attemptId?: string | null;
}

/** Told only of what the user or the voice did. */
export interface RadioPlaybackControl {
  readonly action: 'play' | 'pause' | 'stop';
  readonly origin: RadioOrigin;
  readonly attemptId: string | null;
}

export interface RadioView {
  /** The middle of the view. */
  anchor(): (LatLon & { readonly globalView: boolean }) | null;
  turnTo(station: RadioStation, durationS: number): void;
  /** Ends a turn under way. */
  stopTurning(): void;
  flyTo(station: RadioStation): void;
}

export interface RadioSessionOptions extends Pick<RadioPlayerOptions, 'createAudio'> {
  /** Nothing can be selected or played while the layer isn't surely on. */
  isAllowed(): boolean;
  /** Only a fresh catalog can be tuned through. */
  canTune(): boolean;
  view: RadioView;
  onChange(): void;
  onStarted(stationId: string): void;
}

/** Which station is selected, played and tuned to. */
export function createRadioSession({
  isAllowed,
  canTune,
  view,
  onChange,
  onStarted,
  createAudio,
}: RadioSessionOptions) {
  const controls = new Listeners<RadioPlaybackControl>('[Data:Radio] control listener');
  const hiss = createTuningStatic();
  // These callbacks use variables declared further down. That works because the player calls none
  // of them while it is being created.
  const player = createRadioPlayer({
    createAudio,
    onChange: publish,
    // Needs no `publish`, as the player calls `onChange` right after `onSound`.
    onSound: () => awaitedId && clearTuning(),
    onFailure: tryRadioFallback,
  });
  let stations: readonly RadioStation[] = [];
  let categories = buildRadioCategories(stations);
  // Replaced as a whole and never changed in place: `tunerBand` knows a new list by its identity.
  let visible = stations;
  /** What the dial holds of the visible stations. */
  let band = { of: visible, stations: visible };
  let filter = 'all';
  let selected: RadioStation | null = null;
  // Outlives a failed start, so that the fallback goes on under the same origin and id. `halt`
  // clears it, which also rules out a fallback.
  let attempt: Required<ByWhom> | null = null;
  let attempts = 0;
  /** Tried once, should the selected station fail. */
  let fallback: { readonly station: RadioStation; readonly rotate: boolean } | null = null;
  /** While the needle is held, it moves over the catalog as it was when it was taken hold of. */
  let tuning: { readonly stations: readonly RadioStation[]; preview: RadioStation | null } | null = null;
  /** The needle was let go here, and static sounds until this station does. */
  let awaitedId: string | null = null;
  // The station that was gone or changed when the needle was let go. The next selection, tuning or
  // stop clears it.
  let unavailableId: string | null = null;

  const find = (id: string | null | undefined, among = stations) => among.find((station) => station.id === id) ?? null;
  // While the needle is held, there is static wherever it points at no station; after that, until
  // the awaited station sounds.
  const hasStatic = () => (tuning ? tuning.preview === null : awaitedId !== null);

  function publish(): void {
    hiss.setVolume(hasStatic() && !player.state.voiceDucked ? player.state.volume : 0);
    onChange();
  }

  function clearTuning(): void {
    [tuning, awaitedId] = [null, null];
    hiss.stop();
  }

  function endTuning(): void {
    if (tuning) view.stopTurning();
    clearTuning();
    publish();
  }

  function rankedVisibleStations(): RadioStation[] {
    const anchor = view.anchor();
    return rankRadioStationsForViewport(visible, anchor, { preferEnglish: anchor?.globalView });
  }

  /** The first stations of the directory; if the selected one isn't among them, it and those round it on the Earth. */
  function tunerBand(): readonly RadioStation[] {
    // The band is kept while the filter's list stays the same, so stations don't shift on the dial
    // with each selection.
    if (band.of !== visible) band = { of: visible, stations: visible.slice(0, RADIO_TUNER_BAND_LIMIT) };
    if (selected && !band.stations.includes(selected) && visible.includes(selected)) {
      const others = rankRadioStationsForViewport(visible, selected).filter((station) => station !== selected);
      const sides = others.slice(0, RADIO_TUNER_BAND_LIMIT - 1);
      // The nearest stations alternate sides. Ranked a, b, c, d, they give d, b, selected, a, c:
      // nearness falls off in both directions from the middle.
      const side = (parity: number) => sides.filter((_, index) => index % 2 === parity);
      band = { of: visible, stations: [...side(1).reverse(), selected, ...side(0)] };
    }
    return band.stations;
  }

  /** `then` is the station to fall back to. */
  function select(
    station: RadioStation,
    { autoplay, ...byWhom }: ByWhom & { autoplay: boolean },
    then: typeof fallback = null,
  ): true {
    // `commitTuningStation` sets `awaitedId` just before it calls this, so its static lasts until
    // the station sounds. Selecting any other station ends the static.
    if (awaitedId !== station.id) clearTuning();
    [selected, fallback, unavailableId] = [station, then, null];
    publish();
    // Not awaited: the true returned below means selected, not yet sounding.
    if (autoplay) void play(byWhom);
    return true;
  }

  async function play({ origin = 'programmatic', attemptId = null }: ByWhom = {}): Promise<boolean> {
    // Kept aside, because the selection may change while the stream starts.
    const station = selected;
    if (!isAllowed() || !station) return false;
    if (tuning) endTuning();
    const own = { origin, attemptId: attemptId ?? `radio-play-${++attempts}` };
    attempt = own;
    if (!(await player.play(station))) return false;
    // The spare is meant for a start that fails, not for a stream that breaks off after it has
    // sounded.
    fallback = null;
    onStarted(station.id);
    if (origin === 'user') controls.publish({ action: 'play', ...own });
    return true;
  }

  // The spare is taken out before it is used, and `select` gets no new one, so a second failure
  // ends in the error state instead of a run through the catalog. It is used only if the failed
  // station is still the selected one and the spare is still in the catalog.
  function tryRadioFallback(): boolean {
    const next = fallback;
    fallback = null;
    if (!next || !attempt || selected?.id !== player.state.playingStationId || !find(next.station.id)) return false;
    if (next.rotate) view.turnTo(next.station, CYCLE_TURN_S);
    return select(next.station, { autoplay: true, ...attempt });
  }

  function halt(action: 'pause' | 'stop', origin: RadioOrigin = 'programmatic'): true {
    // Read before the next line clears it, as listeners are told which attempt ended.
    const attemptId = attempt?.attemptId ?? null;
    [attempt, fallback] = [null, null];
    if (action === 'stop' || awaitedId) clearTuning();
    if (action === 'stop') unavailableId = null;
    // Comes after the clearing, since the player calls `publish` from within.
    player[action]();
    if (origin === 'user' || origin === 'voice') controls.publish({ action, origin, attemptId });
    return true;
  }

  const pause = ({ origin }: ByWhom = {}) => isSounding(player.state.audioState) && halt('pause', origin);
  // Without an id it stops whatever plays; with one, only the attempt of that name. Otherwise it
  // returns false and leaves the player alone.
  const stopPlayback = ({ origin, attemptId }: ByWhom = {}) =>
    (!attemptId || attemptId === attempt?.attemptId) && halt('stop', origin);

  function applyFilter(next: string): void {
    if (next === filter) return;
    filter = next;
    visible = filterRadioStations(stations, filter);
    endTuning();
  }

  function setFilter(categoryId = 'all'): boolean {
    // An unknown category falls back to 'all' rather than to an empty list.
    if (isAllowed()) applyFilter(categories.some(({ id }) => id === categoryId) ? categoryId : 'all');
    return isAllowed();
  }

  const operations = {
    subscribePlaybackControls: (listener: (control: RadioPlaybackControl) => void) => controls.add(listener),
    setFilter,
    play,
    pause,
    stopPlayback,
    setVoiceDucked: player.setVoiceDucked,
    setVolume(volume: number): boolean {
      if (isAllowed()) player.setVolume(volume);
      return isAllowed();
    },

    async togglePlayback({ origin }: ByWhom = {}): Promise<boolean> {
      if (pause({ origin })) return true;
      const [first, second] = isAllowed() && !selected ? rankedVisibleStations() : [];
      // Selects without autoplay, so that the `play` below can be awaited and its result returned.
      // The second nearest station becomes the spare.
      if (first) select(first, { autoplay: false }, second && { station: second, rotate: false });
      return play({ origin });
    },

    selectStation(
      stationId: string,
      { autoplay = false, focus = false, ...byWhom }: ByWhom & { autoplay?: boolean; focus?: boolean } = {},
    ) {
      const station = find(stationId);
      if (!isAllowed() || !station) return false;
      view.stopTurning();
      if (focus) view.flyTo(station);
      return select(station, { autoplay, ...byWhom });
    },

    /** Along the given band, else by nearness to the view. */
    cycleStation(
      direction = 1,
      options: ByWhom & { rotate?: boolean; stationIds?: readonly string[] | null; autoplay?: boolean } = {},
    ): boolean {
      const { rotate = false, stationIds, autoplay = true, origin } = options;
      // Given ids that the filter hides are dropped, so cycling stays among the visible stations.
      const byId = new Map(visible.map((station) => [station.id, station]));
      const list = stationIds?.length
        ? stationIds.slice(0, RADIO_TUNER_BAND_LIMIT).flatMap((id) => byId.get(id) ?? [])
        : rankedVisibleStations();
      if (!isAllowed() || list.length === 0) return false;
      const step = direction < 0 ? -1 : 1;
      // Wraps at both ends. With three stations, index 3 gives 3 % 3 = 0, the first; index -1
      // stays -1, which `at` reads as the last.
      const at = (index: number) => list.at(index % list.length)!;
      const current = list.findIndex(({ id }) => id === selected?.id);
      // If the selected station isn't in the list, cycling begins at its first station, whatever
      // the direction.
      const index = current < 0 ? 0 : current + step;
      if (rotate) view.turnTo(at(index), CYCLE_TURN_S);
      // Onwards in the same direction: otherwise PREV could never get past a dead station.
      return select(at(index), { autoplay, origin }, list.length > 1 ? { station: at(index + step), rotate } : null);
    },

    selectRequestedStation(
      request: RadioRequest,
      { autoplay = true, origin }: ByWhom & { autoplay?: boolean } = {},
    ): RadioStation | null {
      // The filter stays changed even if no station then fits the request.
      if (!setFilter(request.categoryId)) return null;
      const [first, second] = rankRadioStationsForRequest(stations, {
        ...request,
        categoryId: filter,
        anchor: request.anchor ?? view.anchor(),
      });
      if (first) select(first, { autoplay, origin }, second && { station: second, rotate: false });
      return first ?? null;
    },

    getTunerStations: (limit = RADIO_TUNER_BAND_LIMIT) =>
      isAllowed() && canTune() ? tunerBand().slice(0, limit || RADIO_TUNER_BAND_LIMIT) : [],

    beginTuning(): boolean {
      if (!isAllowed() || !canTune() || visible.length === 0) return false;
      // Comes before `tuning` is set, because pausing publishes, and goes out as the user's act,
      // so that playback listeners hear of it.
      pause({ origin: 'user' });
      // Holds the present catalog array; `installStations` puts a new one in place and leaves this
      // one as it was.
      [tuning, awaitedId, unavailableId] = [{ stations, preview: selected }, null, null];
      hiss.start();
      publish();
      return true;
    },

    previewTuningStation(stationId: string | null, { rotate = true } = {}): boolean {
      if (!tuning) return false;
      const station = find(stationId, tuning.stations);
      // Moving within the same station, or on through the same gap, neither turns the view again
      // nor publishes.
      if (station === tuning.preview) return station !== null;
      tuning.preview = station;
      if (station && rotate) view.turnTo(station, TUNER_TURN_S);
      else if (rotate) view.stopTurning();
      publish();
      return station !== null;
    },

    /** A station that changed in the directory while the needle was held isn't the one that the user chose. */
    commitTuningStation(stationId: string, { origin }: ByWhom = {}) {
      const chosen = tuning && find(stationId, tuning.stations);
      const station = find(stationId);
      // Compared by content, since a refreshed catalog may hold equal stations as new objects.
      if (!chosen || !station || JSON.stringify(chosen) !== JSON.stringify(station)) {
        if (chosen) [selected, unavailableId] = [null, stationId];
        endTuning();
        return { ok: false, reason: chosen ? 'station-unavailable' : 'not-tuning', stationId } as const;
      }
      // Both must be set before `select`: with `tuning` still there, `play` would end the tuning,
      // and without `awaitedId` `select` would cut the static.
      [tuning, awaitedId] = [null, stationId];
      return { ok: select(station, { autoplay: true, origin }), reason: null, stationId } as const;
    },

    cancelTuning(): boolean {
      const wasTuning = tuning !== null;
      if (wasTuning) endTuning();
      return wasTuning;
    },
    endTuning,
  };

  return {
    operations,
    applyFilter,
    applyVolume: player.setVolume,
    close: hiss.close,
    // Finds the selected station again by its id, so the selection points into the new catalog, or
    // becomes null if it is gone. `onChange` is called from here only when playback has to stop.
    installStations(next: readonly RadioStation[]): void {
      [stations, categories, visible] = [next, buildRadioCategories(next), filterRadioStations(next, filter)];
      const before = selected;
      selected = find(before?.id);
      // Not while the needle is held: playback is paused by then, and a stop would take the needle
      // out of the user's hand.
      if (before && !selected && player.state.playingStationId === before.id && !tuning) stopPlayback();
    },
    /** What the globe shows: the stations under the filter, and the one that is marked. */
    getPicture: () => ({ stations: visible, filter, presented: tuning ? tuning.preview : selected }),
    // A snapshot, as the player's live state is copied into it. `selectedIndex` is also -1 when
    // the filter hides the selected station.
    getState: () => ({
      ...player.state,
      effectiveVolume: player.effectiveVolume(),
      filter,
      categories,
      stationCount: stations.length,
      filteredCount: visible.length,
      selected,
      selectedIndex: selected ? visible.indexOf(selected) : -1,
      tuningActive: tuning !== null,
      tuningStatic: hasStatic(),
      tuningAwaitingStationId: awaitedId,
      tuningPreviewStationId: tuning?.preview?.id ?? null,
      tuningUnavailableStationId: unavailableId,
    }),
  };
}
