/** The migration between versions: a valid document becomes a current project with every default filled in. */

import { MAP_STACKS } from '../../app/mapStacks/mapStackRegistry.ts';
import { clamp } from '../../lib/clamp.ts';
import { BLOOM_SCALE_VERSION, normalizeBloomIntensity } from '../../styles/bloomScale.ts';
import {
  cloneJson,
  DEFAULT_FLIGHT_SEC,
  DEFAULT_PITCH_DEG,
  MIN_FLIGHT_SEC,
  makeSceneItemId,
  SCENE_PROJECT_VERSION,
  type SceneDocument,
  type SceneProject,
  type SceneShot,
  type ShotCamera,
  type ShotVisual,
  toShotLayers,
} from './sceneProject.ts';

const DEFAULTS = { altM: 800, bloom: 50, sharpen: 65, density: 35 } as const;

export type VisualDraft = { [Key in keyof ShotVisual]?: Partial<ShotVisual[Key]> | null };
export type ShotDraft = Partial<Omit<SceneShot, 'visual'>> & { visual?: VisualDraft };

export function normalizeSceneProject(document: SceneDocument): SceneProject {
  const projectVersion = document.version ?? 1;
  const now = new Date().toISOString();
  return {
    version: SCENE_PROJECT_VERSION,
    createdAt: document.createdAt ?? now,
    updatedAt: document.updatedAt ?? now,
    installedBuiltInSceneIds: [...new Set(document.installedBuiltInSceneIds)],
    scenes: document.scenes.map((scene, index) => ({
      id: scene.id ?? makeSceneItemId('scene'),
      title: scene.title ?? `Scene ${index + 1}`,
      ...cloneJson({ dataPacks: scene.dataPacks, anchors: scene.anchors }),
      releaseLayerIds: [...new Set(scene.releaseLayerIds)],
      appliedShotPacks: (scene.appliedShotPacks ?? []).map((pack) => ({
        ...cloneJson(pack),
        version: Number(pack.version) || 1,
      })),
      shots: scene.shots.map((shot, at) => normalizeSceneShot(shot, at, { projectVersion })),
    })),
  };
}

export function normalizeSceneShot(
  shot: ShotDraft,
  index: number,
  { projectVersion = SCENE_PROJECT_VERSION } = {},
): SceneShot {
  const { interactions, dataPackIds, move, sourcePackId } = shot;
  return cloneJson({
    id: shot.id ?? makeSceneItemId('shot'),
    title: shot.title ?? `Shot ${index + 1}`,
    durationSec: Math.max(MIN_FLIGHT_SEC, Number(shot.durationSec) || DEFAULT_FLIGHT_SEC),
    holdSec: Math.max(0, Number(shot.holdSec) || 0),
    camera: normalizeShotCamera(shot.camera, Boolean(move)),
    interactions,
    dataPackIds,
    move,
    visual: normalizeShotVisual(shot.visual, projectVersion),
    layers: toShotLayers(shot.layers),
    sourcePackId,
    sourcePackVersion: toNumber(shot.sourcePackVersion),
  });
}

export function normalizeShotCamera(camera: ShotCamera = {}, hasMove = false): ShotCamera {
  const angles = {
    heading: toNumber(camera.heading) ?? 0,
    // The engine's own angles may pass the pole by a rounding error.
    pitch: clamp(toNumber(camera.pitch) ?? DEFAULT_PITCH_DEG, -90, 90),
    roll: toNumber(camera.roll) ?? 0,
  };
  if (camera.anchorId) return { anchorId: camera.anchorId, ...angles };
  return {
    lat: toNumber(camera.lat) ?? 0,
    lon: toNumber(camera.lon) ?? 0,
    alt: toNumber(camera.alt) ?? DEFAULTS.altM,
    ...angles,
    ...((camera.altitudeReference || hasMove) && { altitudeReference: 'ellipsoid' }),
  };
}

export function normalizeShotVisual(visual: VisualDraft = {}, projectVersion = SCENE_PROJECT_VERSION): ShotVisual {
  const { sharpen, hud, detection, scope, mapStack } = visual;
  return cloneJson({
    style: visual.style ?? 'normal',
    bloom: normalizeShotBloom(visual.bloom ?? {}, { projectVersion }),
    sharpen: {
      enabled: Boolean(sharpen?.enabled),
      intensity: clamp(toNumber(sharpen?.intensity) ?? DEFAULTS.sharpen, 0, 100),
    },
    hud: { visible: hud?.visible ?? true, variant: hud?.variant ?? 'tactical' },
    detection: {
      allocation: detection?.allocation,
      fadePct: toNumber(detection?.fadePct),
      outsideOpacityPct: toNumber(detection?.outsideOpacityPct),
      mode: detection?.mode ?? 'OFF',
      density: clamp(toNumber(detection?.density) ?? DEFAULTS.density, 0, 100),
    },
    scope: scope ? { enabled: scope.enabled, featherPct: toNumber(scope.featherPct) } : undefined,
    mapStack: MAP_STACKS.find(({ id }) => id === mapStack)?.id,
    styleParams: (visual.styleParams ?? {}) as ShotVisual['styleParams'],
  });
}

function normalizeShotBloom(
  bloom: Partial<ShotVisual['bloom']>,
  { projectVersion = SCENE_PROJECT_VERSION, fallbackIntensity = DEFAULTS.bloom as number } = {},
): ShotVisual['bloom'] {
  const scale = toNumber(bloom.version) ?? (projectVersion >= 3 ? BLOOM_SCALE_VERSION : 1);
  const intensity = normalizeBloomIntensity(toNumber(bloom.intensity) ?? fallbackIntensity, scale);
  return { enabled: Boolean(bloom.enabled), intensity, version: BLOOM_SCALE_VERSION };
}

/** Versions 1 and 2 may write numbers as text. */
function toNumber(value: number | string | null | undefined): number | undefined {
  const number = Number(value ?? Number.NaN);
  return Number.isFinite(number) ? number : undefined;
}
