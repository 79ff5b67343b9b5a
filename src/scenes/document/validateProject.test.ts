import { expect, test } from 'vitest';
import { createDefaultSceneProject } from '../recipes/builtInRecipes.ts';
import { fullProject } from '../testing/testProject.ts';
import { SceneDocumentError } from './checks.ts';
import { applySceneDetails } from './editProject.ts';
import { normalizeSceneProject } from './normalizeProject.ts';
import { parseSceneProject, serializeSceneProject } from './validateProject.ts';

const open = (document: unknown) => normalizeSceneProject(parseSceneProject(JSON.stringify(document)));

function withValue(path: string, value: unknown): unknown {
  const project = fullProject();
  const keys = path.split('.');
  const holder = keys.slice(0, -1).reduce((node, key) => Object(node)[key], project);
  Object.defineProperty(holder, keys.at(-1)!, { value, enumerable: true });
  return project;
}

test.each([1, 2, 3, 4, 5, 6])('a project of version %i opens and can be saved again', (version) => {
  const number = (value: number) => (version <= 2 ? String(value) : value);
  const visual = {
    bloom: { enabled: true, intensity: number(30) },
    scope: { featherPct: number(5) },
    mapStack: 'satellite',
  };
  const project = open({
    version,
    scenes: [{ shots: [{ durationSec: number(6), camera: { pitch: number(0) }, visual, layers: { a: true } }] }],
  });
  expect(project.scenes[0]!.shots[0]).toMatchObject({
    title: 'Shot 1',
    durationSec: 6,
    camera: { alt: 800, pitch: 0 },
    layers: { a: { enabled: true } },
    visual: { bloom: { intensity: version <= 2 ? 140 : 30, version: 2 } },
  });
  expect(serializeSceneProject(project)).not.toContain('satellite');
});

test.each([
  ['version', '6', '$.version: unsupported scene project version'],
  ['version', 5, '$.scenes[0].shots[0].interactions: unsupported field'],
  ['scenes.0.__proto__', {}, '$.scenes.0: unsafe object key'],
  ['scenes.0.title', 'x'.repeat(70_000), '$.scenes.0.title: text is too long'],
  ['scenes.0.shots.1.id', 'a', '$.scenes[0].shots[1].id: duplicate ID'],
  ['scenes.0.shots.1.durationSec', '4', 'durationSec: expected a number from 0 to 86400'],
  ['scenes.0.shots.0.camera', undefined, '$.scenes[0].shots[0].camera: expected an object'],
  ['scenes.0.shots.0.camera.anchorId', 'none', 'camera.anchorId: unknown scene anchor'],
  ['scenes.0.dataPacks.0.source.path', '../x.json', 'without URL syntax or traversal'],
  ['scenes.0.dataPacks.0.source.path', '//host/x', 'without URL syntax or traversal'],
  ['scenes.0.dataPacks.0.attribution.url', 'javascript:alert(1)', 'without credentials, query or fragment'],
  ['scenes.0.dataPacks.1.placement.bounds', [10, 0, 5, 1], 'expected increasing non-dateline bounds'],
  ['scenes.0.shots.0.dataPackIds', ['map'], 'interactions[0]: target must belong to a selected GeoJSON pack'],
  ['scenes.0.shots.1.layers', {}, 'interactions[1]: target shot must declare interactive layer baseline'],
])('refuses a wrong %s with its path', (path, value, message) => {
  expect(() => open(withValue(path, value))).toThrow(message);
});

test('ten thousand mutated projects each give a project that can be saved, or an error with a path', () => {
  const values: unknown[] = [
    undefined,
    null,
    true,
    0,
    -1,
    2,
    1e12,
    '',
    '4',
    'a',
    'hill',
    'constructor',
    [],
    [null],
    {},
    { toString: 1 },
    { type: 'layer' },
  ];
  let seed = 1;
  const pick = <T>(items: readonly T[]): T => {
    seed = (seed * 16_807) % 2_147_483_647;
    return items[seed % items.length]!;
  };
  const placesIn = (node: unknown): [object, string][] =>
    node && typeof node === 'object'
      ? Object.entries(node).flatMap(([key, child]): [object, string][] => [[node, key], ...placesIn(child)])
      : [];
  let opened = 0;
  for (let round = 0; round < 10_000; round++) {
    const document = fullProject();
    const places = placesIn(document);
    for (let count = pick([1, 1, 2, 3]); count > 0; count--) Reflect.set(...pick(places), pick(values));
    try {
      parseSceneProject(JSON.stringify(document));
    } catch (error) {
      if (!(error instanceof SceneDocumentError && error.path.startsWith('$'))) throw error;
      continue;
    }
    serializeSceneProject(open(document));
    opened += 1;
  }
  expect(opened).toBeGreaterThan(300);
});

test('edited details replace the old ones, and a broken draft changes nothing', () => {
  const project = open(fullProject());
  const before = JSON.stringify(project);
  const { anchors, dataPacks } = project.scenes[0]!;
  expect(applySceneDetails(project, 'tour', 'a', { anchors }, { holdSec: 2 }).scenes[0]).not.toHaveProperty(
    'dataPacks',
  );
  expect(() => applySceneDetails(project, 'tour', 'b', { dataPacks }, {})).toThrow('unknown scene anchor');
  expect(() => applySceneDetails(project, 'tour', 'b', {}, { title: 'x' })).toThrow('Unsupported shot detail');
  for (const draft of [[], 5, null] as object[]) {
    expect(() => applySceneDetails(project, 'tour', 'a', {}, draft)).toThrow('must stand in braces');
    expect(() => applySceneDetails(project, 'tour', 'a', draft, {})).toThrow('must stand in braces');
  }
  expect(JSON.stringify(project)).toBe(before);
});

test('the default project is valid, with bloom on the current scale', () => {
  const { scenes } = open(createDefaultSceneProject());
  expect(scenes.map(({ shots }) => [shots.length, shots[0]!.visual.bloom.intensity])).toEqual([
    [3, 200],
    [5, 76],
    [5, 84],
    [4, 56],
    [5, 70],
    [5, 64],
  ]);
});
