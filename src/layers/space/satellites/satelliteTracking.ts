import {
  CallbackPositionProperty,
  Cartesian3,
  Color,
  type Entity,
  JulianDate,
  TrackingReferenceFrame,
} from '@cesium/engine';
import type { ChangeOrigin } from '../../../data/dataLayer.ts';
import type { LayerServices } from '../../../data/layerServices.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { clamp } from '../../../lib/clamp.ts';
import type { TrackedEntity } from '../../../overlay/selection/trackedEntity.ts';
import { propagatePosition, type SatellitePosition, worldPositionOf } from '../orbits/propagation.ts';
import type { OrbitRings } from './orbitRings.ts';
import type { Satellite, SatelliteCatalog } from './satelliteCatalog.ts';
import { ISS_NORAD_ID } from './satelliteClasses.ts';
import { satelliteContextRecord, trackedSatelliteCard } from './satelliteLabels.ts';

const LAYER_ID = 'satellites';
/** Metres east, north and up of the satellite. */
const SAT_TRACK_VIEW_OFFSET = new Cartesian3(-450_000, -450_000, 350_000);
const SAT_TRACK_HIGH_ALTITUDE_M = 2_000_000;
/** Almost from above: seen from so high, the Earth is small, and at a slant the camera would look past it. */
const SAT_TRACK_HIGH_VIEW_OFFSET = new Cartesian3(-360_000, -360_000, 2_860_000);
const SAT_DOCKED_DISTANCE_M = 2_000;
const SAT_DOCKED_SCAN_INTERVAL_MS = 1_000;
const SAT_CONTEXT_REFRESH_MS = 1_000;
const SAT_TRACKED_POINT_STYLE = {
  pixelSize: 14,
  color: Color.YELLOW,
  outlineColor: Color.WHITE,
  outlineWidth: 2,
  disableDepthTestDistance: Number.POSITIVE_INFINITY,
};

export interface SatelliteTrackingOptions extends Pick<LayerServices, 'camera' | 'context' | 'focus' | 'readout'> {
  catalog: SatelliteCatalog;
  rings: OrbitRings;
  now: () => number;
  /** Another satellite is followed, or others are docked with it. */
  onChange(): void;
}

interface Followed {
  /** Outlives its catalog, so that the marker moves on while the dense shell is loaded anew. */
  satellite: Satellite;
  readonly viewer: GlobeViewer;
  readonly marker: Entity & TrackedEntity;
  /** The globe's clock when `place` and `position` were computed. */
  readonly tick: JulianDate;
  place: SatellitePosition | null;
  readonly position: Cartesian3;
  docked: readonly Satellite[];
  dockedAtMs: number;
  contextAtMs: number;
  stopCamera?: () => void;
}

/** Follows one satellite with a marker, the camera and a card. */
export class SatelliteTracking {
  readonly #options: SatelliteTrackingOptions;
  #followed: Followed | null = null;

  constructor(options: SatelliteTrackingOptions) {
    this.#options = options;
  }

  get satellite(): Satellite | null {
    return this.#followed?.satellite ?? null;
  }

  get marker(): Entity | null {
    return this.#followed?.marker ?? null;
  }

  /** Their labels would lie on the card. */
  isDocked(noradId: number): boolean {
    return this.#followed?.docked.some((other) => other.noradId === noradId) ?? false;
  }

  start(viewer: GlobeViewer, satellite: Satellite, origin: ChangeOrigin): void {
    const { now, camera, context, onChange } = this.#options;
    this.stop({ origin });
    const { noradId, name, satrec, point } = satellite;
    const place = propagatePosition(satrec, new Date(now()));
    const isHigh = place && place.altitude > SAT_TRACK_HIGH_ALTITUDE_M;
    const viewFrom = isHigh ? SAT_TRACK_HIGH_VIEW_OFFSET : SAT_TRACK_VIEW_OFFSET;
    const id = `${LAYER_ID}:${noradId}`;
    const marker: Followed['marker'] = viewer.entities.add({
      id,
      position: new CallbackPositionProperty((_, result) => this.#advance(followed).position.clone(result), false),
      viewFrom,
      trackingReferenceFrame: TrackingReferenceFrame.ENU,
      point: SAT_TRACKED_POINT_STYLE,
    });
    const followed: Followed = {
      satellite,
      viewer,
      marker,
      tick: viewer.clock.currentTime.clone(),
      place,
      position: place ? worldPositionOf(place) : point!.position.clone(),
      docked: [],
      dockedAtMs: Number.NEGATIVE_INFINITY,
      contextAtMs: now(),
    };
    this.#followed = followed;
    marker.zlmSelectionOrigin = origin;
    marker.zlmTrackedId = id;
    marker.zlmDisplayPosition = () => followed.position;
    this.#refreshCard(followed);
    this.reapply();
    onChange();

    announce('selected', { id: noradId, label: name, position: followed.position.clone(), origin });
    context.selectTrackedSubjectContext(satelliteContextRecord(satellite, place));
    viewer.camera.cancelFlight();
    viewer.trackedEntity = marker;
    followed.stopCamera = camera.applyTrackedCameraFrame(viewer, marker, viewFrom);
    console.info(`[Data:Satellites] Tracking ${name} (NORAD ${noradId})`);
  }

  /** Leaves the camera alone when it follows something else by now. */
  stop({ origin = 'programmatic', evicted = false }: { origin?: ChangeOrigin; evicted?: boolean } = {}): void {
    if (!this.#followed) return;
    const { catalog, rings, context, focus, onChange } = this.#options;
    const { satellite, viewer, marker, stopCamera } = this.#followed;
    this.#followed = null;
    stopCamera?.();
    focus.clearFocusTarget(LAYER_ID);
    const point = catalog.drawn(satellite.noradId)?.point;
    if (point) point.show = true;
    if (satellite.noradId !== ISS_NORAD_ID) rings.remove(satellite.noradId);
    if (viewer.trackedEntity === marker) viewer.trackedEntity = undefined;
    viewer.entities.remove(marker);
    onChange();
    context.clearTrackedSubjectContext(LAYER_ID);
    announce('cleared', { id: satellite.noradId, origin, reason: evicted ? 'evicted' : 'deliberate' });
  }

  /** After a change of the catalog: takes the new elements, hides the new point and draws the orbit again. */
  reapply(): void {
    const followed = this.#followed;
    if (!followed) return;
    const { catalog, rings, context, now } = this.#options;
    const fresh = catalog.drawn(followed.satellite.noradId);
    if (fresh) {
      followed.satellite = fresh;
      fresh.point!.show = false;
    }
    rings.add(followed.satellite, Color.YELLOW, new Date(now()));
    const record = satelliteContextRecord(followed.satellite, followed.place);
    if (!context.refreshTrackedSubjectContext(record) && context.getContextStore().selectedEntityId === null) {
      context.selectTrackedSubjectContext(record);
    }
  }

  /** In every frame. */
  update(nowMs: number): void {
    if (!this.#followed) return;
    const { catalog, context, focus } = this.#options;
    const followed = this.#advance(this.#followed);
    const { satellite, viewer, position } = followed;
    // Hidden, but Detection reads its position.
    const point = catalog.drawn(satellite.noradId)?.point;
    if (point) point.position = position;
    const { title, details } = this.#refreshCard(followed);
    if (Math.abs(nowMs - followed.contextAtMs) >= SAT_CONTEXT_REFRESH_MS) {
      followed.contextAtMs = nowMs;
      context.refreshTrackedSubjectContext(satelliteContextRecord(satellite, followed.place));
    }
    focus.publishFocusTargetFromCachedPosition({
      ownerLayer: LAYER_ID,
      id: satellite.noradId,
      scene: viewer.scene,
      camera: viewer.camera,
      displayPosition: position,
      widthPx: clamp(Math.max(title.length, details[1]!.length) * 7.8 + 20, 18, 260),
      heightPx: 74,
    });
  }

  /** Call it right after the points were moved to `date`: a satellite covers the docking distance in a quarter second. */
  scanDocked(date: Date): void {
    const followed = this.#followed;
    if (!followed || Math.abs(date.getTime() - followed.dockedAtMs) < SAT_DOCKED_SCAN_INTERVAL_MS) return;
    followed.dockedAtMs = date.getTime();
    const { noradId, satrec } = followed.satellite;
    const place = propagatePosition(satrec, date);
    const position = place ? worldPositionOf(place) : followed.position;
    const docked: Satellite[] = [];
    for (const other of this.#options.catalog.byId.values()) {
      if (other.noradId === noradId || !other.point) continue;
      if (Cartesian3.distanceSquared(other.point.position, position) <= SAT_DOCKED_DISTANCE_M ** 2) docked.push(other);
    }
    if (docked.length === followed.docked.length && docked.every((other) => this.isDocked(other.noradId))) return;
    followed.docked = docked;
    this.#options.onChange();
  }

  getInfo() {
    const { satellite, place } = this.#followed ? this.#advance(this.#followed) : {};
    if (!satellite || !place) return null;
    const { latitude, longitude, altitude: altitudeM } = place;
    return { noradId: satellite.noradId, name: satellite.name, latitude, longitude, altitudeM };
  }

  /** Propagates once for each tick of the globe's clock, so that marker, camera and card agree on the place. */
  #advance(followed: Followed): Followed {
    const { currentTime } = followed.viewer.clock;
    if (JulianDate.equals(currentTime, followed.tick)) return followed;
    currentTime.clone(followed.tick);
    followed.place = propagatePosition(followed.satellite.satrec, new Date(this.#options.now())) ?? followed.place;
    if (followed.place) worldPositionOf(followed.place, followed.position);
    return followed;
  }

  #refreshCard({ satellite, place, docked, marker }: Followed) {
    const card = trackedSatelliteCard(satellite, place?.altitude, docked);
    const shown = marker.zlmLabelModel;
    if (card.title !== shown?.title || String(card.details) !== String(shown.details)) {
      marker.zlmLabelModel = card;
      this.#options.readout.refreshTrackedReadout(marker);
    }
    return card;
  }
}

function announce(what: 'selected' | 'cleared', detail: object): void {
  const event = new CustomEvent(`zlm:awareness-subject-${what}`, { detail: { layerId: LAYER_ID, ...detail } });
  globalThis.window?.dispatchEvent(event);
}
