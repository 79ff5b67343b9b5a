import { Cartesian3 } from '@cesium/engine';
import { expect, onTestFinished, test } from 'vitest';
import type { NavigationCoordinator } from '../../data/links/navigationCoordinator.ts';
import { createTestGlobe } from '../../engine/testing/testGlobe.ts';
import { GLOBE_VIEW } from '../../places/flights/globeView.ts';
import { createGlobeReset } from './globeReset.ts';

test('a reset where the whole Earth is in view already leaves the next one working', async () => {
  const viewer = createTestGlobe();
  const navigation = { stampNavigation() {}, releaseFollowCamera() {} } as unknown as NavigationCoordinator;
  const reset = createGlobeReset(viewer, navigation, { begin() {}, end() {} }, () => {});
  onTestFinished(() => {
    reset.destroy();
    viewer.destroy();
  });
  const lookFrom = (heightM: number) => viewer.camera.setView({ destination: Cartesian3.fromDegrees(21, 11, heightM) });
  const height = () => viewer.camera.positionCartographic.height;

  lookFrom(GLOBE_VIEW.heightM);
  await reset.resetToGlobeView();
  lookFrom(5000);
  expect(await reset.resetToGlobeView()).toMatchObject({ ok: true });
  expect(height()).toBeCloseTo(GLOBE_VIEW.heightM, -3);
});
