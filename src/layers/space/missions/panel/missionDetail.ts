import { element } from '../../../../lib/element.ts';
import type { Lifetime } from '../../../../lib/lifetime.ts';
import { heightOf } from '../geometry/paths.ts';
import { UNKNOWN_LAUNCH_SITE } from '../launchRecord.ts';
import { missionPathPresentation, missionProviderLine, missionTitle, shortMissionLabel } from '../launchTexts.ts';
import type { Mission } from '../mission.ts';
import type { MissionView } from '../missionView.ts';
import { MAX_REPLAY_SPEED, MIN_REPLAY_SPEED, type MissionReplayState } from '../replay/replayClock.ts';
import markup from './missionDetail.html?raw';
import { payloadRows, stageRows } from './missionTables.ts';

export interface MissionDetailActions {
  /** By the launch's place in the layer's list. */
  selectAt(index: number): void;
  showAll(): void;
  focusLaunchSite(): void;
  startReplay(): void;
  togglePause(): void;
  endReplay(): void;
  setReplaySpeed(speed: number): void;
}

/** The selected mission's facts and the replay's controls. */
export function createMissionDetail(
  host: HTMLElement,
  view: MissionView,
  actions: MissionDetailActions,
  lifetime: Lifetime,
) {
  const root = element('aside', {
    id: 'space-mission-panel',
    class: 'context-space-mission-detail',
    'aria-label': 'Selected Space Mission',
    hidden: true,
  });
  root.innerHTML = markup;
  host.append(root);
  lifetime.add(() => root.remove());
  const part = <Part extends HTMLElement = HTMLButtonElement>(name: string) =>
    root.querySelector<Part>(`[data-mission-${name}]`)!;
  const speed = part<HTMLInputElement>('replay-speed');
  const transport = part('replay-transport');
  const index = () => view.missions.indexOf(view.selected!);
  let shown: Mission | null = null;

  for (const [name, act] of Object.entries({
    close: actions.showAll,
    'show-all': actions.showAll,
    focus: actions.focusLaunchSite,
    replay: actions.startReplay,
    'replay-toggle': actions.togglePause,
    'replay-cancel': actions.endReplay,
    prev: () => actions.selectAt(index() - 1),
    next: () => actions.selectAt(index() + 1),
  })) {
    lifetime.listen(part(name), 'click', () => act());
  }
  lifetime.listen(speed, 'input', () => actions.setReplaySpeed(speed.valueAsNumber));

  function setField(name: string, value: string | null, title = ''): void {
    const field = part(name);
    field.parentElement!.hidden = !value?.trim();
    if (field.textContent !== (value ?? '')) field.textContent = value;
    field.title = title;
  }

  function renderFacts(mission: Mission): void {
    const { launch, flight, recoveries } = mission;
    const { orbit, ascent } = missionPathPresentation(launch, flight !== null);
    part('title').textContent = shortMissionLabel(missionTitle(launch), 32);
    setField('provider', missionProviderLine(launch));
    setField('status', launch.status);
    setField('site', launch.launchSite === UNKNOWN_LAUNCH_SITE ? null : launch.launchSite);
    setField('time', launch.launchTime);
    setField('orbit', orbit);
    setField('ascent-source', ascent);
    part('payloads').replaceChildren(...payloadRows(launch));
    part('stages').replaceChildren(...stageRows(mission));
    part('stages-section').hidden = recoveries.length === 0;
    part('index').textContent = `${index() + 1} / ${view.missions.length}`;
    part('prev').disabled = index() === 0;
    part('next').disabled = index() === view.missions.length - 1;
    root.closest('.panel-body')?.scrollTo(0, 0);
  }

  function renderControls({ flight }: Mission): void {
    const { replay, replaySpeed } = view;
    const isPaused = replay?.clock.isPaused ?? false;
    const [start, toggle] = [part('replay'), part('replay-toggle')];
    const hadFocus = start === document.activeElement || transport.contains(document.activeElement);
    start.hidden = !flight || replay !== null;
    start.disabled = !flight;
    start.ariaPressed = String(replay !== null);
    transport.hidden = toggle.disabled = !replay;
    transport.classList.toggle('is-paused', isPaused);
    toggle.textContent = isPaused ? '▶' : 'Ⅱ';
    toggle.title = toggle.ariaLabel = isPaused ? 'Resume replay' : 'Pause replay';
    if (hadFocus) (replay ? toggle : start).focus({ preventScroll: true });

    speed.parentElement!.hidden = !flight;
    speed.valueAsNumber = replaySpeed;
    const share = (replaySpeed - MIN_REPLAY_SPEED) / (MAX_REPLAY_SPEED - MIN_REPLAY_SPEED);
    speed.style.setProperty('--replay-speed-progress', `${100 * share}%`);
    part('replay-speed-output').textContent = `${replaySpeed.toFixed(replaySpeed % 1 ? 2 : 0)}×`;
  }

  /** What changes by itself. */
  function renderTelemetry(): void {
    const { position, speedMps } = view.selected?.flight?.payload ?? {};
    setField('distance', position ? `${figure(Math.max(0, heightOf(position)) / 1000, 0)} KM` : null);
    if (speedMps) setField('speed', `${figure(speedMps / 1000, 2)} KM/S`, `${figure(3.6 * speedMps, 0)} km/h`);
    else setField('speed', null);
    if (view.replay)
      transport.ariaLabel = spokenPhase(view.replay.state) + (view.replay.clock.isPaused ? ', paused' : '');
  }

  return {
    renderTelemetry,
    /** The detail takes the roster's place, and the keyboard goes with whichever shows. */
    render(): void {
      const { selected } = view;
      const before = shown;
      const changesPlace = !selected !== !before && host.contains(document.activeElement);
      shown = selected;
      root.hidden = !selected;
      if (selected) {
        if (selected !== before) renderFacts(selected);
        renderControls(selected);
        renderTelemetry();
      }
      if (!changesPlace) return;
      const row =
        before && host.querySelector<HTMLElement>(`[data-mission-roster-id="${CSS.escape(before.launch.id)}"]`);
      if (selected) part('title').focus({ preventScroll: true });
      else row?.focus();
    },
  };
}

function figure(value: number, decimals: number): string {
  return value.toLocaleString(undefined, { minimumFractionDigits: decimals, maximumFractionDigits: decimals });
}

function spokenPhase({ phase, countdownSeconds, isLiftoff }: MissionReplayState): string {
  return {
    preparation: 'Preparing launch site',
    countdown: `T minus ${countdownSeconds}`,
    ascent: isLiftoff ? 'Liftoff' : 'Ascent replay',
    orbit: 'Orbit replay',
  }[phase];
}
