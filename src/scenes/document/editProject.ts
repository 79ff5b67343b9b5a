import { isRecord } from '../../../contract/values.ts';
import { throwDocumentError } from './checks.ts';
import type { SceneProject } from './sceneProject.ts';
import { validatedCopy } from './validateProject.ts';

/** What has no other editor than the details dialog. */
export const SCENE_DETAILS = ['anchors', 'dataPacks'] as const;
export const SHOT_DETAILS = ['camera', 'move', 'durationSec', 'holdSec', 'dataPackIds', 'interactions'] as const;

/** A validated copy with the details of one scene and shot replaced. A detail that is not given is removed. */
export function applySceneDetails(
  project: SceneProject,
  sceneId: string,
  shotId: string,
  sceneDetails: object,
  shotDetails: object,
): SceneProject {
  const copy = validatedCopy(project);
  const scene = copy.scenes.find(({ id }) => id === sceneId);
  const shot = scene?.shots.find(({ id }) => id === shotId);
  if (!scene || !shot) throw new Error('Select a scene and shot first');
  replaceDetails(scene, sceneDetails, SCENE_DETAILS, 'scene');
  replaceDetails(shot, shotDetails, SHOT_DETAILS, 'shot');
  return validatedCopy(copy);
}

export function extractSceneProject(project: SceneProject, sceneId: string): SceneProject {
  const copy = validatedCopy(project);
  const scene = copy.scenes.find(({ id }) => id === sceneId);
  if (!scene) throw new Error('Select a scene first');
  return { ...copy, scenes: [scene] };
}

function replaceDetails(target: object, details: object, keys: readonly string[], subject: 'scene' | 'shot'): void {
  // A list or a number has none of the keys, and would remove every detail.
  if (!isRecord(details))
    throwDocumentError(`Details of the ${subject}`, 'must stand in braces, { … }. Nothing was changed.');
  const stray = Object.keys(details).find((key) => !keys.includes(key));
  if (stray !== undefined) throwDocumentError(stray, `Unsupported ${subject} detail`);
  for (const key of keys) Reflect.deleteProperty(target, key);
  Object.assign(target, details);
}
