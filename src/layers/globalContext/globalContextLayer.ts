import { Cartesian3 } from '@cesium/engine';
import { AIRCRAFT_LAYERS } from '../../../contract/flights.ts';
import type { ChangeOrigin, DataLayer } from '../../data/dataLayer.ts';
import type { LayerServices } from '../../data/layerServices.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { listenToScene } from '../../engine/sceneEvents.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import { Listeners } from '../../lib/listeners.ts';
import type { EntityContextRecord } from '../../overlay/selection/entityContext.ts';
import { cameraPoseSignature } from '../../overlay/sprites/spritePass.ts';
import { createContextRing } from './contextRing.ts';
import {
  INSTALLATIONS,
  type SourceLayers,
  type SourceSwitches,
  type Subject,
  subjectKey,
  VESSELS,
} from './contextSources.ts';
import { createContextState, isInCockpit, steer } from './contextState.ts';
import { createFocus } from './focus.ts';
import { createNavigation } from './navigation.ts';
import { createOperations } from './operations.ts';
import { buildAircraftQuerySnapshot, buildAwarenessContextSnapshot, type GlobalContextSnapshot } from './snapshots.ts';
import { createSubjectKeeper } from './subject.ts';

const ID = 'military-awareness';
const AWARENESS_REFRESH_MOVING_MS = 175;
const AWARENESS_REFRESH_IDLE_MS = 750;
const AWARENESS_POSE_SETTLE_MS = 250;

export interface GlobalContextOptions extends Pick<LayerServices, 'render' | 'navigation'> {
  /** By id: aircraft, ships and installations. */
  layers: SourceLayers;
  /** Where the layers announce what was selected. */
  events?: EventTarget;
  createRing?: typeof createContextRing;
}

export type GlobalContextLayer = ReturnType<typeof createGlobalContextLayer>;

type ByWhom = { origin?: ChangeOrigin };
type Cleared = { layerId: string; id?: unknown; reason?: string };

/**
 * What the feeds and the map know within 250 km of whatever the user selected. It goes by several names:
 *
 * - Global Context: this layer. Its id `military-awareness` stands in links and in the browser's storage.
 * - CONTACTS: what the user calls it. That context mode, which has the id `flights`, shows it with its source layers.
 * - awareness: in the page's code, the list and the compass that show it, and the events that tell of a selection.
 */
export function createGlobalContextLayer({
  layers,
  render,
  navigation: camera,
  events = globalThis.window,
  createRing = createContextRing,
}: GlobalContextOptions) {
  const state = createContextState(layers);
  const changes = new Listeners('[Global Context] listener');
  const keeper = createSubjectKeeper(state, () => {
    if (ring?.moveTo(state.subject?.position)) render.governorRequestRender('awareness-visual');
    changes.publish();
  });
  const focus = createFocus(state, keeper, camera);
  const navigation = createNavigation(state, focus);
  const operations = createOperations(state, keeper, focus);
  let on: Lifetime | null = null;
  let ring: ReturnType<typeof createRing> | null = null;

  function stopAircraft({ origin }: ByWhom = {}): void {
    for (const id of AIRCRAFT_LAYERS) layers[id]?.stopTracking?.({ origin });
  }

  function onEntitySelected(record: EntityContextRecord): void {
    const subject = subjectFromContext(record);
    if (!subject) return;
    if (!isInCockpit()) stopAircraft();
    keeper.selectSubject(subject);
  }

  function onCleared({ layerId, id = state.subject?.id, reason }: Cleared): void {
    if (state.isSteering || subjectKey({ layerId, id }) !== subjectKey(state.subject)) return;
    if (reason === 'evicted') {
      state.subjectMissing = true;
      changes.publish();
      return;
    }
    operations.standDown();
    keeper.clearAwarenessSubject();
  }

  /** Refreshes often while the camera moves, once more when it has stopped, and then now and again. */
  function followFrames({ camera }: GlobeViewer): () => void {
    let pose = '';
    let [posedAt, refreshedAt, wasMoving] = [0, 0, false];
    return () => {
      const now = performance.now();
      const next = cameraPoseSignature(camera);
      if (next !== pose) [pose, posedAt] = [next, now];
      const isMoving = now - posedAt < AWARENESS_POSE_SETTLE_MS;
      const isDue =
        now - refreshedAt >= (isMoving || wasMoving ? AWARENESS_REFRESH_MOVING_MS : AWARENESS_REFRESH_IDLE_MS);
      wasMoving = isMoving;
      const isLive = isMoving && state.results?.cohorts.some(({ count }) => count);
      (isLive ? render.holdContinuousRender : render.releaseContinuousRender)(ID);
      if (!isDue) return;
      refreshedAt = now;
      if (state.subject) keeper.refreshSelectedSubject();
      else operations.retryAutoFocus();
    };
  }

  function enable(viewer: GlobeViewer): Promise<void> | undefined {
    on?.destroy();
    const lifetime = new Lifetime();
    const hear = <Detail>(type: string, listener: (detail: Detail) => void) =>
      lifetime.listen(events, type, (event) => listener((event as CustomEvent<Detail>).detail));
    on = lifetime;
    state.viewer = viewer;
    ring = createRing(viewer);
    lifetime.add(ring.destroy);
    lifetime.add(() => render.releaseContinuousRender(ID));
    lifetime.add(listenToScene(viewer.scene.preRender, ID, followFrames(viewer)));
    hear('zlm:awareness-subject-selected', keeper.selectSubject);
    hear('zlm:awareness-subject-cleared', onCleared);
    hear('zlm:entity-selected', onEntitySelected);
    hear('zlm:entity-selection-cleared', onCleared);
    changes.publish();
    return state.passive ? undefined : operations.activateOperationalContext();
  }

  /** Each time that it is switched on it begins passive, unless told otherwise first. */
  function disable(): Promise<void> {
    on?.destroy();
    [on, ring] = [null, null];
    Object.assign(state, { viewer: null, passive: true });
    keeper.clearAwarenessSubject();
    return operations.releaseOwnedDependencies();
  }

  function getContextSnapshot(): GlobalContextSnapshot | null {
    const { subject, results, historyIndex, subjectMissing } = state;
    if (!subject) return null;
    const steps = { canPrevious: historyIndex > 0, canFocus: true, canNext: navigation.canNavigateNext() };
    return buildAwarenessContextSnapshot(subject, results, steps, !subjectMissing);
  }

  const layer = {
    id: ID,
    name: 'Global Context',
    icon: '◎',
    source: 'Open-source proximity context',
    showInTogglePanel: false,
    updateInterval: 0,
    statsRefreshInterval: 1_000,

    attachDataManager(dataManager: SourceSwitches) {
      state.dataManager = dataManager;
    },
    enable,
    update: () => keeper.refreshSelectedSubject(),
    disable,
    destroy: disable,

    getParams: () => ({ passive: state.passive }),
    /** With `findsSubject` false it waits for the user to choose a subject. */
    setParams({ passive, findsSubject }) {
      if (typeof passive !== 'boolean') return;
      if (findsSubject === false) operations.standDown();
      state.passive = passive;
      if (passive) layers[INSTALLATIONS]?.setContextAnchor?.(null);
      else if (on) void operations.activateOperationalContext();
    },
    getStats: () => ({
      count: state.results ? 1 : 0,
      lastUpdate: state.results?.evaluatedAt ?? null,
      status: on ? 'ready' : 'idle',
    }),
    getContextSnapshot,
  } satisfies DataLayer;

  return {
    ...layer,
    isOn: () => on !== null,
    /** Hears of every refresh, and of the layer going on or off. */
    subscribe: (listener: () => void) => changes.add(listener),
    getAircraftQuerySnapshot: () => state.results && buildAircraftQuerySnapshot(state.results),

    navigatePrevious: navigation.navigatePrevious,
    navigateNext: navigation.navigateNext,
    focusTarget: (layerId: string, id: string, { origin }: ByWhom = {}) => focus.requestFocus(layerId, id, { origin }),
    focusCurrent: ({ origin }: ByWhom = {}) =>
      state.subject !== null &&
      focus.requestFocus(state.subject.layerId, state.subject.id, { origin, isRetracing: true }),

    /** Frees the camera, and keeps the subject. Says whether there is one. */
    releaseCameraOwnership({
      preserveVesselSelection = false,
      origin,
    }: ByWhom & { preserveVesselSelection?: boolean } = {}) {
      if (on) operations.standDown();
      steer(state, () => {
        stopAircraft({ origin });
        if (!preserveVesselSelection) layers[VESSELS]?.clearSelection?.();
      });
      return state.subject !== null;
    },
  };
}

/** Of all that can be selected on the globe, only ships and sites become subjects this way. */
function subjectFromContext({
  layerId,
  id,
  label,
  latitude,
  longitude,
  properties,
}: EntityContextRecord): Subject | null {
  if ((layerId !== VESSELS && layerId !== INSTALLATIONS) || latitude === undefined || longitude === undefined)
    return null;
  const { mmsi = id, memberNames = [] } = (properties ?? {}) as { mmsi?: unknown; memberNames?: string[] };
  return {
    layerId,
    id: String(mmsi),
    label: label || id,
    memberNames,
    position: Cartesian3.fromDegrees(longitude, latitude),
  };
}
