import {
  BlendOption,
  Cartesian3,
  Color,
  NearFarScalar,
  type PointPrimitive,
  PointPrimitiveCollection,
} from '@cesium/engine';
import type { LayerServices } from '../../../data/layerServices.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { cameraNadir } from '../../../engine/inDegrees.ts';
import { flatDistanceM } from '../../../lib/flatEarth.ts';
import type { Lifetime } from '../../../lib/lifetime.ts';
import { globeHeightM, isFlatGlobe } from '../ground.ts';
import { SINGLE_CARD, selectedCard } from '../selectedCard.ts';
import type { GbfsStation, GbfsStationStatus } from './gbfsStations.ts';
import {
  buildSelectionLabel,
  capacityToPixelSize,
  type DrawnStation,
  resolveCapacity,
  STATION_COLORS,
  statusToColor,
} from './stationLook.ts';

const BIKESHARE_CARD_SOURCE = 'bikeshare-selected';
const BIKESHARE_POINT_CAP = 8_000;
const STATION_LIFT_M = 2;
/** Asking the drawn ground is costly: only so many stations near the camera do, the others take the ground floor. */
const EXACT_STATIONS = 200;
/** Heights come in batches, and no station should wait for the last one. */
const HEIGHT_BATCH = 64;

const POINT_LOOK = {
  color: STATION_COLORS.unknown,
  outlineColor: Color.BLACK.withAlpha(0.25),
  outlineWidth: 1,
  scaleByDistance: new NearFarScalar(200, 1.35, 130_000, 0.4),
  translucencyByDistance: new NearFarScalar(200, 1, 180_000, 0.15),
  disableDepthTestDistance: 2_500,
};

export type StationServices = Pick<LayerServices, 'overlay' | 'render' | 'sprites' | 'surface'>;

/** The stations on the globe, and the one that is selected. */
export class StationPoints {
  readonly stations = new Map<string, DrawnStation>();
  readonly #viewer: GlobeViewer;
  readonly #services: StationServices;
  readonly #on: Lifetime;
  readonly #points = new PointPrimitiveCollection({ blendOption: BlendOption.TRANSLUCENT });
  #selection: { station: DrawnStation; highlight: PointPrimitive } | null = null;
  #hasWarned = false;

  constructor(viewer: GlobeViewer, services: StationServices, on: Lifetime) {
    this.#viewer = viewer;
    this.#services = services;
    this.#on = on;
    viewer.scene.primitives.add(this.#points);
    services.sprites.registerSpriteCollection('bikeshare', this.#points);
    services.sprites.restoreSpriteOrder(viewer);
    on.add(() => {
      this.select(null);
      this.stations.clear();
      services.sprites.unregisterSpriteCollection('bikeshare', this.#points);
      viewer.scene.primitives.remove(this.#points);
    });
  }

  get selected(): DrawnStation | null {
    return this.#selection?.station ?? null;
  }

  addCity(cityId: string, stations: Iterable<GbfsStation>): void {
    const added: GbfsStation[] = [];
    for (const info of stations) {
      if (this.stations.size >= BIKESHARE_POINT_CAP) {
        if (!this.#hasWarned) console.warn(`[Data:Bikeshare] Point cap reached (${BIKESHARE_POINT_CAP}).`);
        this.#hasWarned = true;
        break;
      }
      const key = `${cityId}:${info.stationId}`;
      const point = this.#points.add({
        ...POINT_LOOK,
        id: key,
        position: Cartesian3.fromDegrees(info.lon, info.lat, STATION_LIFT_M),
        pixelSize: capacityToPixelSize(info.capacity),
      });
      this.stations.set(key, { key, cityId, info, point, capacity: info.capacity, heightM: null });
      added.push(info);
    }
    this.place();
    void this.#placeAsHeightsArrive(added);
  }

  async #placeAsHeightsArrive(added: readonly GbfsStation[]): Promise<void> {
    const { lat, lon } = cameraNadir(this.#viewer.camera);
    const distanceM = (station: GbfsStation) => flatDistanceM(lat, lon, station.lat, station.lon);
    const nearestFirst = added.toSorted((a, b) => distanceM(a) - distanceM(b));
    const { signal } = this.#on;
    for (let start = 0; start < nearestFirst.length && !signal.aborted; start += HEIGHT_BATCH) {
      const batch = nearestFirst.slice(start, start + HEIGHT_BATCH);
      await this.#services.surface.groundFloor.resolveGroundFloorCells(batch, { signal });
      this.place();
    }
  }

  removeCity(cityId: string): void {
    if (this.selected?.cityId === cityId) this.select(null);
    for (const station of this.stations.values()) {
      if (station.cityId !== cityId) continue;
      this.#points.remove(station.point);
      this.stations.delete(station.key);
    }
    this.#services.render.governorRequestRender('bikeshare-deactivate');
  }

  applyStatus(cityId: string, statuses: ReadonlyMap<string, GbfsStationStatus>): void {
    for (const station of this.stations.values()) {
      if (station.cityId !== cityId) continue;
      station.status = statuses.get(station.info.stationId);
      station.capacity = resolveCapacity(station.info.capacity, station.status);
      station.point.pixelSize = capacityToPixelSize(station.capacity);
      station.point.color = statusToColor(station.status, station.capacity);
    }
    this.#showSelection();
    this.#services.render.governorRequestRender('bikeshare-status');
  }

  /** Puts every station on the ground as it is known now. */
  place(): void {
    if (this.stations.size === 0) return;
    const { scene, camera } = this.#viewer;
    const { groundFloor, meshFloor } = this.#services.surface;
    const { lat, lon } = cameraNadir(camera);
    const nearestFirst = [...this.stations.values()]
      .map((station) => ({ station, distanceM: flatDistanceM(lat, lon, station.info.lat, station.info.lon) }))
      .sort((a, b) => a.distanceM - b.distanceM)
      .map(({ station }) => station);
    const near = nearestFirst.slice(0, EXACT_STATIONS).map(({ info }) => info);
    groundFloor.warmGroundFloor(near);
    meshFloor.sampleMeshFloorCells(scene, near, { excludeObjects: [this.#points], viewerLat: lat, viewerLon: lon });

    let hasMoved = false;
    for (const [rank, station] of nearestFirst.entries()) {
      const { info } = station;
      const floorM = isFlatGlobe(scene) ? 0 : groundFloor.cachedGroundFloor(info.lat, info.lon);
      const isExact = rank < EXACT_STATIONS || (floorM ?? station.heightM) === null;
      const heightM = (isExact ? globeHeightM(scene, info.lat, info.lon) : null) ?? floorM;
      if (heightM === null || heightM === station.heightM) continue;
      station.heightM = heightM;
      station.point.position = Cartesian3.fromDegrees(info.lon, info.lat, heightM + STATION_LIFT_M);
      hasMoved = true;
    }
    if (!hasMoved) return;
    this.#showSelection();
    this.#services.render.governorRequestRender('bikeshare-points');
  }

  select(key: string | null): void {
    if (this.#selection) {
      this.#selection.station.point.show = true;
      this.#points.remove(this.#selection.highlight);
      this.#services.overlay.clearSource(BIKESHARE_CARD_SOURCE);
      this.#selection = null;
    }
    const station = this.stations.get(key ?? '');
    if (station) {
      station.point.show = false;
      const highlight = this.#points.add({
        id: key,
        pixelSize: 14,
        color: Color.CYAN,
        outlineColor: Color.BLACK,
        outlineWidth: 2,
        disableDepthTestDistance: Number.POSITIVE_INFINITY,
      });
      this.#selection = { station, highlight };
      this.#showSelection();
    }
    this.#services.render.governorRequestRender('bikeshare-select');
  }

  #showSelection(): void {
    if (!this.#selection) return;
    const { station, highlight } = this.#selection;
    highlight.position = station.point.position;
    const card = selectedCard(station.key, station.point.position.clone(), buildSelectionLabel(station), '#00ffff');
    this.#services.overlay.setEntries(BIKESHARE_CARD_SOURCE, [card], SINGLE_CARD);
  }
}
