import { Cartesian3 } from '@cesium/engine';
import type { ChangeOrigin } from '../../../data/dataLayer.ts';
import type { LayerServices } from '../../../data/layerServices.ts';
import { clearFocusTarget } from '../../../overlay/sprites/focusTarget.ts';
import type { FleetIcons } from '../drawing/fleetIcons.ts';
import type { FleetLook } from '../drawing/fleetLook.ts';
import type { FleetTick } from '../drawing/fleetTick.ts';
import type { TrackedModel } from '../drawing/trackedModel.ts';
import type { Aircraft } from '../fleet/aircraft.ts';
import { type FleetState, trackedAircraft } from '../fleet/fleetState.ts';
import type { FleetMotion } from '../motion/fleetMotion.ts';
import type { TrackedModelView, TrackedMotion } from '../motion/trackedMotion.ts';
import { type AircraftDescription, contactLabel, describeAircraft } from '../queries/description.ts';
import type { FleetTerms } from '../queries/fleetTerms.ts';
import { createTrackedIcon, type FollowedEntity } from './trackedIcon.ts';
import type { TrackedTrail } from './trackedTrail.ts';

/** Faster, and nobody could read it. */
const CARD_PACE_MS = 1_000;

export interface FollowingOptions extends Pick<LayerServices, 'camera' | 'readout' | 'context' | 'sprites'> {
  state: FleetState;
  look: FleetLook;
  terms: FleetTerms;
  /** As the user knows it. */
  layerName: string;
  icons: FleetIcons;
  tick: Pick<FleetTick, 'hurry'>;
  motion: FleetMotion;
  trackedMotion: TrackedMotion;
  trackedModel: TrackedModel;
  trail: TrackedTrail;
  /** Its type and route should be known soon. */
  onFollow: (aircraft: Aircraft) => void;
  onRelease: () => void;
}

export interface ReleaseOptions {
  origin?: ChangeOrigin;
  /** The aircraft has left the feed. */
  evicted?: boolean;
  /** Something else has the camera already. */
  keepsCamera?: boolean;
}

export type Following = ReturnType<typeof createFollowing>;

/** Follows one aircraft with the camera, and tells the page about it. */
export function createFollowing({
  state,
  look,
  terms,
  layerName,
  icons,
  tick,
  motion,
  trackedMotion,
  trackedModel,
  trail,
  onFollow,
  onRelease,
  camera: { applyTrackedCameraFrame },
  readout,
  context,
  sprites,
}: FollowingOptions) {
  const { rules, feed } = state;
  const { layerId } = rules;
  const trackedIcon = createTrackedIcon({ state, look, icons, trackedMotion, sprites });
  let entity: FollowedEntity | null = null;
  let stopCamera: (() => void) | undefined;
  let card = { text: '', isAtModel: false };
  let refreshedAtMs = 0;

  function follow(aircraft: Aircraft, origin: ChangeOrigin): void {
    release({ origin });
    const { viewer } = state;
    if (!viewer) return;
    state.trackedId = aircraft.id;
    trackedModel.reset();
    trackedMotion.resetTrackedDisplay();
    aircraft.billboard.show = false;
    entity = trackedIcon.add(viewer, aircraft);
    card = { text: '', isAtModel: false };
    takeCamera();
    refreshCard(aircraft);
    onFollow(aircraft);
    trail.start(aircraft);
    announce(aircraft, origin);
    console.info(`[Data:${rules.name}] Tracking ${contactLabel(aircraft.id, aircraft.record)} (${aircraft.id})`);
  }

  /** Brings the camera to the followed aircraft, also when the user has turned it away. */
  function takeCamera(): void {
    const { viewer } = state;
    if (!viewer || !entity) return;
    stopCamera?.();
    viewer.camera.cancelFlight();
    viewer.trackedEntity = entity;
    const offset = entity.viewFrom?.getValue(viewer.clock.currentTime) as Cartesian3 | undefined;
    stopCamera = applyTrackedCameraFrame(viewer, entity, offset);
  }

  function release({ origin = 'programmatic', evicted = false, keepsCamera = false }: ReleaseOptions = {}): void {
    stopCamera?.();
    stopCamera = undefined;
    const id = state.trackedId;
    clearFocusTarget(rules.focusOwner, id);
    if (id === null) return;
    const aircraft = trackedAircraft(state);
    const { viewer } = state;
    state.trackedId = null;
    if (viewer && !viewer.isDestroyed() && entity) {
      if (!keepsCamera && viewer.trackedEntity === entity) viewer.trackedEntity = undefined;
      trackedIcon.remove(viewer, entity);
    }
    entity = null;
    if (aircraft) {
      // Its icon takes over where the last frame showed it.
      const place = trackedMotion.trackedDisplayCached();
      if (place) aircraft.billboard.position = place;
      icons.present(aircraft);
      aircraft.billboard.show = !aircraft.model.isRendering;
    }
    tick.hurry();
    context.clearTrackedSubjectContext(layerId);
    emit('zlm:awareness-subject-cleared', { layerId, id, origin, reason: evicted ? 'evicted' : 'deliberate' });
    trackedMotion.resetTrackedDisplay();
    trail.clear();
    onRelease();
  }

  function announce(aircraft: Aircraft, origin: ChangeOrigin): void {
    if (entity) entity.zlmSelectionOrigin = origin;
    const description = describe(aircraft);
    const label = contactLabel(aircraft.id, aircraft.record);
    const position = Cartesian3.clone(description.position);
    emit('zlm:awareness-subject-selected', { layerId, id: aircraft.id, label, position, origin });
    context.selectTrackedSubjectContext(contextRecord(aircraft, description));
  }

  const describe = (aircraft: Aircraft) => describeAircraft(aircraft, state, motion);

  function contextRecord(aircraft: Aircraft, description: AircraftDescription) {
    const { latitude, longitude } = description;
    return {
      id: aircraft.id,
      layerId,
      layerName,
      source: feed.lastSource,
      label: contactLabel(aircraft.id, aircraft.record),
      latitude,
      longitude,
      properties: terms.contextProperties(aircraft, description),
    };
  }

  /** After news of the followed aircraft, and as it climbs and descends. */
  function refreshCard(aircraft: Aircraft): void {
    if (!entity || aircraft.id !== state.trackedId) return;
    const description = describe(aircraft);
    const text = terms.cardText(aircraft, description);
    const model = trackedModel.getView();
    refreshedAtMs = state.now();
    context.refreshTrackedSubjectContext(contextRecord(aircraft, description));
    if (text === card.text && (model !== null) === card.isAtModel) return;
    card = { text, isAtModel: model !== null };
    const label = readout.trackedLabelModelFromText(text, look.cardAccent);
    entity.zlmLabelModel = model ? { ...label, ...roomFor(model) } : label;
    readout.refreshTrackedReadout(entity);
  }

  return Object.freeze({
    follow,
    release,
    takeCamera,
    announce,
    refreshCard,
    refreshIcon(aircraft: Aircraft): void {
      if (entity && aircraft.id === state.trackedId) trackedIcon.refresh(entity, aircraft);
    },
    /** In every frame. */
    update(): void {
      const aircraft = trackedAircraft(state);
      if (aircraft && state.viewer) trackedIcon.update(state.viewer, aircraft);
      if (aircraft && Math.abs(state.now() - refreshedAtMs) >= CARD_PACE_MS) refreshCard(aircraft);
    },
    getEntity: () => entity,
  });
}

/** The card keeps clear of the model, which grows on the screen as the camera comes closer. */
function roomFor({ nativeRadiusM, baseScale }: TrackedModelView) {
  const radiusM = nativeRadiusM * baseScale;
  return {
    anchorRadiusPx: 12,
    anchorRadiusScale: { near: 8 * radiusM, nearValue: 3.5, far: 40 * radiusM, farValue: 1 },
  };
}

function emit(type: 'zlm:awareness-subject-selected' | 'zlm:awareness-subject-cleared', detail: object): void {
  globalThis.window?.dispatchEvent(new CustomEvent(type, { detail }));
}
