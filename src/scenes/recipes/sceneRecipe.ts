import type { SceneBeatControls } from '../../data/sceneHooks.ts';
import type { CameraPose } from '../../engine/cameraPose.ts';
import { normalizeSceneShot } from '../document/normalizeProject.ts';
import {
  makeSceneItemId,
  type SceneRecord,
  type ShotLayerState,
  type ShotLayers,
  type ShotVisual,
  toShotLayers,
} from '../document/sceneProject.ts';

/** A built-in camera tour. `sceneFromRecipe` makes an ordinary scene of it. */
export interface SceneRecipe {
  readonly id?: string;
  readonly title: string;
  readonly style: string;
  readonly ui: { readonly hudMode: 'minimal' | 'full' | 'off' };
  readonly layers: Readonly<Record<string, boolean | ShotLayerState>>;
  readonly releaseLayerIds?: readonly string[];
  readonly post: {
    /** On the older scale, which runs backwards from 100 to 0. */
    readonly bloom: number;
    readonly sharpen: boolean;
    readonly detectionMode: string;
    readonly styleParams?: ShotVisual['styleParams'];
    readonly mapStack?: string;
  };
  readonly cameraPath: readonly CameraPathPoint[];
  /** A project that was stored before this recipe existed receives it after this scene, or else after the fallback. */
  readonly installAlongsideSceneId?: string;
  readonly installAlongsideFallbackSceneId?: string;
  readonly version?: number;
}

export interface CameraPathPoint extends CameraPose {
  readonly title?: string;
  /** Seconds. */
  readonly duration: number;
  readonly hold: number;
  readonly layers?: ShotLayers;
  readonly mapStack?: string;
}

/** A recipe that is appended to a scene of the user's, and updated there when a newer version ships. */
export interface SceneShotPack extends SceneRecipe {
  readonly id: string;
  readonly version: number;
  /** A scene with this title and exactly these shots is rebuilt from `cameraPath`, and then receives the pack. */
  readonly legacySceneBootstrap?: {
    readonly targetSceneTitle: string;
    readonly fromShotTitles: readonly string[];
    readonly cameraPath: readonly CameraPathPoint[];
  };
  readonly requiredShotTitles: readonly string[];
  /** The layer whose `beatId` names a shot's beat. */
  readonly requiredSourcePackLayerId: string;
  readonly requiredSourcePackBeatIds: readonly string[];
  readonly shotPatches: readonly ShotPatch[];
  readonly runtimeControlsByBeat: Readonly<Record<string, SceneBeatControls>>;
  readonly runtimeHoldSecByBeat?: Readonly<Record<string, number>>;
  readonly photorealSurfaceBeatIds?: readonly string[];
  readonly standaloneSurfaceBeatIds?: readonly string[];
  /** Scenes with this version or an older one receive the beats that they lack. */
  readonly expansionFromVersion?: number;
  readonly previousRequiredSourcePackBeatIds?: readonly string[];
  readonly previousRequiredSourcePackBeatIdVariants?: readonly (readonly string[])[];
  /** A shot of the user's with such a title becomes the pack's shot of that title. */
  readonly adoptExistingShotTitles?: readonly string[];
}

export interface ShotPatch {
  readonly title: string;
  readonly camera?: CameraPose;
  readonly holdSec?: number;
  readonly visual?: Partial<ShotVisual>;
  readonly layers?: ShotLayers;
}

export type PathRow = readonly [
  lat: number,
  lon: number,
  alt: number,
  heading: number,
  pitch: number,
  duration: number,
  hold: number,
];

export function pathPoint([lat, lon, alt, heading, pitch, duration, hold]: PathRow): CameraPathPoint {
  return { lat, lon, alt, heading, pitch, roll: 0, duration, hold };
}

export function sceneFromRecipe(recipe: SceneRecipe): SceneRecord {
  const { post, ui } = recipe;
  const shots = recipe.cameraPath.map((point, index) =>
    normalizeSceneShot(
      {
        title: point.title,
        durationSec: point.duration,
        holdSec: point.hold,
        camera: { ...point, pitch: point.pitch || -40 },
        visual: {
          style: recipe.style,
          bloom: { enabled: post.bloom > 0, intensity: post.bloom, version: 1 },
          sharpen: { enabled: post.sharpen },
          hud: { visible: ui.hudMode !== 'off', variant: ui.hudMode === 'minimal' ? 'minimal' : 'tactical' },
          detection: { mode: post.detectionMode },
          mapStack: point.mapStack ?? post.mapStack,
          styleParams: post.styleParams,
        },
        layers: toShotLayers({ ...recipe.layers, ...point.layers }),
        sourcePackId: recipe.id,
        sourcePackVersion: recipe.version,
      },
      index,
    ),
  );
  return {
    id: recipe.id ?? makeSceneItemId('scene'),
    title: recipe.title,
    releaseLayerIds: [...new Set(recipe.releaseLayerIds)],
    appliedShotPacks: [],
    shots,
  };
}
