import { Cartesian3 } from '@cesium/engine';
import type { ChangeOrigin } from '../../../data/dataLayer.ts';
import type { LayerServices } from '../../../data/layerServices.ts';
import { isExplicitLayerStateOrigin } from '../../../data/layerState/registry.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { listenToScene } from '../../../engine/sceneEvents.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import { isClickGesture, isShortTravelGesture } from '../../../overlay/picking/clickGesture.ts';
import type { TrackedEntity } from '../../../overlay/selection/trackedEntity.ts';
import type { Aircraft } from '../fleet/aircraft.ts';
import { type FleetState, trackedAircraft } from '../fleet/fleetState.ts';
import type { FleetMotion } from '../motion/fleetMotion.ts';
import { contactLabel, describeAircraft } from '../queries/description.ts';
import type { FleetTerms } from '../queries/fleetTerms.ts';
import type { Following } from './following.ts';
import { createTrackingWish, normalizeAddress } from './trackingWish.ts';

export interface TrackingOptions extends Pick<LayerServices, 'clicks'> {
  state: FleetState;
  motion: FleetMotion;
  following: Following;
  terms: FleetTerms;
  isShown: () => boolean;
  isCockpit: () => boolean;
}

interface ByWhom {
  origin?: ChangeOrigin;
}

export type Tracking = ReturnType<typeof createTracking>;

/** Which aircraft is followed: by a click, by name, or by a link. */
export function createTracking({ state, motion, following, terms, isShown, isCockpit, clicks }: TrackingOptions) {
  const { fleet } = state;
  const { layerId } = state.rules;
  const { follow, sourceUnavailable } = { follow: following.follow, ...terms };
  const wish = createTrackingWish({ state, isShown, follow, sourceUnavailable });
  let listening: Lifetime | null = null;

  function choose(aircraft: Aircraft | null, origin: ChangeOrigin): void {
    wish.cancel();
    if (aircraft) following.follow(aircraft, origin);
    else following.release({ origin });
  }

  function trackById(id: string | null | undefined, { origin = 'programmatic' }: ByWhom = {}): boolean {
    // Switched off, the layer still knows them.
    const aircraft = isShown() ? fleet.get(normalizeAddress(id) ?? '') : null;
    if (!aircraft) return false;
    if (isExplicitLayerStateOrigin(origin)) wish.cancel();
    if (aircraft.id === state.trackedId) following.announce(aircraft, origin);
    else following.follow(aircraft, origin);
    return true;
  }

  /** Clicks, Escape, and whoever else takes the camera. */
  function listen(viewer: GlobeViewer): void {
    if (listening) return;
    listening = new Lifetime();
    listening.add(
      clicks.listenForGlobeClicks(viewer, {
        layerId,
        owns: (id) => fleet.has(addressOf(id)),
        onClick({ id, gesture }) {
          const aircraft = fleet.get(addressOf(id ?? ''));
          if (!aircraft || aircraft.id === state.trackedId || isCockpit() || !isShortTravelGesture(gesture)) return;
          choose(aircraft, 'user');
        },
        onGroundClick({ gesture }) {
          if (state.trackedId !== null && !isCockpit() && isClickGesture(gesture)) choose(null, 'user');
        },
      }),
    );
    listening.add(
      listenToScene(viewer.trackedEntityChanged, `${state.rules.name} tracking`, () => {
        const other = viewer.trackedEntity as TrackedEntity | undefined;
        if (state.trackedId === null || !other || other === following.getEntity()) return;
        const origin = (other.zlmSelectionOrigin as ChangeOrigin | undefined) ?? 'programmatic';
        following.release({ origin, keepsCamera: true });
      }),
    );
    listening.listen(document, 'keydown', (event) => {
      if (event.key === 'Escape' && !event.defaultPrevented && state.trackedId !== null) choose(null, 'user');
    });
  }

  /** The followed aircraft's entity has an id of its own, since another layer may know the same aircraft. */
  function addressOf(pickedId: string): string {
    return pickedId.startsWith(`${layerId}:`) ? pickedId.slice(layerId.length + 1) : pickedId;
  }

  return Object.freeze({
    listen,
    stopListening(): void {
      listening?.destroy();
      listening = null;
    },
    wish,

    /** The layer's param: an address, or null. */
    setTracked(value: unknown, origin: ChangeOrigin): void {
      const id = normalizeAddress(value);
      wish.cancel();
      if (id !== null && id === state.trackedId) return;
      following.release({ origin });
      if (id === null) return;
      wish.make(id, origin);
      wish.fulfil();
    },

    methods: {
      trackById,
      stopTracking({ origin = 'programmatic' }: ByWhom = {}): true {
        choose(null, origin);
        return true;
      },
      /** Brings the camera back to the followed aircraft. */
      refocusTrackedById(id: string | null | undefined, { origin = 'programmatic' }: ByWhom = {}): boolean {
        const aircraft = trackedAircraft(state);
        const entity = following.getEntity();
        if (!aircraft || !entity || aircraft.id !== normalizeAddress(id) || isCockpit()) return false;
        if (state.viewer?.trackedEntity !== entity) return false;
        following.takeCamera();
        following.announce(aircraft, origin);
        return true;
      },
      cancelPendingTrackingRestore: () => wish.cancel(),
      resolveTrackingRestoreTarget: async (
        id: string,
        { signal = null, origin = 'share-restore' }: ByWhom & { signal?: AbortSignal | null } = {},
      ) => wish.resolve(id, { signal, trackById: (address) => trackById(address, { origin }) }),

      getTrackedInfo() {
        const aircraft = trackedAircraft(state);
        if (!aircraft) return null;
        const { position: _, ...description } = describeAircraft(aircraft, state, motion);
        return { ...description, ...terms.describe(aircraft) };
      },
      getTrackedSubject() {
        const aircraft = trackedAircraft(state);
        if (!aircraft) return null;
        const { position } = describeAircraft(aircraft, state, motion);
        const { id, record } = aircraft;
        return { layerId, id, label: contactLabel(id, record), position: Cartesian3.clone(position) };
      },
    },
  });
}
