import { PostProcessStageCollection } from '@cesium/engine';
import { expect, test } from 'vitest';
import { STYLE_PARAM_TOKENS } from '../data/links/shareHash.ts';
import { normalizeBloomIntensity } from './bloomScale.ts';
import { focusHeightM } from './celestial/celestialRing.ts';
import { POST_STYLES } from './postStyles.ts';
import { scopeOpacity } from './scopeMask.ts';
import { VisualEffects } from './visualEffects.ts';

function createEffects() {
  const postProcessStages = new PostProcessStageCollection();
  const holds = new Set<string>();
  let now = 0;
  let pending: (() => void) | null = null;
  const effects = new VisualEffects({
    viewer: { scene: { postProcessStages } },
    holdRender: (name) => holds.add(name),
    releaseRender: (name) => holds.delete(name),
    requestFrame(callback) {
      pending = callback;
      return 1;
    },
    cancelFrame() {},
    now: () => now,
    wallNow: () => now,
  });
  effects.initStyles();
  effects.initPostProcess();
  function frameAt(timeMs: number): void {
    const callback = pending;
    now = timeMs;
    pending = null;
    callback?.();
  }
  return { effects, postProcessStages, holds, frameAt };
}

test('a fade eases in, and frames are held only while something moves', () => {
  const { effects, holds, frameAt } = createEffects();
  const snow = effects.stages.get('snow')!;
  effects.startTransition('snow', 0, 1);
  const seen = [125, 250, 375, 2000].map((timeMs) => {
    frameAt(timeMs);
    return snow.uniforms.intensity;
  });
  expect(seen).toEqual([0.125, 0.5, 0.875, 1]);
  expect([snow.uniforms.time, ...holds]).toEqual([2, 'style-anim']);

  effects.startTransition('snow', 1, 0);
  effects.startTransition('noir', 0, 1);
  frameAt(2500);
  expect([snow.enabled, effects.stages.get('noir')!.enabled, holds.size]).toEqual([false, true, 0]);
});

test('bloom runs from 13 up, and the engine gets its own settings back', () => {
  const { effects, postProcessStages } = createEffects();
  const { bloom } = postProcessStages;
  effects.setBloomEnabled(true);
  effects.applyBloomIntensity(12);
  expect(bloom.enabled).toBe(false);
  effects.applyBloomIntensity(100);
  expect([bloom.enabled, bloom.uniforms.contrast.toFixed(2)]).toEqual([true, '179.03']);
  effects.destroy();
  expect([bloom.enabled, bloom.uniforms.contrast, postProcessStages.length]).toEqual([false, 128, 0]);
});

test('every parameter is a uniform of its shader, and has a place in links', () => {
  for (const { name, uniforms, fragmentShader } of Object.values(POST_STYLES)) {
    for (const key of Object.keys(uniforms)) expect(fragmentShader).toContain(`uniform float ${key};`);
    expect(STYLE_PARAM_TOKENS[name]!.map(([key]) => key)).toEqual(Object.keys(uniforms));
  }
});

test.each([
  [50, undefined, 100],
  [0, undefined, 200],
  [150, undefined, 150],
  [50, 2, 50],
  [250, 2, 200],
  [Number.NaN, 1, 0],
])('bloom %s of version %s is %s', (value, version, expected) => {
  expect(normalizeBloomIntensity(value, version)).toBe(expected);
});

test('the scope clears with height, and the ring flies out until the globe fits', () => {
  const opacities = [6000, 8000, 8500, 9500, 10_000].map((km) => scopeOpacity(km * 1000));
  expect(opacities).toEqual([1, 0.985, 0.97, 0.945, 0.94]);
  expect(Math.round(focusHeightM(1440, 900, 0.6) / 1000)).toBe(26_439);
  // On an upright phone the width decides.
  expect(focusHeightM(390, 844, 0.6)).toBeGreaterThan(2 * focusHeightM(844, 844, 0.6));
});
