import type { SceneBeatControls, SceneBeatParams, SceneTimelineSeek, SceneTravel } from '../../data/sceneHooks.ts';
import type { CameraPose } from '../../engine/cameraPose.ts';
import { clamp } from '../../lib/clamp.ts';
import { sum } from '../../lib/sum.ts';
import {
  cloneJson,
  type SceneRecord,
  type SceneShot,
  type ShotLayerState,
  type ShotLayers,
  type ShotVisual,
} from '../document/sceneProject.ts';
import { interpolateCameraMove, resolveShotCamera, shotCameraMove } from './cameraMove.ts';
import type { ScenePackRuntime } from './scenePackRuntime.ts';

/** Where a shot lies on its scene's time line. */
export interface ShotTiming {
  /** -1 when the shot is not in the scene. */
  readonly shotIndex: number;
  readonly totalSec: number;
  readonly durationSec: number;
  readonly startElapsedSec: number;
  readonly endElapsedSec: number;
  readonly startProgress: number;
  readonly endProgress: number;
  readonly durationProgress: number;
}

export interface SceneSeekState extends SceneTimelineSeek {
  readonly sceneProgress: number;
  readonly sceneElapsedSec: number;
  readonly sceneDurationSec: number;
  readonly shotIndex: number;
  readonly shot: SceneShot;
  readonly shotProgress: number;
  readonly camera: CameraPose;
}

export interface LayerStateOptions {
  cameraSettled?: boolean;
  cameraTravel?: SceneTravel | null;
  sceneSeek?: SceneSeekState | null;
}

/** What a stored shot means in playback: how long it lasts, what its layers are told, how it looks. Keeps no state. */
export class SceneTimeline {
  readonly #packs: ScenePackRuntime;
  readonly #isMapStackAvailable: (id: string) => boolean;

  constructor(packs: ScenePackRuntime, isMapStackAvailable: (id: string) => boolean) {
    this.#packs = packs;
    this.#isMapStackAvailable = isMapStackAvailable;
  }

  /** The shot's own hold, or its pack's, raised to what its layers need. */
  effectiveHoldSec(shot: SceneShot): number {
    const states = Object.values(shot.layers);
    const byBeat = this.#packs.recipeForShot(shot)?.runtimeHoldSecByBeat;
    const beatHolds = states.flatMap((state) => (state.enabled ? (entryFor(byBeat, beatOf(state)) ?? []) : []));
    const needs = states.flatMap((state) => {
      const { minimumHoldSec, evidenceSequence, evidenceSequenceDurationSec } = this.#controls(shot, state);
      return [minimumHoldSec, evidenceSequence === true && evidenceSequenceDurationSec];
    });
    return Math.max(
      this.#packs.minimumHoldSec(shot.layers),
      ...(beatHolds.length > 0 ? beatHolds : [shot.holdSec]),
      ...needs.filter((seconds) => typeof seconds === 'number'),
    );
  }

  runtimeSec(shot: SceneShot): number {
    return shot.durationSec + this.effectiveHoldSec(shot);
  }

  timingForShot({ shots }: SceneRecord, shot: SceneShot): ShotTiming {
    const runtimes = shots.map((each) => this.runtimeSec(each));
    const shotIndex = shots.findIndex(({ id }) => id === shot.id);
    const totalSec = sum(runtimes);
    const durationSec = runtimes[shotIndex] ?? 0;
    const startElapsedSec = sum(runtimes.slice(0, Math.max(0, shotIndex)));
    const endElapsedSec = Math.min(totalSec, startElapsedSec + durationSec);
    return {
      shotIndex,
      totalSec,
      durationSec,
      startElapsedSec,
      endElapsedSec,
      startProgress: totalSec && startElapsedSec / totalSec,
      endProgress: totalSec ? endElapsedSec / totalSec : 1,
      durationProgress: totalSec && durationSec / totalSec,
    };
  }

  /** A point on the boundary between two shots belongs to the later one. */
  seekState(scene: SceneRecord, progress: number): SceneSeekState | null {
    const { shots } = scene;
    const runtimes = shots.map((shot) => this.runtimeSec(shot));
    const sceneDurationSec = sum(runtimes);
    const sceneProgress = clamp(progress || 0, 0, 1);
    const sceneElapsedSec = sceneProgress * sceneDurationSec;
    let shotIndex = 0;
    let startSec = 0;
    // Compared as fractions, the way `startProgress` is computed: multiplied out, it may fall short of its own shot.
    while (shotIndex < shots.length - 1 && sceneProgress >= (startSec + runtimes[shotIndex]!) / sceneDurationSec) {
      startSec += runtimes[shotIndex++]!;
    }
    const shot = shots[shotIndex];
    if (!shot) return null;

    const holdDurationSec = this.effectiveHoldSec(shot);
    const shotElapsedSec = clamp(sceneElapsedSec - startSec, 0, runtimes[shotIndex]!);
    const cameraProgress = Math.min(1, shotElapsedSec / shot.durationSec);
    const holdElapsedSec = Math.max(0, shotElapsedSec - shot.durationSec);
    const move = shotCameraMove(scene, shot) ?? {
      from: resolveShotCamera(scene, (shots[shotIndex - 1] ?? shot).camera),
      to: resolveShotCamera(scene, shot.camera),
      easing: 'cubic-in-out',
    };
    return {
      sceneProgress,
      sceneElapsedSec,
      sceneDurationSec,
      shotIndex,
      shot,
      shotElapsedSec,
      shotProgress: shotElapsedSec / runtimes[shotIndex]!,
      flightDurationSec: shot.durationSec,
      holdDurationSec,
      holdElapsedSec,
      cameraProgress,
      holdProgress: holdDurationSec > 0 ? Math.min(1, holdElapsedSec / holdDurationSec) : 1,
      camera: interpolateCameraMove(move, cameraProgress),
    };
  }

  /** The shot's layers, with all that a beat needs to know, and with the scene's other layers off. */
  layerStates(scene: SceneRecord, shot: SceneShot, options: LayerStateOptions = {}): ShotLayers {
    const states = cloneJson(shot.layers);
    for (const state of Object.values(states)) {
      const beat = beatOf(state);
      if (!beat) continue;
      beat.sceneSurface ??= shot.sourcePackId ? 'evidence-beat' : 'panel-only';
      if (beat.sceneControls) beat.sceneControls = authoredControls(beat.sceneControls);
      const fromPack = this.#packControls(shot, beat);
      if (fromPack) beat.sceneControls = { ...beat.sceneControls, ...fromPack, ...playbackControls(fromPack, options) };
      beat.sceneContext = this.#context(scene, shot, options.sceneSeek);
    }
    for (const id of scene.releaseLayerIds) if (!Object.hasOwn(states, id)) states[id] = { enabled: false };
    if (options.sceneSeek) this.#packs.addSeek(states, timelineSeekOf(options.sceneSeek));
    return states;
  }

  visualState(shot: SceneShot): ShotVisual {
    const state = Object.values(shot.layers).find(beatOf);
    const beatId = (state && beatOf(state)?.beatId) ?? '';
    const pack = this.#packs.recipeForShot(shot);
    if (
      (state && this.#controls(shot, state).imageryComparison === true) ||
      pack?.standaloneSurfaceBeatIds?.includes(beatId)
    ) {
      return { ...shot.visual, mapStack: 'esri-imagery' };
    }
    const visual = pack?.photorealSurfaceBeatIds?.includes(beatId)
      ? { ...shot.visual, mapStack: 'photoreal' }
      : shot.visual;
    return this.#packs.resolveVisual(shot, visual, this.#isMapStackAvailable);
  }

  #packControls(shot: SceneShot, beat: SceneBeatParams | undefined): SceneBeatControls | undefined {
    return entryFor(this.#packs.recipeForShot(shot)?.runtimeControlsByBeat, beat);
  }

  #controls(shot: SceneShot, state: ShotLayerState): SceneBeatControls {
    return { ...controlsOf(state), ...this.#packControls(shot, beatOf(state)) };
  }

  #context(scene: SceneRecord, shot: SceneShot, seek: SceneSeekState | null | undefined) {
    const { shotIndex, totalSec, startElapsedSec } = this.timingForShot(scene, shot);
    const sceneElapsedSec = seek?.sceneElapsedSec ?? startElapsedSec;
    return {
      sceneId: scene.id,
      sceneTitle: scene.title,
      shotId: shot.id,
      shotTitle: shot.title,
      shotIndex,
      shotCount: scene.shots.length,
      durationSec: shot.durationSec,
      holdSec: this.effectiveHoldSec(shot),
      sceneElapsedSec,
      sceneDurationSec: totalSec,
      sceneProgress: totalSec && sceneElapsedSec / totalSec,
      ...(seek && { shotElapsedSec: seek.shotElapsedSec, shotProgress: seek.shotProgress, seeking: true as const }),
    };
  }
}

export function controlsOf({ params }: ShotLayerState): SceneBeatControls {
  return Object(params?.sceneControls);
}

function beatOf({ params }: ShotLayerState): SceneBeatParams | undefined {
  return params?.presentation === 'scene-beat' ? (params as SceneBeatParams) : undefined;
}

/** An imported beat id may be anything. */
function entryFor<T>(table: Readonly<Record<string, T>> | undefined, beat: SceneBeatParams | undefined): T | undefined {
  return typeof beat?.beatId === 'string' && table && Object.hasOwn(table, beat.beatId)
    ? table[beat.beatId]
    : undefined;
}

/** A shot that was captured during playback holds what playback had added, too. */
function authoredControls(controls: SceneBeatControls): SceneBeatControls {
  const { cameraSettled: _settled, cameraTravel: _travel, timelineSeek: _seek, ...authored } = controls;
  return authored;
}

function playbackControls(
  controls: SceneBeatControls,
  { cameraSettled = false, cameraTravel, sceneSeek }: LayerStateOptions,
): SceneBeatControls {
  return {
    ...(controls.deferEvidenceUntilCameraSettled && { cameraSettled }),
    ...(controls.evidencePathDuringCamera && cameraTravel && { cameraTravel: { ...cameraTravel } }),
    ...(sceneSeek && { timelineSeek: timelineSeekOf(sceneSeek) }),
  };
}

function timelineSeekOf(seek: SceneTimelineSeek): SceneTimelineSeek {
  const { shotElapsedSec, flightDurationSec, holdDurationSec, holdElapsedSec, cameraProgress, holdProgress } = seek;
  return { shotElapsedSec, flightDurationSec, holdDurationSec, holdElapsedSec, cameraProgress, holdProgress };
}
