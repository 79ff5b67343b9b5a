import { Cartesian3, Math as EngineMath, SkyAtmosphere, SkyBox } from '@cesium/engine';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createTestGlobe } from './testing/testGlobe.ts';

test('air and stars are left out only while the globe fills the view', () => {
  const updates = [SkyAtmosphere, SkyBox].map(({ prototype }) =>
    vi.spyOn(prototype as unknown as { update(): void }, 'update').mockReturnValue(),
  );
  const viewer = createTestGlobe({ width: 150, height: 100 });
  onTestFinished(() => {
    viewer.destroy();
    for (const update of updates) update.mockRestore();
  });
  viewer.useDefaultRenderLoop = false;
  const views = [
    { heightM: 25_000, pitch: -90, drawn: false },
    { heightM: 600, pitch: -30, drawn: false },
    { heightM: 600, pitch: -20, drawn: true },
    { heightM: 600, pitch: -30, roll: 45, drawn: true },
    { heightM: 600, pitch: 80, drawn: true },
    { heightM: 4_000_000, pitch: -90, drawn: false },
    { heightM: 5_500_000, pitch: -90, drawn: true }, // in the corners only
    { heightM: 25_000, pitch: -90, globe: false, drawn: true },
  ];
  for (const view of views) {
    viewer.scene.globe.show = view.globe ?? true;
    viewer.camera.setView({
      destination: Cartesian3.fromDegrees(10, 45, view.heightM),
      orientation: { pitch: EngineMath.toRadians(view.pitch), roll: EngineMath.toRadians(view.roll ?? 0) },
    });
    for (const update of updates) update.mockClear();
    viewer.resize();
    viewer.scene.render();
    for (const { mock } of updates) expect({ ...view, drawn: mock.calls.length > 0 }).toEqual(view);
  }
});
