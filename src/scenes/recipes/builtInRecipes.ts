import { SCENE_PROJECT_VERSION, type SceneProject } from '../document/sceneProject.ts';
import { BHOTE_KOSHI_SHOT_PACK } from './floodShotPack.ts';
import { type PathRow, pathPoint, type SceneRecipe, type SceneShotPack, sceneFromRecipe } from './sceneRecipe.ts';

export const SCENE_SHOT_PACKS: readonly SceneShotPack[] = Object.freeze([BHOTE_KOSHI_SHOT_PACK]);

const TOUR_LAYERS = ['flights', 'satellites', 'earthquakes', 'traffic'] as const;

const BUILT_IN_SCENE_RECIPES = Object.freeze<(SceneRecipe & { readonly id: string })[]>([
  floodDemoRecipe(BHOTE_KOSHI_SHOT_PACK),
  {
    id: 'flights-radar',
    title: 'Global Flights Radar',
    style: 'retro',
    ui: { hudMode: 'minimal' },
    layers: only('flights'),
    post: { bloom: 62, sharpen: true, detectionMode: 'OFF' },
    cameraPath: path(
      [20, -30, 19_000_000, 25, -65, 6, 1],
      [46, 2, 8_000_000, 40, -52, 5, 1],
      [35, 139, 4_200_000, 22, -46, 5, 1],
      [37.6, -122.4, 1_700_000, 8, -40, 5, 1],
      [0, -20, 12_000_000, -10, -70, 4, 0],
    ),
  },
  {
    id: 'orbital-watch',
    title: 'Orbital Watch',
    style: 'surveillance',
    ui: { hudMode: 'full' },
    layers: only('satellites'),
    post: {
      bloom: 58,
      sharpen: false,
      detectionMode: 'SPARSE',
      styleParams: { surveillance: { gain: 0.62, bloom: 0.38, scanlineStr: 0.9, pixelation: 2.1 } },
    },
    cameraPath: path(
      [28, -82, 22_000_000, 0, -82, 7, 1],
      [10, 20, 12_000_000, 18, -74, 5, 1],
      [35.7, 139.7, 6_500_000, 24, -64, 5, 1],
      [48.8, 2.3, 3_000_000, 32, -58, 5, 1],
      [30, -25, 15_000_000, -20, -78, 4, 0],
    ),
  },
  {
    id: 'thermal-threats',
    title: 'Thermal Threat Board',
    style: 'thermal',
    ui: { hudMode: 'full' },
    layers: only('earthquakes'),
    post: {
      bloom: 72,
      sharpen: true,
      detectionMode: 'OFF',
      styleParams: { thermal: { sensitivity: 0.84, bloom: 0.78, mode: 0, pixelation: 1.9 } },
    },
    cameraPath: path(
      [37, -121, 5_200_000, 20, -62, 5, 1],
      [35.7, 140, 3_100_000, 5, -55, 5, 1],
      [-36.8, 174.7, 2_600_000, -12, -50, 5, 1],
      [38, -10, 9_000_000, 12, -70, 4, 0],
    ),
  },
  {
    id: 'city-overload',
    title: 'City Overload',
    style: 'surveillance',
    ui: { hudMode: 'minimal' },
    layers: only('flights', 'satellites', 'traffic'),
    post: {
      bloom: 65,
      sharpen: true,
      detectionMode: 'PANOPTIC',
      styleParams: { surveillance: { gain: 0.68, bloom: 0.42, scanlineStr: 1, pixelation: 2.4 } },
    },
    cameraPath: path(
      [40.73, -74, 1_500_000, 25, -44, 5, 1],
      [40.73, -74, 550_000, 58, -36, 4, 1],
      [40.73, -74, 260_000, 102, -33, 4, 1],
      [34.05, -118.24, 1_200_000, 45, -42, 5, 1],
      [51.5, -0.12, 1_200_000, 22, -44, 5, 0],
    ),
  },
  {
    id: 'omniscience-pullback',
    title: 'Omniscience Pullback',
    style: 'retro',
    ui: { hudMode: 'full' },
    layers: only(...TOUR_LAYERS),
    post: {
      bloom: 68,
      sharpen: true,
      detectionMode: 'SPARSE',
      styleParams: { retro: { pixelation: 4.4, distortion: 0.42, instability: 0.58 } },
    },
    cameraPath: path(
      [35.68, 139.76, 280_000, 30, -26, 5, 1],
      [35.68, 139.76, 900_000, 26, -38, 4, 1],
      [35.68, 139.76, 3_800_000, 18, -52, 5, 1],
      [20, 110, 9_500_000, 8, -66, 5, 1],
      [5, 30, 18_000_000, -8, -78, 6, 0],
    ),
  },
]);

export function findSceneShotPack(id: string | undefined): SceneShotPack | null {
  return SCENE_SHOT_PACKS.find((pack) => pack.id === id) ?? null;
}

export function createDefaultSceneProject(): SceneProject {
  const now = new Date().toISOString();
  return {
    version: SCENE_PROJECT_VERSION,
    createdAt: now,
    updatedAt: now,
    installedBuiltInSceneIds: BUILT_IN_SCENE_RECIPES.filter((recipe) => recipe.installAlongsideSceneId).map(
      ({ id }) => id,
    ),
    scenes: BUILT_IN_SCENE_RECIPES.map(sceneFromRecipe),
  };
}

/** Adds the built-in scenes that came after the project was stored, each once. True when the project changed. */
export function installNewBuiltInScenes({ scenes, installedBuiltInSceneIds }: SceneProject): boolean {
  const before = installedBuiltInSceneIds.length;
  for (const recipe of BUILT_IN_SCENE_RECIPES) {
    if (!recipe.installAlongsideSceneId || installedBuiltInSceneIds.includes(recipe.id)) continue;
    const neighbour = [recipe.installAlongsideSceneId, recipe.installAlongsideFallbackSceneId]
      .map((wanted) => scenes.findIndex(({ id }) => id === wanted))
      .find((index) => index >= 0);
    if (neighbour === undefined) continue;
    const exists = scenes.some(({ id, title }) => id === recipe.id || title === recipe.title);
    if (!exists) scenes.splice(neighbour + 1, 0, sceneFromRecipe(recipe));
    installedBuiltInSceneIds.push(recipe.id);
  }
  return installedBuiltInSceneIds.length > before;
}

/** Three shots, which the director recognises at its start and expands with the pack. */
function floodDemoRecipe({ style, ui, layers, releaseLayerIds, post, legacySceneBootstrap }: SceneShotPack) {
  const { targetSceneTitle, fromShotTitles, cameraPath } = legacySceneBootstrap!;
  return {
    id: 'bhote-koshi-nepal-scene',
    title: targetSceneTitle,
    style,
    ui,
    layers,
    releaseLayerIds,
    post,
    installAlongsideSceneId: 'bhote-koshi-flood',
    installAlongsideFallbackSceneId: 'flights-radar',
    cameraPath: fromShotTitles.map((title, index) => ({ ...cameraPath[index]!, title })),
  };
}

function only(...shown: (typeof TOUR_LAYERS)[number][]): Record<string, boolean> {
  return Object.fromEntries(TOUR_LAYERS.map((id) => [id, shown.includes(id)]));
}

function path(...rows: PathRow[]) {
  return rows.map(pathPoint);
}
