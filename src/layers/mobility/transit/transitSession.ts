import { Cartographic } from '@cesium/engine';
import { transitFeedsNear } from '../../../../contract/transitFeeds.ts';
import { transitFeedCredit } from '../../../app/credits/dataCredits.ts';
import type { LayerStats } from '../../../data/dataLayer.ts';
import type { DetectableObject, DetectionRequest } from '../../../data/layerHooks.ts';
import type { LayerServices } from '../../../data/layerServices.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { listenToScene } from '../../../engine/sceneEvents.ts';
import { debounced } from '../../../lib/debounced.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import type { GlobeClick } from '../../../overlay/picking/globeClicks.ts';
import { viewCenter, watchCamera } from '../cameraWatch.ts';
import { styleClassOf } from '../visualStyle.ts';
import { undistortedPoint } from './distortedPick.ts';
import { TransitHeights } from './drawing/transitHeights.ts';
import { type VehicleMarker, VehicleMarkers } from './drawing/vehicleMarkers.ts';
import { transitContacts } from './transitContacts.ts';
import { TransitFleet } from './transitFleet.ts';
import { TransitSelection } from './transitSelection.ts';
import type { TransitSource } from './transitSource.ts';
import { TRANSIT_GATE_M, transitStats } from './transitStats.ts';
import type { Clocks } from './transitVehicle.ts';

const GATE_HYSTERESIS_M = 150_000;
/** An active feed stays until the view is this far beyond its radius. */
const FEED_HYSTERESIS_KM = 40;
const CAMERA_DEBOUNCE_MS = 340;
const MAINTENANCE_MS = 250;
/** Floors arrive some time after they are asked for. */
const FLOOR_REREADS = 6;
const FLOOR_REREAD_MS = 900;
const VIEW_MARGIN = 0.6;

export interface TransitSessionOptions
  extends Pick<
    LayerServices,
    'clicks' | 'credits' | 'markSourcesChanged' | 'overlay' | 'render' | 'sprites' | 'surface'
  > {
  source: TransitSource;
  clocks: Clocks;
  onStatus(): void;
}

/** All that the transit layer holds while it is on: it joins the fleet to the camera, the markers and the clicks. */
export class TransitSession {
  readonly fleet: TransitFleet;
  readonly #viewer: GlobeViewer;
  readonly #options: TransitSessionOptions;
  readonly #on = new Lifetime();
  readonly #heights: TransitHeights;
  readonly #markers: VehicleMarkers;
  #selection: TransitSelection | null = null;
  #style = 'normal';
  #isGateOpen = false;
  #floorTimer: number | null = null;
  #contacts: { request: string; list: DetectableObject[] } | null = null;
  #contactsRevision = 0;

  constructor(viewer: GlobeViewer, options: TransitSessionOptions) {
    this.#viewer = viewer;
    this.#options = options;
    const { source, clocks, credits, clicks, surface } = options;
    const on = this.#on;
    this.#heights = new TransitHeights(viewer, surface);
    const markers = new VehicleMarkers({ ...options, viewer, heights: this.#heights, on });
    this.#markers = markers;
    this.fleet = new TransitFleet(
      source,
      {
        onFix: (vehicle) => markers.update(vehicle),
        onRemove: (vehicle) => {
          if (this.#selection?.marker.vehicle === vehicle) this.select(null);
          markers.remove(vehicle);
        },
        onSnapshot: (feed) => {
          credits.registerDynamicCredit(viewer, transitFeedCredit(feed));
          this.#contacts = null;
          this.#maintain();
          this.#readFloors();
        },
        onStatus: options.onStatus,
        isWatched: ({ key }) => Boolean(markers.all.get(key)?.billboard) || key === this.#selection?.marker.vehicle.key,
      },
      clocks,
    );
    on.add(() => this.fleet.setActiveFeeds([]));

    const onClick = (click: GlobeClick) => this.#onClick(click);
    const owns = (id: string) => markers.all.has(id);
    on.add(
      clicks.listenForGlobeClicks(viewer, {
        layerId: 'transit',
        owns,
        onClick,
        onGroundClick: onClick,
        onOtherClick: onClick,
      }),
    );
    on.listen(document, 'keydown', ({ key }) => key === 'Escape' && this.select(null));
    on.listen(document, 'visibilitychange', () => document.hidden || markers.resumePlayback());
    on.listen(window, 'zlm:map-stack-changed', () => this.#readFloors());
    on.interval(() => this.#maintain(), MAINTENANCE_MS);
    on.add(
      listenToScene(viewer.scene.preRender, 'transit', () => {
        markers.onFrame();
        this.#selection?.onFrame();
      }),
    );
    watchCamera(
      on,
      viewer.camera,
      'transit',
      debounced(on, CAMERA_DEBOUNCE_MS, () => this.#runProximityCheck()),
    );
    this.#runProximityCheck();
  }

  setStyle(style: string): void {
    this.#style = style;
    this.#markers.setStyleClass(styleClassOf(style));
    this.#selection?.refresh();
    this.#options.render.governorRequestRender('transit-style');
  }

  select(key: string | null): void {
    const marker = this.#markers.all.get(key ?? '') ?? null;
    if (marker === (this.#selection?.marker ?? null)) return;
    this.#selection?.destroy();
    this.#markers.setSelected(marker);
    const styleClass = () => styleClassOf(this.#style);
    this.#selection =
      marker &&
      new TransitSelection(marker, { ...this.#options, viewer: this.#viewer, heights: this.#heights, styleClass });
  }

  getStats(): LayerStats {
    return transitStats(this.fleet, this.#isGateOpen, this.#options.clocks.wall());
  }

  getDetectableObjects(request: DetectionRequest): DetectableObject[] {
    const key = `${request.maxCount}:${request.seed}`;
    if (this.#contacts?.request !== key) {
      this.#contacts = { request: key, list: transitContacts(this.#markers, this.#selection?.marker ?? null, request) };
    }
    return this.#contacts.list;
  }

  destroy(): void {
    this.#on.destroy();
    this.#options.render.governorRequestRender('transit-settled');
  }

  #onClick({ id, owner, position }: GlobeClick): void {
    const meant = undistortedPoint(this.#viewer.scene, this.#style, position);
    const seen = meant && this.#options.clicks.findClickTarget(this.#viewer, meant, { reachPx: 6 });
    // A finger reaches farther than this second look.
    this.select([seen, { id, owner }].find((target) => target?.owner === 'transit')?.id ?? null);
  }

  #maintain(): void {
    if (document.hidden || this.#markers.all.size === 0) return;
    this.#markers.refreshVisibility();
    this.#selection?.refresh();
    if (this.#contactsRevision === this.#markers.revision) return;
    this.#contactsRevision = this.#markers.revision;
    this.#contacts = null;
    this.#options.markSourcesChanged('transit');
  }

  #runProximityCheck(): void {
    const { camera } = this.#viewer;
    const gateM = TRANSIT_GATE_M + (this.#isGateOpen ? GATE_HYSTERESIS_M : -GATE_HYSTERESIS_M);
    this.#isGateOpen = camera.positionCartographic.height <= gateM;
    const { lat, lon } = viewCenter(this.#viewer);
    const kept = transitFeedsNear(lat, lon, FEED_HYSTERESIS_KM).filter(({ id }) => this.fleet.statuses.has(id));
    this.fleet.setActiveFeeds(this.#isGateOpen ? [...new Set([...transitFeedsNear(lat, lon), ...kept])] : []);
    this.#readFloors();
  }

  #readFloors(rereads = FLOOR_REREADS): void {
    this.#on.cancelTimeout(this.#floorTimer);
    const { all, stationary, animated } = this.#markers;
    if (all.size === 0) return;
    const candidates = this.#markersNearView();
    const vehicles = candidates.map(({ vehicle }) => vehicle);
    const selected = this.#selection?.marker.vehicle ?? null;
    this.#heights.warm(vehicles, selected, this.#options.clocks.mono(), [stationary, animated]);
    this.#markers.refreshHeights(candidates);
    if (rereads === 0 || !this.#heights.isNearGround) return;
    this.#floorTimer = this.#on.timeout(() => this.#readFloors(rereads - 1), FLOOR_REREAD_MS);
  }

  /** Also those beside the view: a wrong height may be all that keeps them out of it. */
  #markersNearView(): VehicleMarker[] {
    const { all, visible } = this.#markers;
    const view = this.#viewer.camera.computeViewRectangle();
    if (!view) return [...visible];
    const place = new Cartographic();
    const eastOfEdge = (longitude: number) =>
      (longitude - view.west + view.width * VIEW_MARGIN + 4 * Math.PI) % (2 * Math.PI);
    return [...all.values()].filter((marker) => {
      const { lon, lat } = marker.vehicle.clock;
      const { longitude, latitude } = Cartographic.fromDegrees(lon, lat, 0, place);
      const isBeside =
        Math.abs(latitude - (view.south + view.north) / 2) <= view.height * (0.5 + VIEW_MARGIN) &&
        eastOfEdge(longitude) <= view.width * (1 + 2 * VIEW_MARGIN);
      return isBeside || visible.has(marker);
    });
  }
}
