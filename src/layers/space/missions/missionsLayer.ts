import { messageOf } from '../../../../contract/messageOf.ts';
import { type ChangeOrigin, type DataLayer, isAskedFor } from '../../../data/dataLayer.ts';
import { type AnalystRecord, wholeLimit } from '../../../data/layerHooks.ts';
import type { LayerServices } from '../../../data/layerServices.ts';
import type { DataManager } from '../../../data/manager/dataManager.ts';
import { createPolledFeed } from '../../../data/polledFeed.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { pause } from '../../../lib/abort.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import type { SatellitesLayer } from '../satellites/satellitesLayer.ts';
import { LAUNCH_SOURCE_NAME, type LaunchRecord, normalizeRocketLaunches } from './launchRecord.ts';
import type { LaunchSource } from './launchSource.ts';
import { buildMission } from './mission.ts';
import { createMissionStage, MISSIONS_LAYER, type MissionStage, type MissionStageOptions } from './missionStage.ts';
import type { MissionView } from './missionView.ts';
import { createSatelliteDependency } from './satelliteDependency.ts';

const REDRAW_DELAY_MS = 1_500;
const GROUND_PATIENCE_MS = 2_000;

export interface MissionsLayerOptions
  extends Pick<MissionStageOptions, 'clicks' | 'context' | 'overlay' | 'render' | 'sonar'>,
    Pick<LayerServices, 'surface' | 'navigation'> {
  source: LaunchSource;
  satellites: Pick<SatellitesLayer, 'getSatelliteOrbitTrack' | 'findSatelliteOrbitTrackInTle'>;
  now?: () => number;
}

/** The launches of the last 30 days, each with its ascent, its orbit and a replay. */
export function createRocketMissionLayer({
  source,
  satellites,
  surface,
  navigation,
  now = () => Date.now(),
  ...services
}: MissionsLayerOptions) {
  const view: MissionView = { missions: [], selected: null, hoveredId: null, replay: null, replaySpeed: 1 };
  const feed = createPolledFeed({ name: 'RocketLaunches', load, show, now });
  let on: { readonly lifetime: Lifetime; readonly stage: MissionStage; isAskingForTle: boolean } | null = null;
  let dependency: ReturnType<typeof createSatelliteDependency> | null = null;
  let requestOrigin: ChangeOrigin | undefined;
  let stopHearingRequests = () => {};
  /** The elements of all active satellites, asked for once, and those that the drawing has used. */
  let activeTle = '';
  let drawnTle = '';

  async function load(signal: AbortSignal): Promise<LaunchRecord[]> {
    const launches = normalizeRocketLaunches(await source.getLaunches({ signal }), now());
    const grounds = surface.terrain.resolveEllipsoidalGround(launches, { signal });
    await Promise.race([grounds, pause(GROUND_PATIENCE_MS, signal)]).catch(() => {});
    return launches;
  }

  function show(launches: readonly LaunchRecord[]): number {
    const missions = launches.map((launch) => {
      const groundM = surface.terrain.cachedRealEllipsoidalGround(launch.lat, launch.lon) ?? 0;
      return buildMission(launch, { nowMs: now(), groundM, findTrack });
    });
    // With the catalog, the selected mission may have another orbit.
    on?.stage.show(missions, { refocus: drawnTle !== activeTle });
    drawnTle = activeTle;
    return missions.length;
  }

  function findTrack(query: string, launchTime: string) {
    return (
      satellites.getSatelliteOrbitTrack(query, { launchTime }) ??
      satellites.findSatelliteOrbitTrackInTle(activeTle, query, { launchTime })
    );
  }

  /** The catalog is large. Launches are drawn without it, and once more when it has come. */
  async function askForActiveTle(): Promise<void> {
    const asking = on;
    if (!asking || asking.isAskingForTle || activeTle) return;
    const { signal } = asking.lifetime;
    asking.isAskingForTle = true;
    try {
      activeTle = await source.getActiveTle({ signal });
      await pause(REDRAW_DELAY_MS, signal);
      if (feed.data && drawnTle !== activeTle) show(feed.data);
    } catch (error) {
      if (!signal.aborted) console.warn('[Data:RocketLaunches] Active satellite lookup unavailable:', messageOf(error));
    } finally {
      asking.isAskingForTle = false;
    }
  }

  async function disable(): Promise<void> {
    on?.lifetime.destroy();
    on = null;
    await dependency?.restore();
  }

  return {
    ...MISSIONS_LAYER,
    icon: '🚀',
    source: LAUNCH_SOURCE_NAME,
    updateInterval: 300_000,

    async enable(viewer: GlobeViewer) {
      on?.lifetime.destroy();
      const lifetime = new Lifetime();
      // What the user followed stays their choice: it comes back when the layer is switched off.
      const navigate = (move: () => void) => void navigation.order('mission', move, { keep: 'wish' });
      const stage = createMissionStage({ ...services, viewer, view, now, navigate });
      lifetime.add(stage.destroy);
      lifetime.add(feed.cancel);
      on = { lifetime, stage, isAskingForTle: false };
      try {
        // Before the flight, which ends the follow of a satellite.
        const borrowing = dependency?.capture();
        if (feed.data) show(feed.data);
        if (isAskedFor(requestOrigin)) stage.focusFullGlobe();
        await borrowing;
      } catch (error) {
        if (lifetime.destroyed) return;
        await disable().catch((cause) => console.warn('[Missions] enable rollback failed:', cause));
        throw error;
      }
    },
    /** Never refuses: a failure stands in the stats, and the launches of before stay. */
    async update(_viewer, { signal }) {
      if (!on) return;
      void askForActiveTle();
      await feed.update(signal);
      if (!feed.data && feed.getStats().error) on?.stage.showUnavailable();
    },
    disable,
    async destroy() {
      await disable().catch((error) => console.warn('[Missions]', error));
      stopHearingRequests();
      feed.reset();
      view.missions = [];
      activeTle = drawnTle = '';
    },

    attachDataManager(manager: DataManager) {
      dependency = createSatelliteDependency(manager);
      stopHearingRequests();
      stopHearingRequests = manager.subscribeVisibilityRequests(({ layerId, origin }) => {
        if (layerId === MISSIONS_LAYER.id) requestOrigin = origin;
      });
    },
    releaseCameraOwnership: () => on?.stage.releaseCamera(),

    getStats: () => ({ ...feed.getStats(), orbitMatches: view.missions.filter(({ flight }) => flight?.track).length }),
    getAnalystRecords: (limit) =>
      on ? view.missions.slice(0, wholeLimit(limit)).map(({ launch }) => launchAnalystRecord(launch, now())) : [],
  } satisfies DataLayer & { releaseCameraOwnership(): void };
}

function launchAnalystRecord(launch: LaunchRecord, nowMs: number): AnalystRecord<'rocket-launches'> {
  const { id, name, provider, status, launchSite, missionName, lat, lon } = launch;
  const launchTimeMs = Date.parse(launch.launchTime);
  const hoursUntil = Math.round((launchTimeMs - nowMs) / 360_000) / 10;
  return { id, name, provider, status, launchSite, missionName, lat, lon, launchTimeMs, hoursUntil };
}
