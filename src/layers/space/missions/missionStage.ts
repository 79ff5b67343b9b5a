import { Cartesian2 } from '@cesium/engine';
import type { LayerServices } from '../../../data/layerServices.ts';
import { showDataSource } from '../../../data/showDataSource.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { listenToScene } from '../../../engine/sceneEvents.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import type { ContactSonar } from '../../../overlay/world/overlayStage.ts';
import { nameOf } from './launchRecord.ts';
import { missionTitle } from './launchTexts.ts';
import { type Mission, movePayload } from './mission.ts';
import { MissionCamera } from './missionCamera.ts';
import type { MissionView } from './missionView.ts';
import { createMissionDetail } from './panel/missionDetail.ts';
import { createMissionRoster } from './panel/missionRoster.ts';
import { MissionReplay } from './replay/missionReplay.ts';
import { normalizeReplaySpeed } from './replay/replayClock.ts';
import { clearMissionLabels, publishMissionLabels } from './scene/missionLabels.ts';
import { MissionScene } from './scene/missionScene.ts';

export const MISSIONS_LAYER = { id: 'rocket-launches', name: 'Space Missions (30d)' } as const;
const PREVIEW_DELAY_MS = 140;
const TELEMETRY_INTERVAL_MS = 250;
/** A pick costs a frame of its own, so the cursor is updated only when the pointer rests. */
const CURSOR_DELAY_MS = 80;

export interface MissionStageOptions extends Pick<LayerServices, 'clicks' | 'context' | 'overlay' | 'render'> {
  viewer: GlobeViewer;
  view: MissionView;
  now: () => number;
  sonar?: ContactSonar;
  /** Frees the camera from everybody else and moves it; a move may be refused. */
  navigate(move: () => void): void;
}

export type MissionStage = ReturnType<typeof createMissionStage>;

/** All that the layer shows while it is on, and what the user does with it: globe, labels, panel, camera and replay. */
export function createMissionStage({
  viewer,
  view,
  now,
  sonar,
  navigate,
  clicks,
  context,
  overlay,
  render,
}: MissionStageOptions) {
  const lifetime = new Lifetime();
  const scene = new MissionScene();
  const camera = new MissionCamera(viewer);
  const host = document.getElementById('space-mission-panel-host');
  const roster = host && createMissionRoster(host, { selectAt, previewAt }, lifetime);
  const actions = { selectAt, showAll, focusLaunchSite, startReplay, endReplay, togglePause, setReplaySpeed };
  const detail = host && createMissionDetail(host, view, actions, lifetime);
  let previewTimer: number | null = null;
  let cursorTimer: number | null = null;
  /** News that came during a replay, which it would end. */
  let waiting: readonly Mission[] | null = null;
  let lastSecond = 0;
  let lastTelemetryMs = 0;

  function present(): void {
    if (lifetime.destroyed) return;
    if (view.selected?.flight) movePayload(view.selected.flight, now());
    scene.present(view);
    publishMissionLabels(overlay, view);
    detail?.render();
  }

  /** The selection stays while its launch is listed. */
  function show(missions: readonly Mission[], { refocus = false } = {}): void {
    waiting = view.replay ? missions : null;
    if (waiting) return;
    const selected = missions.find(({ launch }) => launch.id === view.selected?.launch.id);
    if (!selected && view.selected) deselect();
    view.missions = missions;
    view.selected = selected ?? null;
    scene.draw(missions);
    present();
    roster?.render(missions.map(({ launch }) => launch));
    if (selected && refocus) move(() => camera.focusMission(selected));
  }

  function frame(): void {
    if (waiting && !view.replay) show(waiting);
    const nowMs = now();
    const flight = view.selected?.flight;
    if (flight) movePayload(flight, nowMs);
    scene.update(viewer, view);
    if (Math.floor(nowMs / 1000) !== lastSecond) {
      lastSecond = Math.floor(nowMs / 1000);
      scene.turnRings(new Date(nowMs));
      // The payload's label tells the time.
      if (flight) publishMissionLabels(overlay, view);
    }
    if (flight && Math.abs(nowMs - lastTelemetryMs) >= TELEMETRY_INTERVAL_MS) {
      lastTelemetryMs = nowMs;
      detail?.renderTelemetry();
    }
  }

  function releaseCamera(): void {
    roster?.resetPreview();
    stopReplay();
    camera.release();
  }

  function move(how: () => void): void {
    navigate(() => {
      releaseCamera();
      how();
    });
  }

  function select(mission: Mission): void {
    releaseCamera();
    view.selected = mission;
    present();
    const { id, lat, lon, source, provider, status, launchSite, launchTime, orbit } = mission.launch;
    const marker = scene.markerOf(mission);
    context.registerEntityContext(marker, {
      id: `rocket-launch:${id}`,
      layerId: MISSIONS_LAYER.id,
      layerName: MISSIONS_LAYER.name,
      source,
      label: missionTitle(mission.launch),
      latitude: lat,
      longitude: lon,
      properties: { launchId: id, provider, status, launchSite, launchTime, orbit: nameOf(orbit) },
    });
    context.selectEntityContext(marker);
    move(() => camera.focusMission(mission));
  }

  function selectAt(index: number): void {
    const mission = view.missions[index];
    if (mission) select(mission);
  }

  function deselect(): void {
    releaseCamera();
    view.selected = null;
    context.clearSelectedEntityContextForLayer(MISSIONS_LAYER.id);
    context.removeEntityContextsForLayer(MISSIONS_LAYER.id);
    present();
  }

  function showAll(): void {
    deselect();
    // A replay may have turned the Earth upside down.
    move(() => camera.focusFullGlobe({ isNorthUp: true }));
  }

  function previewAt(index: number | null): void {
    const mission = index === null || view.selected ? undefined : view.missions[index];
    lifetime.cancelTimeout(previewTimer);
    if (mission)
      previewTimer = lifetime.timeout(() => viewer.trackedEntity || camera.preview(mission), PREVIEW_DELAY_MS);
    view.hoveredId = mission?.launch.id ?? null;
    if (!lifetime.destroyed) publishMissionLabels(overlay, view);
  }

  function focusLaunchSite(): void {
    const { selected } = view;
    if (selected) move(() => camera.focusLaunchSite(selected));
  }

  function startReplay(): void {
    const { launch, flight } = view.selected ?? {};
    if (!launch || !flight) return;
    const onStop = () => {
      view.replay = null;
      present();
    };
    move(() => {
      view.replay = new MissionReplay({ viewer, launch, flight, speed: view.replaySpeed, now, sonar, onStop });
      present();
    });
  }

  function stopReplay(): void {
    view.replay?.stop();
  }

  function endReplay(): void {
    view.replay?.finish();
  }

  function togglePause(): void {
    view.replay?.clock.togglePause();
    detail?.render();
  }

  function setReplaySpeed(speed: number): void {
    view.replaySpeed = normalizeReplaySpeed(speed);
    view.replay?.clock.setSpeed(view.replaySpeed);
    detail?.render();
  }

  function showCursorAt({ offsetX, offsetY, buttons, pointerType }: PointerEvent): void {
    lifetime.cancelTimeout(cursorTimer);
    if (buttons !== 0 || pointerType !== 'mouse') return;
    cursorTimer = lifetime.timeout(() => {
      const { owner } = clicks.findClickTarget(viewer, new Cartesian2(offsetX, offsetY));
      setPointerCursor(owner === MISSIONS_LAYER.id);
    }, CURSOR_DELAY_MS);
  }

  function setPointerCursor(isOver: boolean): void {
    const { style } = viewer.canvas;
    if (isOver || style.cursor === 'pointer') style.cursor = isOver ? 'pointer' : '';
  }

  viewer.scene.primitives.add(scene.primitives);
  lifetime.add(() => viewer.scene.primitives.remove(scene.primitives));
  lifetime.add(showDataSource(viewer, scene.dataSource, render));
  render.holdContinuousRender(MISSIONS_LAYER.id);
  lifetime.add(() => render.releaseContinuousRender(MISSIONS_LAYER.id));
  lifetime.add(listenToScene(viewer.scene.preRender, MISSIONS_LAYER.id, frame));
  lifetime.add(
    clicks.listenForGlobeClicks(viewer, {
      layerId: MISSIONS_LAYER.id,
      owns: (id) => scene.missionOf(id),
      onClick: ({ id }) => select(scene.missionOf(id)!),
    }),
  );
  lifetime.listen(viewer.canvas, 'pointermove', showCursorAt);
  lifetime.add(() => setPointerCursor(false));
  lifetime.add(() => clearMissionLabels(overlay));
  lifetime.add(deselect);

  return {
    show,
    showUnavailable: () => roster?.showUnavailable(),
    focusFullGlobe: () => move(() => camera.focusFullGlobe()),
    releaseCamera,
    destroy: () => lifetime.destroy(),
  };
}
