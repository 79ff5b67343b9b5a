import { normalizeShotCamera, normalizeShotVisual } from '../document/normalizeProject.ts';
import { cloneJson, type SceneRecord, type SceneShot, toShotLayers } from '../document/sceneProject.ts';
import { type SceneShotPack, type ShotPatch, sceneFromRecipe } from './sceneRecipe.ts';

export interface ShotPackPlan {
  /** The scene as it will be. */
  readonly scene: SceneRecord;
  readonly added: readonly SceneShot[];
  /** The scene had an older version of the pack. */
  readonly updated: boolean;
}

export interface ShotPackRefusal {
  readonly reason: 'already-appended' | 'source-pack-mismatch' | 'shot-inventory-mismatch' | 'shot-bindings-incomplete';
  /** For the status line. */
  readonly detail?: string;
}

/** Works out what a pack adds to a scene or updates in it. Changes nothing. */
export function planShotPack(scene: SceneRecord, pack: SceneShotPack): ShotPackPlan | ShotPackRefusal {
  const prior = scene.appliedShotPacks.find(({ id }) => id === pack.id);
  if (prior && prior.version >= pack.version) return { reason: 'already-appended' };
  const packScene = sceneFromRecipe(pack);
  const shots = cloneJson(scene.shots);

  const oldBeats = beatsOf(shots, pack);
  const isExpansion =
    prior !== undefined &&
    prior.version <= (pack.expansionFromVersion ?? 0) &&
    oldBeats.length !== pack.requiredSourcePackBeatIds.length;
  const earlierBeats = pack.previousRequiredSourcePackBeatIdVariants ?? [pack.previousRequiredSourcePackBeatIds ?? []];
  if (isExpansion && !earlierBeats.some((beats) => isSameList(beats, oldBeats)))
    return { reason: 'source-pack-mismatch' };

  if (!prior) shots.push(...packScene.shots);
  const { added, adopted } = isExpansion
    ? expand(shots, packScene.shots, pack)
    : { added: prior ? [] : packScene.shots, adopted: [] };

  const bindings = prior?.shotBindings && {
    ...prior.shotBindings,
    ...Object.fromEntries([...added, ...adopted].map(({ title, id }) => [title, id])),
  };
  const shotFor = (title: string) =>
    bindings ? shots.find(({ id }) => id === bindings[title]) : theOnly(shots.filter((shot) => shot.title === title));

  const titles = pack.requiredShotTitles;
  const isComplete = bindings
    ? new Set(titles.flatMap((title) => shotFor(title) ?? [])).size === titles.length
    : isSameList(
        titles,
        shots.map(({ title }) => title),
      );
  if (titles.length > 0 && !isComplete) return { reason: 'shot-inventory-mismatch', detail: 'shot inventory changed' };
  if (pack.requiredSourcePackBeatIds.length > 0 && !isSameList(pack.requiredSourcePackBeatIds, beatsOf(shots, pack))) {
    return { reason: 'source-pack-mismatch', detail: 'evidence beats changed' };
  }
  for (const patch of pack.shotPatches) {
    const shot = shotFor(patch.title);
    if (!shot) return { reason: 'shot-bindings-incomplete', detail: 'shot bindings are incomplete' };
    // An expansion keeps the cameras as the user left them.
    applyPatch(shot, isExpansion ? { ...patch, camera: undefined } : patch);
  }

  const bound = titles.map((title) => [title, (shotFor(title) ?? shots.find((shot) => shot.title === title))!.id]);
  const record = {
    id: pack.id,
    version: pack.version,
    ...(bound.length > 0 && { shotBindings: Object.fromEntries(bound) }),
  };
  const appliedShotPacks = prior
    ? scene.appliedShotPacks.map((each) => (each === prior ? record : each))
    : [...scene.appliedShotPacks, record];
  const releaseLayerIds = [...new Set([...scene.releaseLayerIds, ...packScene.releaseLayerIds])];
  return { scene: { ...scene, shots, releaseLayerIds, appliedShotPacks }, added, updated: prior !== undefined };
}

/** The scene with the pack's overview shots in place of its own, if it is the one that the pack starts from. */
export function bootstrappedScene(scene: SceneRecord, pack: SceneShotPack): SceneRecord | null {
  const bootstrap = pack.legacySceneBootstrap;
  const titles = scene.shots.map(({ title }) => title);
  if (scene.title !== bootstrap?.targetSceneTitle || !isSameList(titles, bootstrap.fromShotTitles)) return null;
  const { shots } = sceneFromRecipe({ ...pack, id: undefined, cameraPath: bootstrap.cameraPath });
  for (const [index, { id, camera }] of scene.shots.entries())
    Object.assign(shots[index]!, { id, camera: { ...camera } });
  return { ...scene, shots };
}

/** Puts the beats that the shots lack between them, in the pack's order. */
function expand(shots: SceneShot[], packShots: readonly SceneShot[], pack: SceneShotPack) {
  const added: SceneShot[] = [];
  const adopted: SceneShot[] = [];
  let next: SceneShot | undefined;
  for (const packShot of packShots.toReversed()) {
    let shot = shots.find((each) => each.sourcePackId === pack.id && beatOf(each, pack) === beatOf(packShot, pack));
    if (!shot && pack.adoptExistingShotTitles?.includes(packShot.title)) {
      shot = theOnly(shots.filter(({ sourcePackId, title }) => !sourcePackId && title === packShot.title));
      if (shot) {
        const layers = { ...shot.layers, ...packShot.layers };
        adopted.push(Object.assign(shot, { sourcePackId: pack.id, sourcePackVersion: pack.version, layers }));
      }
    }
    if (!shot) {
      shot = packShot;
      shots.splice(next ? shots.indexOf(next) : shots.length, 0, shot);
      added.unshift(shot);
    }
    next = shot;
  }
  return { added, adopted };
}

function applyPatch(shot: SceneShot, { camera, holdSec, visual, layers }: ShotPatch): void {
  if (camera) shot.camera = normalizeShotCamera(camera, Boolean(shot.move));
  if (holdSec !== undefined) shot.holdSec = holdSec;
  if (visual) shot.visual = normalizeShotVisual({ ...shot.visual, ...visual });
  Object.assign(shot.layers, toShotLayers(layers));
}

function beatOf(shot: SceneShot, pack: SceneShotPack): unknown {
  return shot.layers[pack.requiredSourcePackLayerId]?.params?.beatId;
}

function beatsOf(shots: readonly SceneShot[], pack: SceneShotPack): unknown[] {
  return shots.filter(({ sourcePackId }) => sourcePackId === pack.id).map((shot) => beatOf(shot, pack));
}

function isSameList(a: readonly unknown[], b: readonly unknown[]): boolean {
  return a.length === b.length && a.every((item, index) => item === b[index]);
}

function theOnly<T>(items: readonly T[]): T | undefined {
  return items.length === 1 ? items[0] : undefined;
}
