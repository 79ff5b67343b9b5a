import type { Cartesian3 } from '@cesium/engine';
import { degrees } from '../../../../../contract/geo.ts';
import type { GlobeViewer } from '../../../../engine/globeViewer.ts';
import { element } from '../../../../lib/element.ts';
import { projectAsSeen } from '../../../../overlay/styleLens.ts';
import type { ContactSonar } from '../../../../overlay/world/overlayStage.ts';
import { keepOverlayClear } from '../../../../overlay/world/worldOverlay.ts';
import { type Path, samplePath } from '../geometry/paths.ts';
import type { LaunchRecord } from '../launchRecord.ts';
import { formatMissionEventTime, launchSiteLine, missionTitle, shortMissionLabel } from '../launchTexts.ts';
import { isBehindEarth } from '../scene/horizon.ts';
import { stretchAt } from './replayCamera.ts';
import type { MissionReplayState } from './replayClock.ts';
import markup from './replayVehicle.html?raw';
import './replayVehicle.css';

/** How far beyond the canvas a part of the symbol or its callout may still show. */
const MARGIN_PX = { x: 80, y: 100 };
/** Nearer to the upper edge, the callout would be below the page's top bar. */
const CALLOUT_ROOM_PX = 190;
const CALLOUT_OWNER = 'mission-replay';

/** The rocket with its callout, drawn over the globe. */
export function createReplayVehicle(
  { scene, camera, canvas, container }: GlobeViewer,
  launch: LaunchRecord,
  sonar?: ContactSonar,
) {
  const root = element('div', { class: 'mission-replay-vehicle-overlay', hidden: true, 'aria-hidden': 'true' });
  root.innerHTML = markup;
  container.append(root);
  const [symbol, dot, callout] = [...root.children] as [HTMLElement, HTMLElement, HTMLElement];
  const project = (position: Cartesian3) => projectAsSeen(scene, position);
  /** Of the callout, seen from the vehicle. */
  let plate = { x: 0, y: 0, w: 0, h: 0 };
  let plateLook = '';

  function show(path: Path, state: MissionReplayState, isPaused: boolean): void {
    const { phase, progress } = state;
    const { clientWidth: width, clientHeight: height } = canvas;
    const position = samplePath(path, progress);
    const point = phase === 'preparation' || isBehindEarth(camera.positionWC, position) ? null : project(position);
    root.hidden =
      !point ||
      Math.abs(point.x - width / 2) > width / 2 + MARGIN_PX.x ||
      Math.abs(point.y - height / 2) > height / 2 + MARGIN_PX.y;
    if (!point || root.hidden) {
      keepOverlayClear(CALLOUT_OWNER, []);
      return;
    }

    root.dataset.mode = phase;
    root.classList.toggle('is-thrusting', phase === 'ascent');
    root.classList.toggle('is-paused', isPaused);
    root.classList.toggle('is-high', point.y < CALLOUT_ROOM_PX);
    root.style.transform = `translate(${point.x}px, ${point.y}px)`;
    if (phase === 'ascent') turnAlong(path, progress);

    const field = sonar?.isContactSonarActive() ? sonar.createSonarSweepField(width, height, performance.now()) : null;
    const brightness = field?.at(point.x, point.y) ?? 1;
    symbol.style.opacity = dot.style.opacity = String(brightness);
    callout.style.opacity = String(field?.label(brightness) ?? 1);
    const texts = replayCallout(launch, state, isPaused);
    const look = [root.className, ...texts].join();
    if (look !== plateLook) {
      plateLook = look;
      for (const [index, text] of texts.entries()) callout.children[index]!.textContent = text;
      const { offsetTop: y, offsetWidth: w, offsetHeight: h } = callout;
      plate = { x: -w / 2, y, w, h };
    }
    keepOverlayClear(CALLOUT_OWNER, [{ ...plate, x: point.x + plate.x, y: point.y + plate.y }]);
  }

  function turnAlong(path: Path, progress: number): void {
    const [from, to] = stretchAt(path, progress).map(project);
    if (!from || !to || !(Math.hypot(to.x - from.x, to.y - from.y) >= 2)) return;
    root.style.setProperty('--mission-replay-rotation', `${degrees(Math.atan2(to.x - from.x, from.y - to.y))}deg`);
  }

  return {
    show,
    destroy(): void {
      root.remove();
      keepOverlayClear(CALLOUT_OWNER, []);
    },
  };
}

function replayCallout(
  launch: LaunchRecord,
  state: MissionReplayState,
  isPaused: boolean,
): [title: string, detail: string] {
  const { phase, countdownSeconds, isLiftoff, eventTimeMs } = state;
  const title = (what: string) =>
    `${isPaused ? 'PAUSED · ' : ''}${what} · ${shortMissionLabel(missionTitle(launch), 22)}`;
  if (phase === 'countdown') {
    return [title(`T−${String(countdownSeconds).padStart(2, '0')}`), `LAUNCH STANDBY\n${launchSiteLine(launch)}`];
  }
  const ascent = launch.trajectory.length > 1 ? 'ASCENT REPLAY' : 'ASCENT ESTIMATE';
  return [
    title(phase === 'orbit' ? 'ORBIT REPLAY' : isLiftoff ? 'LIFTOFF' : ascent),
    formatMissionEventTime(eventTimeMs),
  ];
}
