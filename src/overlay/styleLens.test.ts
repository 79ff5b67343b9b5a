import { Cartesian2, PostProcessStage, PostProcessStageCollection } from '@cesium/engine';
import { expect, test } from 'vitest';
import { StyleLens, styleStageName } from './styleLens.ts';

const CANVAS = { clientWidth: 2000, clientHeight: 1000 };

test.each([
  ['surveillance', { intensity: 1 }, 1533.59],
  ['surveillance', { intensity: 0.5 }, 1516.8],
  ['retro', { intensity: 1, distortion: 1 }, 1550],
  ['thermal', { intensity: 1 }, 1500],
])('under %s at %j, a label stands where a click finds its object', (style, uniforms, sceneX) => {
  const postProcessStages = new PostProcessStageCollection();
  postProcessStages.add(new PostProcessStage({ name: styleStageName(style), fragmentShader: ' ', uniforms }));
  const lens = new StyleLens().read({ postProcessStages });
  expect(lens.scenePointAt(new Cartesian2(1500, 500), CANVAS).x).toBeCloseTo(sceneX, 1);

  const found = lens.scenePointAt(lens.moveToSeen(new Cartesian2(1900, 50), 2000, 1000), CANVAS);
  expect(Cartesian2.distance(found, new Cartesian2(1900, 50))).toBeLessThan(1);
});
