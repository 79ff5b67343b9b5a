/** Data packs, and the interactions that are bound to their features. */

import { isRecord } from '../../../contract/values.ts';
import {
  checkEach,
  checkOptional,
  expectArray,
  expectAssetPath,
  expectLongText,
  expectNumberInRange,
  expectOnlyFields,
  expectSourceUrl,
  expectText,
  expectUniqueId,
  type Fields,
  HEIGHT_RANGE_M,
  throwDocumentError,
} from './checks.ts';
import { DATA_PACK_LIMITS, SCENE_PROJECT_LIMITS, type SceneDocument } from './sceneProject.ts';

const MAX_INTERACTIONS = 64;
const PLACEMENT_FIELDS = new Map<unknown, string[]>([
  ['geojson', ['altitudeReference']],
  ['image', ['bounds', 'height', 'altitudeReference']],
  ['media', ['anchorId']],
]);
const ACTION_FIELDS = new Map<unknown, string[]>([
  ['card', ['text', 'url']],
  ['focus', ['anchorId']],
  ['shot', ['shotId']],
  ['layer', ['layerId', 'enabled']],
]);

/** A scene whose other fields have passed their checks. */
type CheckedScene = SceneDocument['scenes'][number];

export function validateScenePacks(scene: Fields, path: string, anchorIds: ReadonlySet<string>): void {
  const packIds = new Set<unknown>();
  checkEach(scene, 'dataPacks', path, DATA_PACK_LIMITS.packs, (pack, at) => {
    validateDataPackDescriptor(pack, at, anchorIds);
    const { id } = pack as Fields;
    if (packIds.has(id)) throwDocumentError(`${at}.id`, 'duplicate pack ID');
    packIds.add(id);
  });
  checkEach(scene, 'shots', path, SCENE_PROJECT_LIMITS.shots, (shot, shotPath) =>
    checkOptional(shot as Fields, 'dataPackIds', shotPath, (value, at) => {
      const ids = expectArray(value, at, DATA_PACK_LIMITS.packs);
      if (new Set(ids).size < ids.length || !ids.every((id) => packIds.has(id))) {
        throwDocumentError(at, 'expected distinct scene pack IDs');
      }
    }),
  );
}

export function validateDataPackDescriptor(value: unknown, path: string, anchorIds: ReadonlySet<string>): void {
  const pack = expectOnlyFields(value, path, [
    'id',
    'version',
    'format',
    'source',
    'attribution',
    'placement',
    'byteLength',
    'sha256',
  ]);
  expectText(pack.id, `${path}.id`);
  if (pack.version !== 1) throwDocumentError(`${path}.version`, 'unsupported pack version');
  const placementFields =
    PLACEMENT_FIELDS.get(pack.format) ?? throwDocumentError(`${path}.format`, 'unsupported pack format');

  const source = expectOnlyFields(pack.source, `${path}.source`, ['adapter', 'path']);
  expectText(source.adapter, `${path}.source.adapter`);
  expectAssetPath(source.path, `${path}.source.path`);

  const attribution = expectOnlyFields(pack.attribution, `${path}.attribution`, ['text', 'license', 'url']);
  expectLongText(attribution.text, `${path}.attribution.text`);
  expectLongText(attribution.license, `${path}.attribution.license`);
  checkOptional(attribution, 'url', `${path}.attribution`, (url, at) =>
    expectSourceUrl(url, at, 'expected an HTTPS source link'),
  );

  checkOptional(pack, 'byteLength', path, (length, at) => {
    if (!Number.isInteger(expectNumberInRange(length, at, 1, DATA_PACK_LIMITS.bytes)))
      throwDocumentError(at, 'expected an integer');
  });
  checkOptional(pack, 'sha256', path, (digest, at) => {
    if (typeof digest !== 'string' || !/^[0-9a-f]{64}$/.test(digest))
      throwDocumentError(at, 'expected a lowercase SHA-256 digest');
  });

  const at = `${path}.placement`;
  const placement = expectOnlyFields(pack.placement, at, placementFields);
  if (pack.format === 'media') {
    if (!anchorIds.has(placement.anchorId as string)) throwDocumentError(`${at}.anchorId`, 'unknown scene anchor');
  } else if (placement.altitudeReference !== 'ellipsoid') {
    throwDocumentError(`${at}.altitudeReference`, 'expected ellipsoid height in meters');
  }
  if (pack.format === 'image') {
    validateBounds(placement.bounds, `${at}.bounds`);
    expectNumberInRange(placement.height, `${at}.height`, ...HEIGHT_RANGE_M);
  }
}

function validateBounds(value: unknown, path: string): void {
  const bounds = expectArray(value, path, 4);
  if (bounds.length !== 4) throwDocumentError(path, 'expected west, south, east, north');
  const [west, south, east, north] = bounds.map((side, index) => {
    const limit = index % 2 === 0 ? 180 : 90;
    return expectNumberInRange(side, `${path}[${index}]`, -limit, limit);
  });
  if (west! >= east! || south! >= north!) throwDocumentError(path, 'expected increasing non-dateline bounds');
}

export function validateInteractions(
  sceneFields: Fields,
  shotFields: Fields,
  shotPath: string,
  anchorIds: ReadonlySet<string>,
): void {
  const scene = sceneFields as unknown as CheckedScene;
  const shot = shotFields as CheckedScene['shots'][number];
  const ids = new Set<string>();
  checkEach(shotFields, 'interactions', shotPath, MAX_INTERACTIONS, (value, path) => {
    const fail = (message: string) => throwDocumentError(path, message);
    const interaction = expectOnlyFields(value, path, ['id', 'label', 'target', 'action']);
    expectText(interaction.id, path);
    expectUniqueId(interaction, path, ids);
    expectText(interaction.label, path);
    const target = expectOnlyFields(interaction.target, `${path}.target`, ['packId', 'featureId']);
    const packId = expectText(target.packId, path);
    expectText(target.featureId, path);
    const isGeoJson = scene.dataPacks?.some(({ id, format }) => id === packId && format === 'geojson');
    if (!isGeoJson || !shot.dataPackIds?.includes(packId)) fail('target must belong to a selected GeoJSON pack');

    const fields =
      (isRecord(interaction.action) && ACTION_FIELDS.get(interaction.action.type)) || fail('unsupported action');
    const action = expectOnlyFields(interaction.action, `${path}.action`, ['type', ...fields]);
    if (action.type === 'card') {
      expectLongText(action.text, path);
      checkOptional(action, 'url', path, (url, at) => expectSourceUrl(url, at, 'expected HTTPS source URL'));
      return;
    }
    const id = expectText(action[fields[0]!], `${path}.action.${fields[0]}`);
    if (action.type === 'focus' && !anchorIds.has(id)) fail('unknown anchor');
    if (action.type === 'shot') {
      const { layers = {} } = scene.shots.find((other) => other.id === id) ?? fail('unknown shot');
      // Later entries are not checked yet, and may be anything.
      const lacksBaseline = shot.interactions!.some((other) => {
        const { type, layerId } = Object(other?.action);
        return type === 'layer' && typeof layerId === 'string' && !Object.hasOwn(layers, layerId);
      });
      if (lacksBaseline) fail('target shot must declare interactive layer baseline');
    }
    if (action.type === 'layer') {
      if (!Object.hasOwn(shot.layers ?? {}, id)) fail('layer must have an explicit shot baseline');
      if (typeof action.enabled !== 'boolean') fail('expected enabled boolean');
    }
  });
}
