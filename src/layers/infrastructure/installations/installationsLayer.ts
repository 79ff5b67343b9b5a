import { BoundingSphere, Cartesian3, Cartographic, EllipsoidGeodesic } from '@cesium/engine';
import { degrees, haversineKm, type LatLon } from '../../../../contract/geo.ts';
import { NAMES_SAMPLE_CREDIT } from '../../../app/credits/creditTexts.ts';
import type { DataLayer } from '../../../data/dataLayer.ts';
import { type AnalystRecord, wholeLimit } from '../../../data/layerHooks.ts';
import type { LayerServices } from '../../../data/layerServices.ts';
import { showDataSource } from '../../../data/showDataSource.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { latLonOf } from '../../../engine/inDegrees.ts';
import { listenToScene } from '../../../engine/sceneEvents.ts';
import { pause } from '../../../lib/abort.ts';
import { debounced } from '../../../lib/debounced.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import { claimCameraSensitivity, releaseCameraSensitivity } from '../../../overlay/camera/cameraSensitivity.ts';
import { flyToFreeView } from '../../../overlay/camera/freeView.ts';
import { isClickGesture } from '../../../overlay/picking/clickGesture.ts';
import type { GlobeClick } from '../../../overlay/picking/globeClicks.ts';
import { cameraPoseSignature } from '../../../overlay/sprites/spritePass.ts';
import { createFootprints, installationIdOf } from './footprints.ts';
import { createInstallationLoads, installationStatusMessage } from './installationLoads.ts';
import { INSTALLATIONS_LAYER_ID as ID, type InstallationRecord } from './installationRecord.ts';
import type { InstallationsSource } from './installationsSource.ts';
import { loadArea } from './loadArea.ts';
import { createNamedMarkers, type NamedMarkers } from './namedMarkers.ts';

const LOAD_DEBOUNCE_MS = 180;
const CONTEXT_ANCHOR_MOVE_M = 20_000;
const NEARBY_PREFILTER_SLACK_M = 5_000;
const GROUND_WAIT_MS = 120;
const FOCUS_RADIUS_M = 18_000;

export interface InstallationsLayerOptions
  extends Pick<LayerServices, 'surface' | 'overlay' | 'render' | 'clicks' | 'context' | 'credits'> {
  source: InstallationsSource;
}

/** Mapped military sites in the view, or round the subject of the Global Context. */
export function createInstallationsLayer({
  source,
  surface,
  overlay,
  render,
  clicks,
  context,
  credits,
}: InstallationsLayerOptions) {
  const { groundFloor, anchors } = surface;
  const footprints = createFootprints(context, positionOf);
  const loads = createInstallationLoads({
    source,
    getArea: () => on && loadArea(on.viewer, anchor),
    isCameraMoving: () => isCameraMoving && !anchor,
    prepare: (records) =>
      Promise.race([groundFloor.resolveGroundFloorCellsBounded(groundPoints(records)), pause(GROUND_WAIT_MS)]),
    onRecords() {
      renderRecords();
      void anchors.warmFireAnchorFloors(groundPoints(state.records)).then(
        (hasGained) => hasGained && renderRecords(),
        () => {},
      );
    },
  });
  const { state } = loads;
  let on: {
    readonly viewer: GlobeViewer;
    readonly lifetime: Lifetime;
    readonly markers: NamedMarkers;
    readonly loadSoon: () => void;
  } | null = null;
  let selectedId: string | null = null;
  /** Where the loads centre; it follows the subject in large steps. */
  let anchor: LatLon | null = null;
  let contextPosition: Cartesian3 | null = null;
  let isCameraMoving = false;
  /** On the way to a site. The views in between may not hold it, and loading them would lose it. */
  let isFlyingToSite = false;

  const recordOf = (id: string | null) => state.records.find((record) => record.id === id);

  function positionOf({ latitude, longitude }: InstallationRecord): Cartesian3 {
    const heightM = groundFloor.floorAltitudeM(null, groundFloor.cachedGroundFloor(latitude, longitude));
    return Cartesian3.fromDegrees(longitude, latitude, heightM ?? 0);
  }

  function renderRecords({ claimSelection = false } = {}): void {
    if (!on) return;
    const { records, answer } = state;
    // A selected site may have been merged into a neighbour.
    const selected = recordOf(selectedId) ?? records.find(({ aliasIds }) => aliasIds?.includes(selectedId!));
    const mustAnnounce = selected && (claimSelection || selected.id !== selectedId);
    selectedId = selected?.id ?? null;
    footprints.draw(
      records,
      selected,
      () => mustAnnounce && context.selectEntityContext(footprints.dotOf(selected.id)),
    );
    on?.markers.sync(records, recordOf(selectedId));

    const mapped = records.flatMap(({ sources }) => sources).filter(({ name }) => name === 'OpenStreetMap');
    if (mapped.length === 0) credits.hideOsmCredit(on.viewer, ID);
    else credits.showOsmCredit(on.viewer, ID, { openMapTiles: mapped.some(({ id }) => id.startsWith('tile:')) });
    if (answer?.isSample) credits.registerDynamicCredit(on.viewer, NAMES_SAMPLE_CREDIT);
    render.governorRequestRender('installations-render');
  }

  function selectRecord(id: string): boolean {
    if (!on || !recordOf(id)) return false;
    selectedId = id;
    renderRecords({ claimSelection: true });
    return selectedId === id;
  }

  function clearSelection(): void {
    context.clearSelectedEntityContextForLayer(ID);
    followSelection(null);
  }

  /** Whatever the user selects elsewhere ends the selection here. */
  function followSelection(selection: { layerId: string; id?: unknown } | null): void {
    const id = selection?.layerId === ID ? (recordOf(String(selection.id))?.id ?? null) : null;
    if (id === selectedId) return;
    selectedId = id;
    renderRecords();
  }

  function followCamera(): void {
    if (!anchor && !isFlyingToSite) on?.loadSoon();
  }

  function flyToSite(viewer: GlobeViewer, record: InstallationRecord): void {
    const arrive = () => {
      isFlyingToSite = false;
      followCamera();
    };
    viewer.camera.cancelFlight();
    isFlyingToSite = true;
    const sphere = new BoundingSphere(positionOf(record), FOCUS_RADIUS_M);
    flyToFreeView(viewer, sphere, { duration: 1.4, complete: arrive, cancel: arrive });
  }

  function enable(viewer: GlobeViewer): void {
    disable();
    const { camera } = viewer;
    const lifetime = new Lifetime();
    const loadSoon = debounced(lifetime, LOAD_DEBOUNCE_MS, () => {
      const isOnTheWay = isFlyingToSite && !anchor;
      if (!isOnTheWay && !loads.follow(cameraPoseSignature(camera))) loadSoon();
    });
    on = { viewer, lifetime, markers: createNamedMarkers(viewer, overlay, positionOf), loadSoon };
    lifetime.add(on.markers.destroy);
    lifetime.add(showDataSource(viewer, footprints.dataSource, render));
    lifetime.add(() => credits.hideOsmCredit(viewer, ID));
    lifetime.add(loads.stop);
    claimCameraSensitivity(camera, ID, 0.01);
    lifetime.add(() => releaseCameraSensitivity(camera, ID));
    for (const event of [camera.moveStart, camera.moveEnd]) {
      lifetime.add(
        listenToScene(event, ID, () => {
          isCameraMoving = event === camera.moveStart;
        }),
      );
    }
    for (const event of [camera.moveEnd, camera.changed]) lifetime.add(listenToScene(event, ID, followCamera));

    for (const type of ['zlm:entity-selected', 'zlm:entity-selection-cleared']) {
      lifetime.listen(globalThis.window, type, () => followSelection(context.getSelectedEntityContext()));
    }
    lifetime.listen(globalThis.window, 'zlm:awareness-subject-selected', () => followSelection(null));
    const deselect = ({ gesture }: GlobeClick) => isClickGesture(gesture) && clearSelection();
    lifetime.add(
      clicks.listenForGlobeClicks(viewer, {
        layerId: ID,
        owns: (id) => recordOf(installationIdOf(id)),
        onClick: ({ id }) =>
          installationIdOf(id!) === selectedId ? clearSelection() : selectRecord(installationIdOf(id!)),
        onGroundClick: deselect,
        // After the other layer has had its turn: a step from a site to an aircraft keeps Global Context's history.
        onOtherClick: (click) => queueMicrotask(() => deselect(click)),
      }),
    );
    renderRecords();
  }

  function disable(): void {
    on?.lifetime.destroy();
    on = null;
    [anchor, contextPosition, isCameraMoving] = [null, null, false];
    clearSelection();
    footprints.draw([]);
  }

  function getNearby(position: Cartesian3, radiusM = Number.POSITIVE_INFINITY, limit = 50) {
    const from = position && Cartographic.fromCartesian(position);
    if (!from) return [];
    const [lat, lon] = [degrees(from.latitude), degrees(from.longitude)];
    const coarseM = radiusM * 1.03 + NEARBY_PREFILTER_SLACK_M;
    return state.records
      .filter((record) => record.kind === 'installation')
      .flatMap((record) => {
        const roundM = haversineKm(lat, lon, record.latitude, record.longitude) * 1_000;
        if (roundM > coarseM) return [];
        // The exact way can't be found between places that are the same, or nearly opposite.
        const isExact = roundM > 1 && roundM < 19_000_000;
        const to = Cartographic.fromDegrees(record.longitude, record.latitude);
        return [{ record, distanceM: isExact ? new EllipsoidGeodesic(from, to).surfaceDistance : roundM }];
      })
      .filter(({ distanceM }) => distanceM <= radiusM)
      .sort((a, b) => a.distanceM - b.distanceM)
      .slice(0, wholeLimit(limit, 50))
      .map(({ record, distanceM }) => ({ ...record, position: positionOf(record), distanceM }));
  }

  function getStats() {
    const { records, coverage, answer, status, failureReason, lastUpdate, error, retryAt } = state;
    const markers = on?.markers.stats();
    let sites = answer?.wide
      ? (markers?.pointsOnScreen ?? 0)
      : records.filter(({ kind }) => kind === 'installation').length;
    if (coverage.kind === 'subject' && contextPosition)
      sites = getNearby(contextPosition, coverage.radiusM, records.length).length;
    const loading = status === 'loading';
    return {
      ...markers,
      count: answer?.wide || coverage.kind === 'subject' ? sites : records.length,
      namedInView: answer?.namedInView ?? records.filter(({ namedArea }) => namedArea).length,
      source: answer ? (answer.source ?? 'OpenStreetMap') : undefined,
      wide: answer?.wide === true,
      stale: answer?.status === 'stale',
      saturated: answer?.saturated === true,
      lastUpdate,
      error,
      status,
      loading,
      retryAt,
      retrying: loading && failureReason !== null,
      failureReason,
      statusMessage: installationStatusMessage(state, sites),
      loadingLabel: loading ? 'loading mapped installation context' : '',
      coverage:
        coverage.kind === 'subject' ? `WITHIN ${Math.round(coverage.radiusM / 1_000)} KM` : 'CURRENT VIEWPORT ONLY',
      /** Round the subject; null while the view decides what is loaded. */
      coverageRadiusM: coverage.kind === 'subject' ? coverage.radiusM : null,
    };
  }

  const layer = {
    id: ID,
    name: 'Mapped Installations',
    icon: '⌖',
    source: 'OpenStreetMap + optional Google Maps Places',
    updateInterval: 0,
    statsRefreshInterval: 1_000,

    enable,
    update: async () => void (on && (await loads.load())),
    disable,
    destroy: disable,

    getStats,
    getLoadedArea: () => state.loadedArea,
    getNearby,
    clearSelection,
    getAnalystRecords: (limit = Number.POSITIVE_INFINITY) =>
      on ? state.records.slice(0, limit).map(analystRecordOf) : [],
  } satisfies DataLayer;

  return {
    ...layer,
    /** Loads again, and adds what a place search finds. The stats tell how it went. */
    searchNearby: async () => void (on && (await loads.load({ withSearch: true }))),
    visitNamedMarkers: (visitor: Parameters<NamedMarkers['visit']>[0]) => on?.markers.visit(visitor),

    /** Whether the loads have a new centre. Null gives them back to the view. */
    setContextAnchor(position: Cartesian3 | null): boolean {
      const place = position && Cartographic.fromCartesian(position);
      const next = place ? latLonOf(place) : null;
      contextPosition = next && Cartesian3.fromDegrees(next.lon, next.lat);
      const stays =
        next && anchor
          ? haversineKm(next.lat, next.lon, anchor.lat, anchor.lon) * 1_000 <= CONTEXT_ANCHOR_MOVE_M
          : next === anchor;
      if (stays) return false;
      anchor = next;
      on?.loadSoon();
      return true;
    },

    focusById(id: string): boolean {
      const record = recordOf(id);
      if (!record || !selectRecord(id)) return false;
      if (on) flyToSite(on.viewer, record);
      return true;
    },
  };
}

function groundPoints(records: readonly InstallationRecord[]): LatLon[] {
  return records
    .filter(({ pointOnly }) => !pointOnly)
    .map(({ latitude, longitude }) => ({ lat: latitude, lon: longitude }));
}

function analystRecordOf(record: InstallationRecord): AnalystRecord<'military-installations'> {
  const { id, name, kind, latitude, longitude } = record;
  return { id: name || id, name: name || null, class: record.class, kind, lat: latitude, lon: longitude };
}
