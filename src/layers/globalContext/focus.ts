import { BoundingSphere, Cartesian3 } from '@cesium/engine';
import type { Kept, Navigation } from '../../app/navigation.ts';
import type { ChangeOrigin } from '../../data/dataLayer.ts';
import { flyToFreeView } from '../../overlay/camera/freeView.ts';
import {
  type Contact,
  INSTALLATIONS,
  identityOf,
  isFlightLayer,
  positionsOf,
  subjectKey,
  VESSELS,
} from './contextSources.ts';
import { type GlobalContextState, isInCockpit, steer } from './contextState.ts';
import { contactLabel } from './contextText.ts';
import { MAX_VESSELS, type SubjectKeeper } from './subject.ts';

const AWARENESS_FOCUS_SPHERE_M = 3_000;

export type Focus = ReturnType<typeof createFocus>;

/** Has a contact's own layer follow or select it. It comes back as the subject through that layer's announcement. */
export function createFocus(
  state: GlobalContextState,
  { selectSubject }: Pick<SubjectKeeper, 'selectSubject'>,
  navigation: Navigation,
) {
  const { layers } = state;

  function requestFocus(
    layerId: string,
    id: string,
    { origin = 'programmatic' as ChangeOrigin, isRetracing = false } = {},
  ): boolean {
    return steer(state, () => focusNearbyTarget(layerId, String(id), origin), { isRetracing });
  }

  function focusNearbyTarget(layerId: string, id: string, origin: ChangeOrigin): boolean {
    const layer = layers[layerId];
    if (isFlightLayer(layerId))
      return Boolean(layer?.refocusTrackedById?.(id, { origin }) || layer?.trackById?.(id, { origin }));
    if (layerId === VESSELS) return focusVessel(id, 1.4);
    if (layerId !== INSTALLATIONS) return false;
    if (isInCockpit()) return selectKnownContextTarget(layerId, id);
    return navigation.order('site', () => layer?.focusById?.(id) ?? false, { keep: 'followed' });
  }

  function focusVessel(id: string, duration: number, keep: Kept = 'followed'): boolean {
    if (!layers[VESSELS]?.selectById?.(id)) return false;
    const position = positionsOf(layers[VESSELS], MAX_VESSELS).find((vessel) => identityOf(vessel) === id)?.position;
    if (position && !isInCockpit()) {
      const sphere = new BoundingSphere(position, AWARENESS_FOCUS_SPHERE_M);
      navigation.order('vessel', () => state.viewer && flyToFreeView(state.viewer, sphere, { duration }), { keep });
    }
    return true;
  }

  function selectKnownContextTarget(layerId: string, id: string): boolean {
    const near = state.results?.cohorts.find((cohort) => cohort.id === layerId)?.navigationNearest ?? [];
    const known =
      [state.subject, ...state.history].find((subject) => subjectKey(subject) === `${layerId}:${id}`) ??
      near.find((item) => identityOf(item) === id);
    if (!known) return false;
    selectSubject({
      layerId,
      id,
      label: contactLabel(known),
      position: known.position,
      memberNames: known.memberNames,
    });
    return true;
  }

  /** The aircraft nearest to the camera, else the ship. */
  function focusAttentionTarget(): boolean {
    const eye = state.viewer?.camera.positionWC;
    if (!eye) return false;
    const nearestOf = (...layerIds: string[]) =>
      layerIds
        .flatMap((layerId) =>
          (layers[layerId]?.getNearby?.(eye, Number.POSITIVE_INFINITY, 1, { includeHidden: true }) ?? []).map(
            (item: Contact) => ({ layerId, item }),
          ),
        )
        .sort((a, b) => Cartesian3.distance(eye, a.item.position) - Cartesian3.distance(eye, b.item.position))[0];
    const aircraft = nearestOf('military', 'flights');
    if (aircraft && layers[aircraft.layerId]?.trackById?.(identityOf(aircraft.item), { origin: 'programmatic' }))
      return true;
    const vessel = nearestOf(VESSELS);
    return vessel !== undefined && focusVessel(identityOf(vessel.item), 1.6, 'pending');
  }

  return { requestFocus, focusAttentionTarget };
}
