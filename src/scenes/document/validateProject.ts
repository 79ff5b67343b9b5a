import { isRecord } from '../../../contract/values.ts';
import {
  type Check,
  checkEach,
  checkJsonTree,
  checkOptional,
  exceedsBytes,
  expectArray,
  expectBoolean,
  expectLongText,
  expectNumberInRange,
  expectObject,
  expectOnlyFields,
  expectText,
  expectTextArray,
  expectUniqueId,
  type Fields,
  HEIGHT_RANGE_M,
  inRange,
  parseJson,
  throwDocumentError,
} from './checks.ts';
import { MIN_FLIGHT_SEC, SCENE_PROJECT_LIMITS, type SceneDocument } from './sceneProject.ts';
import { validateInteractions, validateScenePacks } from './validatePacks.ts';

const VERSIONS: readonly unknown[] = [1, 2, 3, 4, 5, 6];
const DAY_SEC = 86_400;
const MAX_PACK_VERSION = 1_000_000;
const MAX_ANCHORS = 1_024;

/** Each field with the first version that has it. */
const SCENE_FIELDS = { id: 1, title: 1, releaseLayerIds: 1, appliedShotPacks: 1, shots: 1, anchors: 4, dataPacks: 5 };
// biome-ignore format: a table
const SHOT_FIELDS = {
  id: 1, title: 1, durationSec: 1, holdSec: 1, camera: 1, visual: 1, layers: 1, sourcePackId: 1, sourcePackVersion: 1,
  move: 4, dataPackIds: 5, interactions: 6,
};
const POSITION_RANGES = { lat: [-90, 90], lon: [-180, 180], alt: HEIGHT_RANGE_M } as const;
const ANGLE_RANGES = { heading: [-360, 360], pitch: [-90, 90], roll: [-360, 360] } as const;

export function parseSceneProject(text: string): SceneDocument {
  if (exceedsBytes(text, SCENE_PROJECT_LIMITS.bytes)) throwDocumentError('$', 'file exceeds 5 MiB');
  return validateSceneProject(parseJson(text));
}

/** Only a text that can be read back is ever written. */
export function serializeSceneProject(project: SceneDocument, { compact = false } = {}): string {
  const text = JSON.stringify(project, null, compact ? 0 : 2);
  parseSceneProject(text);
  return text;
}

export function validatedCopy<Project extends SceneDocument>(project: Project): Project {
  return parseSceneProject(JSON.stringify(project, null, 2)) as Project;
}

/** Throws a `SceneDocumentError` at the first fault, and changes nothing. */
function validateSceneProject(value: unknown): SceneDocument {
  checkJsonTree(value);
  const project = expectOnlyFields(value, '$', [
    'version',
    'createdAt',
    'updatedAt',
    'installedBuiltInSceneIds',
    'scenes',
  ]);
  const version = Object.hasOwn(project, 'version') ? (project.version as number) : 1;
  if (!VERSIONS.includes(version)) throwDocumentError('$.version', 'unsupported scene project version');
  checkOptional(project, 'createdAt', '$', expectText);
  checkOptional(project, 'updatedAt', '$', expectText);
  checkOptional(project, 'installedBuiltInSceneIds', '$', expectTextArray);

  const sceneIds = new Set<string>();
  let shotCount = 0;
  for (const [index, entry] of expectArray(project.scenes, '$.scenes', SCENE_PROJECT_LIMITS.scenes).entries()) {
    const path = `$.scenes[${index}]`;
    const scene = expectOnlyFields(entry, path, fieldsOf(SCENE_FIELDS, version));
    expectUniqueId(scene, path, sceneIds);
    checkOptional(scene, 'title', path, expectLongText);
    checkOptional(scene, 'releaseLayerIds', path, expectTextArray);
    validateAppliedPacks(scene, path, version);

    shotCount += expectArray(scene.shots, `${path}.shots`).length;
    if (shotCount > SCENE_PROJECT_LIMITS.shots) throwDocumentError(`${path}.shots`, 'too many shots in project');
    const eachShot = (check: (shot: Fields, path: string) => void) =>
      checkEach(scene, 'shots', path, SCENE_PROJECT_LIMITS.shots, check as Check);
    const shotIds = new Set<string>();
    eachShot((shot, at) => validateShot(shot, at, version, shotIds));
    const anchorIds = validateAnchors(scene, path);
    eachShot((shot, at) => validateShotCameras(shot, at, version, anchorIds));
    validateScenePacks(scene, path, anchorIds);
    eachShot((shot, at) => validateInteractions(scene, shot, at, anchorIds));
  }
  return value as SceneDocument;
}

function fieldsOf(table: Record<string, number>, version: number): string[] {
  return Object.keys(table).filter((field) => table[field]! <= version);
}

function isLegacy(version: number): boolean {
  return version <= 2;
}

function validateAppliedPacks(scene: Fields, path: string, version: number): void {
  const ids = new Set<string>();
  checkEach(scene, 'appliedShotPacks', path, SCENE_PROJECT_LIMITS.collection, (entry, at) => {
    const pack = expectOnlyFields(entry, at, ['id', 'version', 'shotBindings']);
    expectText(pack.id, `${at}.id`);
    expectUniqueId(pack, at, ids);
    checkOptional(pack, 'version', at, inRange(1, MAX_PACK_VERSION, isLegacy(version)));
    checkOptional(pack, 'shotBindings', at, (bindings, where) => {
      for (const [title, id] of Object.entries(expectObject(bindings, where))) expectText(id, `${where}.${title}`);
    });
  });
}

function validateShot(value: unknown, path: string, version: number, ids: Set<string>): void {
  const legacy = isLegacy(version);
  const shot = expectOnlyFields(value, path, fieldsOf(SHOT_FIELDS, version));
  expectUniqueId(shot, path, ids);
  checkOptional(shot, 'title', path, expectLongText);
  checkOptional(shot, 'sourcePackId', path, expectText);
  checkOptional(shot, 'sourcePackVersion', path, inRange(1, MAX_PACK_VERSION, legacy));
  checkOptional(shot, 'durationSec', path, inRange(0, DAY_SEC, legacy));
  checkOptional(shot, 'holdSec', path, inRange(0, DAY_SEC, legacy));
  checkOptional(shot, 'visual', path, (visual, at) => validateShotVisual(visual, at, legacy));
  checkOptional(shot, 'layers', path, validateShotLayers);
}

function validateShotVisual(value: unknown, path: string, legacy: boolean): void {
  const percent = inRange(0, 100, legacy);
  optionalFields({
    style: expectText,
    mapStack: expectText,
    styleParams: expectObject,
    bloom: optionalFields({
      enabled: expectBoolean,
      intensity: inRange(-100, 10_000, legacy),
      version: inRange(1, 100, legacy),
    }),
    sharpen: optionalFields({ enabled: expectBoolean, intensity: percent }),
    hud: optionalFields({ visible: expectBoolean, variant: expectText }),
    detection: optionalFields({
      mode: expectText,
      density: percent,
      allocation: expectText,
      fadePct: percent,
      outsideOpacityPct: percent,
    }),
    scope: optionalFields({ enabled: expectBoolean, featherPct: percent }),
  })(value, path);
}

/** An object that may have these fields and no other. */
function optionalFields(checks: Record<string, Check>): Check {
  return (value, path) => {
    const object = expectOnlyFields(value, path, Object.keys(checks));
    for (const [key, check] of Object.entries(checks)) checkOptional(object, key, path, check);
  };
}

function validateShotLayers(layers: unknown, path: string): void {
  for (const [id, value] of Object.entries(expectObject(layers, path))) {
    expectText(id, path);
    if (typeof value === 'boolean') continue;
    const state = expectOnlyFields(value, `${path}.${id}`, ['enabled', 'params']);
    expectBoolean(state.enabled, `${path}.${id}.enabled`);
    checkOptional(state, 'params', `${path}.${id}`, expectObject);
  }
}

function validateAnchors(scene: Fields, path: string): Set<string> {
  const ids = new Set<string>();
  checkEach(scene, 'anchors', path, MAX_ANCHORS, (entry, at) => {
    const anchor = expectOnlyFields(entry, at, ['id', 'title', 'lat', 'lon', 'alt', 'altitudeReference']);
    expectText(anchor.id, `${at}.id`);
    expectUniqueId(anchor, at, ids);
    checkOptional(anchor, 'title', at, expectLongText);
    validatePosition(anchor, at, { required: true, legacy: false });
  });
  return ids;
}

function validateShotCameras(shot: Fields, path: string, version: number, anchorIds: ReadonlySet<string>): void {
  checkOptional(shot, 'move', path, (value, at) => {
    const move = expectOnlyFields(value, at, ['from', 'easing']);
    if (move.easing !== 'linear' && move.easing !== 'cubic-in-out') {
      throwDocumentError(`${at}.easing`, 'expected linear or cubic-in-out');
    }
    validateCameraPose(move.from, `${at}.from`, version, anchorIds, true);
    validateCameraPose(shot.camera, `${path}.camera`, version, anchorIds, true);
    expectNumberInRange(shot.durationSec, `${path}.durationSec`, MIN_FLIGHT_SEC, DAY_SEC);
    expectNumberInRange(shot.holdSec, `${path}.holdSec`, 0, DAY_SEC);
  });
  checkOptional(shot, 'camera', path, (pose, at) => validateCameraPose(pose, at, version, anchorIds, false));
}

function validateCameraPose(
  value: unknown,
  path: string,
  version: number,
  anchorIds: ReadonlySet<string>,
  required: boolean,
): void {
  const legacy = isLegacy(version);
  const isAnchored = version >= 4 && isRecord(value) && Object.hasOwn(value, 'anchorId');
  const place = isAnchored ? ['anchorId'] : ['lat', 'lon', 'alt', ...(version >= 4 ? ['altitudeReference'] : [])];
  const pose = expectOnlyFields(value, path, [...Object.keys(ANGLE_RANGES), ...place]);
  for (const [key, [min, max]] of Object.entries(ANGLE_RANGES))
    checkOptional(pose, key, path, inRange(min, max, legacy));
  if (!isAnchored) validatePosition(pose, path, { required, legacy });
  else if (!anchorIds.has(expectText(pose.anchorId, `${path}.anchorId`))) {
    throwDocumentError(`${path}.anchorId`, 'unknown scene anchor');
  }
}

function validatePosition(
  place: Fields,
  path: string,
  { required, legacy }: { required: boolean; legacy: boolean },
): void {
  const isWanted = (key: string) => required || Object.hasOwn(place, key);
  for (const [key, [min, max]] of Object.entries(POSITION_RANGES)) {
    if (isWanted(key)) expectNumberInRange(place[key], `${path}.${key}`, min, max, legacy);
  }
  if (isWanted('altitudeReference') && place.altitudeReference !== 'ellipsoid') {
    throwDocumentError(
      `${path}.altitudeReference`,
      'expected ellipsoid height in meters; terrain-relative heights are not supported',
    );
  }
}
