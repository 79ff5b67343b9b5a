import { GBFS_CITIES } from '../../../../contract/gbfsSystems.ts';
import type { DataLayer } from '../../../data/dataLayer.ts';
import { type DetectableObject, wholeLimit } from '../../../data/layerHooks.ts';
import type { LayerServices } from '../../../data/layerServices.ts';
import type { DataManager } from '../../../data/manager/dataManager.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { listenToScene } from '../../../engine/sceneEvents.ts';
import { debounced } from '../../../lib/debounced.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import { viewCenter, watchCamera } from '../cameraWatch.ts';
import { evenSample } from '../evenSample.ts';
import type { GbfsSource } from './gbfsSource.ts';
import { BIKESHARE_GATE_OPEN_M, NearbySystems, type StationCache } from './nearbySystems.ts';
import { buildDetectionId, describeStation, stationAnalystRecord } from './stationLook.ts';
import { StationPoints, type StationServices } from './stationPoints.ts';

const BIKESHARE_GATE_CLOSE_M = 52_000;
const BIKESHARE_CAMERA_DEBOUNCE_MS = 340;

export interface BikeshareLayerOptions extends StationServices, Pick<LayerServices, 'clicks' | 'markSourcesChanged'> {
  source: GbfsSource;
}

/** The docked stations of the bike-share systems near the view, coloured by how many bikes they hold. */
export function createBikeshareLayer({ source, clicks, markSourcesChanged, ...services }: BikeshareLayerOptions) {
  const cache: StationCache = { stations: new Map(), statuses: new Map() };
  let dataManager: DataManager | null = null;
  let shown: { on: Lifetime; points: StationPoints; systems: NearbySystems } | null = null;

  function enable(viewer: GlobeViewer): void {
    disable();
    const { camera, scene } = viewer;
    const on = new Lifetime();
    const points = new StationPoints(viewer, services, on);
    const systems = new NearbySystems(source, cache, points, () => {
      markSourcesChanged('bikeshare');
      dataManager?.refreshLayerStats();
    });
    shown = { on, points, systems };
    on.add(() => systems.centerOn(null));

    let isGateOpen = false;
    const runProximityCheck = () => {
      const heightM = camera.positionCartographic.height;
      isGateOpen = isGateOpen ? heightM < BIKESHARE_GATE_CLOSE_M : heightM <= BIKESHARE_GATE_OPEN_M;
      systems.centerOn(isGateOpen ? viewCenter(viewer) : null);
      points.place();
    };
    watchCamera(on, camera, 'bikeshare', debounced(on, BIKESHARE_CAMERA_DEBOUNCE_MS, runProximityCheck));

    const placeSoon = debounced(on, BIKESHARE_CAMERA_DEBOUNCE_MS, () => points.place());
    on.listen(globalThis.window, 'zlm:map-stack-changed', placeSoon);
    on.add(listenToScene(scene.globe.terrainProviderChanged, 'bikeshare', placeSoon));
    on.add(listenToScene(scene.globe.tileLoadProgressEvent, 'bikeshare', placeSoon));

    const deselect = () => points.selected && points.select(null);
    on.add(
      clicks.listenForGlobeClicks(viewer, {
        layerId: 'bikeshare',
        owns: (id) => points.stations.has(id),
        onClick: ({ id }) => points.select(id),
        onGroundClick: deselect,
        onOtherClick: deselect,
      }),
    );
    on.listen(globalThis.document, 'keydown', ({ key }) => key === 'Escape' && deselect());
    runProximityCheck();
  }

  function disable(): void {
    const on = shown?.on;
    shown = null;
    on?.destroy();
  }

  const stations = () => [...(shown?.points.stations.values() ?? [])];

  return {
    id: 'bikeshare',
    name: 'Bikeshare',
    icon: '🚲',
    source: 'GBFS',
    updateInterval: 60_000,

    init: () => console.info(`[Data:Bikeshare] Initialized with ${GBFS_CITIES.length} cities`),
    enable,
    async update() {
      await shown?.systems.refreshAll();
      shown?.points.place();
    },
    disable,
    destroy: disable,
    attachDataManager(manager) {
      dataManager = manager;
    },

    getLoadedArea: () => ({
      parts: shown?.systems.getLoadedCities() ?? [],
      hint: `Bike stations load closer to the ground, in ${GBFS_CITIES.length} cities of the United States`,
    }),
    getStats: () => shown?.systems.getStats() ?? { count: 0, lastUpdate: null, loading: false },
    describeThing(id) {
      const station = shown?.points.stations.get(id);
      return station && describeStation(station);
    },
    getDetectableObjects: (request) =>
      evenSample(stations(), request).map(
        (station): DetectableObject => ({
          position: station.point.position,
          sourceId: station.key,
          id: buildDetectionId(station),
          type: 'VEH',
          skipLabel: station === shown?.points.selected,
        }),
      ),
    getAnalystRecords: (limit) =>
      stations().slice(0, wholeLimit(limit, Number.POSITIVE_INFINITY)).map(stationAnalystRecord),
  } satisfies DataLayer;
}
