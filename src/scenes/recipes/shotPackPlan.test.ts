import { expect, test } from 'vitest';
import { normalizeSceneShot } from '../document/normalizeProject.ts';
import type { SceneRecord } from '../document/sceneProject.ts';
import { createDefaultSceneProject } from './builtInRecipes.ts';
import { BHOTE_KOSHI_EVIDENCE_SCENE } from './floodEvidenceScene.ts';
import { BHOTE_KOSHI_SHOT_PACK, FLOOD_SCENE_BEAT_ORDER } from './floodShotPack.ts';
import type { SceneShotPack } from './sceneRecipe.ts';
import { bootstrappedScene, planShotPack, type ShotPackPlan } from './shotPackPlan.ts';

function floodScene(pack: SceneShotPack): SceneRecord {
  return (planShotPack(bootstrappedScene(createDefaultSceneProject().scenes[0]!, pack)!, pack) as ShotPackPlan).scene;
}

test('each beat holds for as long as its media and its path need', () => {
  const holds = FLOOD_SCENE_BEAT_ORDER.map((id) => BHOTE_KOSHI_SHOT_PACK.runtimeControlsByBeat[id]!.minimumHoldSec);
  expect(holds).toEqual([10, 6.65, 11, 9.15, 12, 11, 16, 13, 7.65, 15, 13, 12, 13, 6.65, 6.65, 6.65, 0]);
});

test('an older scene receives the new beats in order, and keeps what the user made of it', () => {
  const old = floodScene(BHOTE_KOSHI_EVIDENCE_SCENE);
  old.shots[4]!.camera.alt = 1_234;
  old.shots.push(normalizeSceneShot({ id: 'mine', title: 'Final view' }, 0));
  const { scene, added } = planShotPack(old, BHOTE_KOSHI_SHOT_PACK) as ShotPackPlan;
  expect(scene.shots.map(({ title }) => title)).toEqual(BHOTE_KOSHI_SHOT_PACK.requiredShotTitles);
  expect([added.length, scene.shots.at(-1)!.id, scene.shots[4]!.camera.alt]).toEqual([10, 'mine', 1_234]);
  expect(planShotPack(scene, BHOTE_KOSHI_SHOT_PACK)).toEqual({ reason: 'already-appended' });
});

test('a scene that the pack no longer fits is refused', () => {
  const old = floodScene(BHOTE_KOSHI_EVIDENCE_SCENE);
  expect(planShotPack({ ...old, shots: old.shots.slice(1) }, BHOTE_KOSHI_SHOT_PACK)).toMatchObject({
    reason: 'shot-inventory-mismatch',
  });
  expect(planShotPack({ ...old, shots: old.shots.toReversed() }, BHOTE_KOSHI_SHOT_PACK)).toMatchObject({
    reason: 'source-pack-mismatch',
  });
});
