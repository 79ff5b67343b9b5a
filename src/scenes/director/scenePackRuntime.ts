import type { SceneLayerHooks, SceneTimelineSeek } from '../../data/sceneHooks.ts';
import type { SceneShot, ShotLayers, ShotVisual } from '../document/sceneProject.ts';
import { SCENE_SHOT_PACKS } from '../recipes/builtInRecipes.ts';
import { FLOOD_LAYER_ID, FLOOD_LOCATOR_ID, INCIDENT_PLACES } from '../recipes/floodEvidenceScene.ts';
import type { SceneShotPack } from '../recipes/sceneRecipe.ts';

const INCIDENT_PLACES_MIN_HOLD_SEC = 11;

/** The rules that a shot pack's own layers bring to playback. */
export interface ScenePackAdapter {
  minimumHoldSec(states: ShotLayers): number;
  resolveVisual(shot: SceneShot, visual: ShotVisual, isMapStackAvailable: (id: string) => boolean): ShotVisual;
  /** Tells the layers that run on a clock of their own which moment of the shot to show. */
  addSeek(states: ShotLayers, seek: SceneTimelineSeek): void;
  cancelMotion(lookup: (layerId: string) => SceneLayerHooks | undefined): void;
}

export interface ScenePackRuntime extends ScenePackAdapter {
  recipeForShot(shot: SceneShot): SceneShotPack | null;
}

const FLOOD_SCENE_PACK_ADAPTER: ScenePackAdapter = {
  minimumHoldSec: ({ [FLOOD_LOCATOR_ID]: locator }) =>
    locator?.enabled && locator.params?.presentation === INCIDENT_PLACES ? INCIDENT_PLACES_MIN_HOLD_SEC : 0,
  resolveVisual({ layers }, visual, isMapStackAvailable) {
    const showsFlood = layers[FLOOD_LAYER_ID]?.enabled || layers[FLOOD_LOCATOR_ID]?.enabled;
    const lacksTiles = visual.mapStack === 'photoreal' && !isMapStackAvailable('photoreal');
    return showsFlood && lacksTiles ? { ...visual, mapStack: 'esri-imagery' } : visual;
  },
  addSeek({ [FLOOD_LOCATOR_ID]: locator }, timelineSeek) {
    if (locator?.enabled) locator.params = { ...locator.params, timelineSeek };
  },
  cancelMotion: (lookup) => lookup(FLOOD_LOCATOR_ID)?.cancelSceneMotion?.(),
};

export function createScenePackRuntime({
  recipes = SCENE_SHOT_PACKS,
  adapters = [FLOOD_SCENE_PACK_ADAPTER],
}: {
  recipes?: readonly SceneShotPack[];
  adapters?: readonly ScenePackAdapter[];
} = {}): ScenePackRuntime {
  return {
    recipeForShot: (shot) => recipes.find(({ id }) => id === shot.sourcePackId) ?? null,
    minimumHoldSec: (states) => Math.max(0, ...adapters.map((adapter) => adapter.minimumHoldSec(states))),
    resolveVisual: (shot, visual, isAvailable) =>
      adapters.reduce((result, adapter) => adapter.resolveVisual(shot, result, isAvailable), visual),
    addSeek(states, seek) {
      for (const adapter of adapters) adapter.addSeek(states, seek);
    },
    cancelMotion(lookup) {
      for (const adapter of adapters) adapter.cancelMotion(lookup);
    },
  };
}
