import type { ChangeOrigin, LayerParams } from '../../data/dataLayer.ts';
import type { LayerServices } from '../../data/layerServices.ts';
import { isExplicitLayerStateOrigin } from '../../data/layerState/registry.ts';
import type { FleetDrawing } from './drawing/fleetDrawing.ts';
import { type FleetState, trackedAircraft } from './fleet/fleetState.ts';
import type { Following } from './tracking/following.ts';
import type { TrackedTrail } from './tracking/trackedTrail.ts';
import type { Tracking } from './tracking/tracking.ts';
import { normalizeAddress } from './tracking/trackingWish.ts';

/** Sent as the user gets into a cockpit or out of it. */
export interface CockpitMode {
  readonly active: boolean;
  readonly subjectId?: string | null;
  readonly layerId?: string | null;
}

export interface FleetParamsOptions extends Pick<LayerServices, 'render'> {
  state: FleetState;
  drawing: FleetDrawing;
  tracking: Tracking;
  following: Following;
  trail: TrackedTrail;
  trackingParam: string;
}

/** What the user can change about how the fleet looks: by the layer's params, and by sitting in a cockpit. */
export function createFleetParams({
  state,
  drawing: { icons, models, cockpit, tick },
  tracking,
  following,
  trail,
  trackingParam,
  render,
}: FleetParamsOptions) {
  const { fleet, display } = state;
  let cockpitListening: AbortController | null = null;

  function setCockpit({ active, subjectId }: CockpitMode): void {
    if (!cockpit.setActive(active === true, normalizeAddress(subjectId))) return;
    cockpit.refresh();
    trail.setVisible(!active);
    presentAll();
  }

  function presentAll(): void {
    for (const aircraft of fleet.values()) icons.present(aircraft);
    tick.hurry();
  }

  return Object.freeze({
    followCockpit(): void {
      if (cockpitListening) return;
      cockpitListening = new AbortController();
      const { signal } = cockpitListening;
      window.addEventListener(
        'zlm:cockpit-mode-changed',
        (event) => setCockpit((event as CustomEvent<CockpitMode>).detail),
        { signal },
      );
      setCockpit({ active: document.body.classList.contains('cockpit-mode') });
    },
    leaveCockpit(): void {
      cockpitListening?.abort();
      cockpitListening = null;
    },

    methods: {
      getParams: (): LayerParams => ({ ...display, [trackingParam]: state.trackedId }),

      /** What makes no sense changes nothing. */
      setParams(params: LayerParams, { origin = 'programmatic' }: { origin?: ChangeOrigin } = {}): true {
        const { models3d, models3dMode, irBoost } = params;
        const namesTracked = Object.hasOwn(params, trackingParam);
        if (isExplicitLayerStateOrigin(origin) && !namesTracked) tracking.wish.cancel();
        if (typeof models3d === 'boolean') display.models3d = models3d;
        if (models3dMode === 'proximity' || models3dMode === 'all') display.models3dMode = models3dMode;
        if (typeof irBoost === 'boolean' && irBoost !== display.irBoost) {
          display.irBoost = irBoost;
          presentAll();
          const tracked = trackedAircraft(state);
          if (tracked) following.refreshIcon(tracked);
        }
        tick.hurry();
        if (namesTracked) tracking.setTracked(params[trackingParam], origin);
        return true;
      },

      /** After the user has made a TR-3B of an aircraft, or an aircraft of a TR-3B. */
      refreshTr3b(id: string): boolean {
        const aircraft = fleet.get(normalizeAddress(id) ?? '');
        if (!aircraft) return false;
        models.release(aircraft);
        icons.present(aircraft);
        following.refreshIcon(aircraft);
        following.refreshCard(aircraft);
        render.governorRequestRender('TR-3B');
        return true;
      },
    },
  });
}
