import { Cartesian3 } from '@cesium/engine';
import type { Aircraft } from '../fleet/aircraft.ts';
import type { FleetState } from '../fleet/fleetState.ts';

/** How near an aircraft has to come to be drawn in full, and how far it may then go. */
interface NearRange {
  readonly addM: number;
  readonly keepM: number;
}

export interface CockpitContactsOptions {
  state: FleetState;
  getRange: () => NearRange;
}

export type CockpitContacts = ReturnType<typeof createCockpitContacts>;

/** In the view from a cockpit, distant aircraft are drawn as dots. */
export function createCockpitContacts({ state, getRange }: CockpitContactsOptions) {
  const near = new Set<string>();
  let isActive = false;
  let subjectId: string | null = null;

  return Object.freeze({
    isActive: () => isActive,
    isFar: ({ id }: Aircraft) => isActive && id !== state.trackedId && !near.has(id),
    /** The aircraft that the user sits in. */
    subjectId: () => subjectId,

    /** Answers whether the mode has changed. */
    setActive(active: boolean, subject: string | null = null): boolean {
      subjectId = active ? subject : null;
      if (active === isActive) return false;
      isActive = active;
      near.clear();
      return true;
    },

    /** Answers who has come near or gone. */
    refresh(): Aircraft[] {
      const camera = state.viewer?.scene.camera;
      if (!isActive || !camera) {
        near.clear();
        return [];
      }
      const { addM, keepM } = getRange();
      return [...state.fleet.values()].filter(({ id, billboard }) => {
        const wasNear = near.has(id);
        const distanceM = Cartesian3.distance(billboard.position, camera.positionWC);
        const isNear = id !== state.trackedId && distanceM <= (wasNear ? keepM : addM);
        if (isNear) near.add(id);
        else near.delete(id);
        return isNear !== wasNear;
      });
    },
  });
}
