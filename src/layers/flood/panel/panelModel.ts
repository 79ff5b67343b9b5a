/*
 * Turns the story state into the text, values and flags of the panel's elements, without touching
 * the page. describePanel fills in what both modes share and takes the rest from storyControls,
 * where progress runs through the observations, or from sceneControls, where it runs within an
 * authored shot sequence. The two give the same element names, so that a change of mode replaces
 * what the other mode had written. Small helpers at the end format sliders, clocks and counters.
 */
import type { FloodEventPack, FloodObservation } from '../../../../contract/floodEvent.ts';
import type { SceneCommands } from '../event/sceneCommands.ts';
import type { StoryState } from '../event/storyState.ts';
import { activeObservationIndex, beatIndex, formatStoryClock, type ObservationSchedule } from '../story/schedule.ts';

/** Properties to set on one element of the panel. */
interface ControlState {
  /**
   * These are names of DOM properties, not attributes, because the panel sets them directly on the
   * element.
   */
  textContent?: string;
  value?: string;
  hidden?: boolean;
  disabled?: boolean;
  ariaLabel?: string;
  ariaPressed?: string;
}

export interface PanelModel {
  readonly isScene: boolean;
  /** By the element's `data-role` or `data-action`. */
  readonly controls: Readonly<Record<string, ControlState>>;
}

export interface PanelInput {
  pack: FloodEventPack;
  state: StoryState;
  schedule: ObservationSchedule;
  camera: { readonly isActive: boolean; readonly replays: boolean };
  /**
   * A narrow view of the scene commands: the panel reads their status and cannot start anything
   * from here.
   */
  scene: Pick<SceneCommands, 'running' | 'pendingSeek' | 'isAvailable'>;
}

/** The observation that the panel speaks of. */
export function shownObservation(state: StoryState, schedule: ObservationSchedule): FloodObservation | undefined {
  // In a scene the beat decides, otherwise the progress. Before the first observation is reached,
  // the first one is shown.
  const index = state.isScene
    ? beatIndex(state.beatId, schedule)
    : Math.max(0, activeObservationIndex(state.progress, schedule));
  // Undefined if the schedule is empty or the index lies outside it, so callers need a fallback.
  return schedule[index]?.observation;
}

export function describePanel(input: PanelInput): PanelModel {
  const { pack, state, schedule, camera } = input;
  const { isScene, controls, showsImagery } = state;
  const observation = shownObservation(state, schedule);
  // Rounded once, with the right side derived from it, so the two always add up to 100: a split of
  // 0.375 reads 38 / 62.
  const left = Math.round(100 * state.split);
  // Outside a scene the control is available. Within one it must be granted explicitly, and
  // undefined counts as no. Disabling goes along with hiding.
  const offered = (inScene: boolean | undefined) => ({ hidden: isScene && !inScene, disabled: isScene && !inScene });
  return {
    isScene,
    controls: {
      ...(isScene ? sceneControls(input) : storyControls(input, observation)),
      'imagery-status': { hidden: !showsImagery },
      'imagery-comparison': { hidden: !showsImagery },
      'imagery-cloud-note': { hidden: !showsImagery || pack.imagery.placeholder === true },
      caveat: {
        textContent: showsImagery ? pack.reconstruction.caveat : 'SCHEMATIC CORRIDOR, NOT MODELED ARRIVAL TIME.',
      },
      split: { value: String(left) },
      'split-readout': { textContent: `${left} / ${100 - left}` },
      cinematic: {
        ...offered(controls.cinematic),
        textContent: camera.isActive ? '■ RELEASE CAMERA' : '◉ CINEMATIC',
        ariaPressed: String(camera.isActive),
      },
      'story-replay': offered(controls.storyReplay),
      'open-source': {
        hidden: isScene && !(state.hasEvidenceSurface && observation),
        disabled: !observation?.media.sourceUrl,
      },
    },
  };
}

function storyControls({ pack, state, schedule, camera }: PanelInput, observation: FloodObservation | undefined) {
  const { progress, playing } = state;
  // The same clamp as in shownObservation, so the number of the beat and its title speak of the
  // same observation.
  const index = Math.max(0, activeObservationIndex(progress, schedule));
  // Cut to a whole number, and mentioned from 2 upwards: 1.9 becomes 1 and adds no note.
  const sourceCount = Math.floor(observation?.corroboration?.sourceCount ?? 0);
  // Entries whose condition fails are false and are filtered out before joining, so no stray
  // separators appear.
  const meta = [
    observation?.phase?.toUpperCase() || 'EVIDENCE',
    'TIME UNVERIFIED',
    sourceCount > 1 && `${sourceCount} SOURCES`,
    observation?.imageryCoverage === 'outside' && 'OUTSIDE IMAGERY SWIPE',
  ];
  // The label begins with a sign and a space, which slice(2) below removes for the spoken text:
  // REPLAY CINEMATIC reconstruction.
  const replay = camera.replays ? '↺ REPLAY CINEMATIC' : '↺ REPLAY';
  return {
    'timeline-label': { textContent: 'RECONSTRUCTION CLOCK' },
    time: clock(progress, pack.reconstruction.elapsedSeconds),
    progress: { ...slider(progress), disabled: false, ariaLabel: 'Schematic downstream progression' },
    play: {
      textContent: playing ? 'Ⅱ PAUSE' : progress === 1 ? replay : '▶ PLAY',
      disabled: false,
      ariaLabel: `${playing ? 'Pause' : progress === 1 ? replay.slice(2) : 'Play'} reconstruction`,
    },
    'play-scene': { hidden: true },
    'beat-index': counter(index + 1, schedule.length),
    'beat-title': { textContent: observation?.shortTitle || observation?.title || 'EVIDENCE' },
    'beat-meta': { textContent: meta.filter(Boolean).join(' / ') },
    'previous-beat': { disabled: index === 0, ariaLabel: 'Previous story beat' },
    'next-beat': { disabled: index >= schedule.length - 1, ariaLabel: 'Next story beat' },
  };
}

function sceneControls({ state: { context }, scene: { running, pendingSeek, isAvailable } }: PanelInput) {
  // The defaults describe a scene with no shot loaded: the counter reads 00 / 00 and both step
  // buttons are disabled.
  const { shotIndex = -1, shotCount = 0, shotTitle, sceneTitle, sceneDurationSec = 0, sceneProgress = 0 } = context;
  // A seek still under way is shown in place of the reported progress, so the slider does not jump
  // back. A seek to 0 counts too, since only null and undefined fall through.
  const progress = pendingSeek ?? sceneProgress;
  // Blocks starting and stepping while anything runs. The slider has its own, looser rule and
  // stays usable while a whole scene plays.
  const isBusy = !isAvailable || running !== null;
  // Playing the scene continues from the next shot, so the last shot has nothing to offer: with 4
  // shots that is index 3.
  const isLast = shotIndex >= shotCount - 1;
  return {
    'timeline-label': { textContent: 'NEPAL SCENE CLOCK' },
    time: clock(progress, sceneDurationSec),
    progress: {
      ...slider(progress),
      disabled: !isAvailable || running === 'shot',
      ariaLabel: 'Seek Nepal scene clock',
    },
    play: {
      textContent: running && running !== 'scene' ? '… PLAYING SHOT' : '▶ PLAY SHOT',
      disabled: isBusy,
      ariaLabel: `Play shot: ${shotTitle || 'current scene shot'}`,
    },
    'play-scene': {
      hidden: false,
      textContent: running === 'scene' ? '… PLAYING SCENE' : '▶ PLAY SCENE',
      disabled: isBusy || isLast,
      ariaLabel: `Play scene: Continue ${sceneTitle || 'current scene'} from next shot`,
    },
    'beat-index': counter(shotIndex + 1, shotCount),
    'beat-title': { textContent: shotTitle || 'SCENE SHOT' },
    'beat-meta': { textContent: `${(sceneTitle || 'Nepal Flood Incident').toUpperCase()} / AUTHORED SHOT` },
    'previous-beat': { disabled: isBusy || shotIndex <= 0, ariaLabel: 'Load previous scene shot' },
    'next-beat': { disabled: isBusy || isLast, ariaLabel: 'Load next scene shot' },
  };
}

function slider(progress: number): ControlState {
  // A progress of 0.4567 becomes 457; the panel divides by 1000 when it reads the slider.
  return { value: String(Math.round(1000 * progress)) };
}

function clock(progress: number, totalSec: number): ControlState {
  // The second figure is the clock at a progress of 1, which is the full length in the same
  // format.
  return { textContent: `~${formatStoryClock(progress, totalSec)} / ${formatStoryClock(1, totalSec)}` };
}

function counter(...numbers: number[]): ControlState {
  // Pads to at least two digits: 3 and 12 give 03 / 12, and larger numbers are not cut.
  return { textContent: numbers.map((each) => String(each).padStart(2, '0')).join(' / ') };
}
