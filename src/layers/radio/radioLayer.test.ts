import { afterEach, expect, test, vi } from 'vitest';
import type { RadioStation } from '../../../contract/radio.ts';
import { createTestServices } from '../../catalog/testing/testServices.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { radioStationCameraPlan } from './radioCamera.ts';
import { radioClusterCategoryId } from './radioCategories.ts';
import { createClusterer } from './radioClusters.ts';
import { radioGlobeLabel } from './radioLabel.ts';
import { createRadioLayer } from './radioLayer.ts';

const station = (id: string, lon: number, ...tags: string[]) =>
  ({
    id,
    name: id,
    lat: 0,
    lon,
    tags,
    languages: [],
    streamUrl: id,
    state: '',
    country: '',
    countryCode: 'FR',
  }) as unknown as RadioStation;
const STATIONS = [station('dead', 1, 'news'), station('near', 2, 'news talk'), station('far', 9, 'Hip-Hop')];

/** Streams whose address is "dead" can't be started. */
async function setUp() {
  const sounds: { src: string; volume: number }[] = [];
  const createAudio = () => {
    const audio = {
      src: '',
      volume: 1,
      pause() {},
      load() {},
      addEventListener() {},
      removeAttribute() {
        audio.src = '';
      },
      async play() {
        if (audio.src === 'dead') throw new Error('No sound');
      },
    };
    sounds.push(audio);
    return audio;
  };
  const answer = {
    stations: STATIONS,
    updatedAt: new Date().toISOString(),
    stale: false,
    degraded: false,
    acceptedGeneration: 5,
    catalogInstance: 'a',
  };
  const source = { getDirectory: async () => answer, recordClick: vi.fn(async () => {}) };
  const radio = createRadioLayer({
    ...createTestServices(),
    source,
    createAudio,
    createMarkers: () => ({ show() {}, destroy() {} }),
  });
  const camera = { pickEllipsoid() {}, positionCartographic: { latitude: 0, longitude: 0, height: 1 } };
  const viewer = { trackedEntity: {}, camera, canvas: {} } as unknown as GlobeViewer;
  const refresh = (change: object) => Object.assign(answer, change) && radio.update(viewer, { signal: null });
  radio.enable(viewer);
  await refresh({});
  return { radio, refresh, source, sounding: () => sounds.filter(({ src }) => src), state: radio.getUIState };
}
afterEach(() => void vi.useRealTimers());

test('a dead stream falls back to the next, once; one chosen by hand says that it is dead', async () => {
  const { radio, state, source, sounding } = await setUp();
  await radio.togglePlayback({ origin: 'user' });
  await vi.waitFor(() => expect(state()).toMatchObject({ audioState: 'playing', selected: { id: 'near' } }));
  expect([source.recordClick.mock.calls, sounding().length]).toEqual([[['near']], 1]);

  radio.selectStation('dead', { autoplay: true });
  await vi.waitFor(() => expect(state().audioError).toBe('Broadcaster stream could not be started.'));
  expect(sounding()).toEqual([]);
});

test('the dial holds the station that plays, with its neighbours on either side', async () => {
  const { radio, refresh } = await setUp();
  const stations = Array.from({ length: 1_500 }, (_, index) => station(`s${index}`, ((index * 7) % 1_500) / 10));
  await refresh({ stations, acceptedGeneration: 6 });
  expect(radio.getTunerStations()).toEqual(stations.slice(0, 750));

  radio.selectStation('s1000');
  const band = radio.getTunerStations();
  const at = band.findIndex(({ id }) => id === 's1000');
  const { lon } = band[at]!;
  expect([band.length, ...band.slice(at - 1, at + 2).map((each) => Math.abs(each.lon - lon).toFixed(1))]).toEqual([
    750,
    '0.1',
    '0.0',
    '0.1',
  ]);
  radio.cycleStation(1, { stationIds: band.map(({ id }) => id), autoplay: false });
  expect([radio.getUIState().selected, radio.getTunerStations()]).toEqual([band[at + 1], band]);
});

test('no bad answer takes the stations away', async () => {
  const { refresh, state } = await setUp();
  await refresh({ stations: [], acceptedGeneration: 4 });
  expect(state()).toMatchObject({ stationCount: 3, stale: true, error: expect.stringContaining('refresh failed') });
  await refresh({ stale: true });
  expect(state()).toMatchObject({ stationCount: 3, error: expect.stringContaining('refresh degraded') });
  await refresh({ stations: STATIONS.slice(1), stale: false, catalogInstance: 'b' });
  expect(state()).toMatchObject({ stationCount: 2, stale: false, error: null });
});

test('static sounds from letting go until the station does, and a station that changed meanwhile is refused', async () => {
  const { radio, refresh, state } = await setUp();
  radio.beginTuning();
  radio.previewTuningStation('far');
  expect([state().tuningStatic, radio.commitTuningStation('far').ok, state().tuningStatic]).toEqual([
    false,
    true,
    true,
  ]);
  await vi.waitFor(() => expect(state()).toMatchObject({ audioState: 'playing', tuningStatic: false }));

  radio.beginTuning();
  await refresh({ stations: [station('near', 3)], acceptedGeneration: 6 });
  expect([radio.commitTuningStation('near').reason, state().selected]).toEqual(['station-unavailable', null]);
  expect(state().tuningUnavailableStationId).toBe('near');
  radio.disable();
  expect(state().tuningUnavailableStationId).toBeNull();
});

test('the voice starts a station in silence, stops only its own attempt, and gives the volume back gently', async () => {
  vi.useFakeTimers();
  const { radio, sounding } = await setUp();
  expect(
    radio.selectRequestedStation({ categoryId: 'genre:hip hop', country: 'France' }, { autoplay: false })?.id,
  ).toBe('far');
  expect(await radio.playForVoice()).toBe(false);
  radio.setVoiceDucked(true);
  expect([await radio.playForVoice({ attemptId: 'v1' }), radio.stopPlayback({ attemptId: 'v0' })]).toEqual([
    true,
    false,
  ]);
  radio.setVoiceDucked(false);
  const volumes = [];
  for (const ms of [640, 910, 1_000]) volumes.push((await vi.advanceTimersByTimeAsync(ms)) && sounding()[0]!.volume);
  expect(volumes).toEqual([0, expect.closeTo(0.4, 1), 0.8]);
});

test.each([
  ['Radio Uno 101.5 FM (Roma)', '101.5 FM — Radio Uno'],
  ['98.5 - The Beat - Hits', '98.5 FM — The Beat'],
  ['Radio 2000 FM', 'Radio 2000 FM'],
  ['🇫🇷'.repeat(31), `${'🇫🇷'.repeat(29)}…`],
])('the label of %s', (name, label) => expect(radioGlobeLabel({ name })).toBe(label));

test('a cluster keeps its name when it loses a member, and takes the colour of most', () => {
  const cluster = createClusterer();
  const points = [0, 10, 20, 30, 200].map((x) => ({ id: `at ${x}`, x, y: 0 }));
  const before = cluster(points);
  expect([before.singles.length, cluster(points.slice(1)).clusters[0]!.id]).toEqual([1, before.clusters[0]!.id]);
  expect(radioClusterCategoryId([station('a', 0, 'talk'), station('b', 0, 'emergency'), station('c', 0)])).toBe(
    'public-safety',
  );
});

test.each([
  ['a tilted camera stands behind the station', -Math.PI / 6, 0, -866],
  ['further behind it, to show it above a sheet', -Math.PI / 4, 0.25, -833],
  ['and so does one that looks straight down', -Math.PI / 2, 0.25, -125],
])('%s', (_, pitch, up, northKm) => {
  const pose = { height: 500_000, heading: 0, pitch, roll: 0 };
  expect(radioStationCameraPlan({ lat: 0, lon: 0 }, pose, [0, up]).lat * 111.2).toBeCloseTo(northKm, 0);
});
