import type { DataLayer } from '../../../data/dataLayer.ts';
import { type AnalystRecord, wholeLimit } from '../../../data/layerHooks.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { listenToScene } from '../../../engine/sceneEvents.ts';
import { debounced } from '../../../lib/debounced.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import { isFollowingContact } from '../../../overlay/camera/takeCamera.ts';
import { ALPR_CAMERA_COLOR } from './alprMarker.ts';
import { ALPR_LAYER_ID, AlprPresentation, type AlprServices } from './alprPresentation.ts';
import { AlprQuery } from './alprQuery.ts';
import type { AlprSource } from './alprSource.ts';
import { viewportBox } from './viewportBox.ts';

const KEEP_UP_MS = 1_000;

/** Licence plate readers as mapped in OpenStreetMap. Never polled: it asks for what comes into view over a city. */
export function createAlprLayer({ source, ...services }: { source: AlprSource } & AlprServices) {
  let shown: { viewer: GlobeViewer; presentation: AlprPresentation; watching: Lifetime } | null = null;
  const query = new AlprQuery({
    source,
    readBox: () => viewportBox(shown!.viewer),
    prepare: (records) => shown!.presentation.prepareFloors(records),
    render: (records) => shown!.presentation.renderRecords(records),
  });

  function disable(): void {
    query.stop();
    shown?.watching.destroy();
    shown?.presentation.destroy();
    shown = null;
  }

  return {
    id: ALPR_LAYER_ID,
    name: 'ALPR Cameras',
    icon: '📷',
    source: source.label,
    updateInterval: 0,
    statsRefreshInterval: 1000,

    enable(viewer: GlobeViewer) {
      if (shown) return;
      const watching = new Lifetime();
      shown = { viewer, presentation: new AlprPresentation(viewer, source, services), watching };
      const { moveEnd, changed } = viewer.camera;
      watching.add(listenToScene(moveEnd, ALPR_LAYER_ID, () => query.onViewChanged()));
      // A camera that follows something never rests. While a retry waits, moving on asks nobody.
      const keepUp = debounced(watching, KEEP_UP_MS, () => query.retryAt > 0 || query.onViewChanged());
      watching.add(listenToScene(changed, ALPR_LAYER_ID, keepUp));
    },
    update: async () => (shown ? query.run() : undefined),
    disable,
    destroy() {
      disable();
      source.destroy?.();
    },

    getRowControls() {
      const count = shown?.presentation.count ?? 0;
      const isFollowing = shown ? isFollowingContact(shown.viewer) : false;
      const chip = {
        id: 'find-camera',
        label: 'SHOW NEAREST',
        title: isFollowing
          ? 'Stop following the current object before navigating to a camera'
          : 'Move to the nearest loaded camera and show its details',
        disabled: count === 0 || isFollowing,
        onClick: () => void shown?.presentation.focusNearest(),
      };
      const blurb =
        'Cyan cameras turn coral when selected. Wedges illustrate mapped direction, not measured coverage. Nearby cameras may be outside the screen.';
      return { chips: [chip], legend: [{ label: 'Camera badges', color: ALPR_CAMERA_COLOR, count, blurb }] };
    },

    /** Of all that were fetched, not only of those drawn. */
    getAnalystRecords(limit?: number): AnalystRecord<'alpr-cameras'>[] {
      return (shown ? query.records : [])
        .slice(0, wholeLimit(limit, Number.POSITIVE_INFINITY))
        .map(({ id, latitude: lat, longitude: lon, operator, manufacturer, cameraType, directionDeg }) => ({
          ...{ id, lat, lon, operator, manufacturer, cameraType, directionDeg },
        }));
    },

    getLoadedArea: () => query.loadedArea,

    getStats() {
      const { status, error, stale, noCoverage, retrying, retryAt, lastUpdate } = query;
      const { count = 0, onScreen = null, renderRevision = 0 } = shown?.presentation ?? {};
      const saturated = query.saturated || Boolean(shown?.presentation.saturated);
      const isCounted = shown && !noCoverage && status !== 'zoom-in';
      return {
        ...{
          count,
          status,
          error,
          stale,
          noCoverage,
          retrying,
          retryAt,
          lastUpdate,
          saturated,
          onScreen,
          renderRevision,
        },
        shown: count,
        loading: status === 'loading',
        countLabel: isCounted ? `${count} nearby · ${onScreen} on screen` : '',
        retryInSec: Math.max(0, Math.ceil((retryAt - Date.now()) / 1000)),
        loadingLabel: describe(query, saturated, onScreen),
      };
    },
  } satisfies DataLayer;
}

function describe(
  { status, retrying, noCoverage, stale }: AlprQuery,
  saturated: boolean,
  onScreen: number | null,
): string {
  if (status === 'loading') return retrying ? 'retrying mapped ALPR cameras' : 'loading mapped ALPR cameras';
  if (noCoverage) return 'No ALPR data for this area — US and Canada only';
  if (status === 'zoom-in') return 'Zoom in to load mapped cameras';
  return [
    stale && 'Showing cached locations',
    saturated && 'Coverage limited — zoom in',
    status === 'empty' && 'No ALPR data for this area',
    status === 'ready' && onScreen === 0 && 'None on screen — nearby cameras are outside the view',
  ]
    .filter(Boolean)
    .join(' · ');
}
