import { expect, test } from 'vitest';
import { claimCameraSensitivity, releaseCameraSensitivity } from './cameraSensitivity.ts';

test('the camera uses the smallest claim, and its own threshold once all are released', () => {
  const camera = { percentageChanged: 0.4 };
  expect(claimCameraSensitivity(camera, 'traffic', 0.05)).toBe(0.05);
  expect(claimCameraSensitivity(camera, 'bikes', 0.01)).toBe(0.01);
  expect(releaseCameraSensitivity(camera, 'stranger')).toBe(0.01);
  expect(releaseCameraSensitivity(camera, 'bikes')).toBe(0.05);
  expect(releaseCameraSensitivity(camera, 'traffic')).toBe(0.4);
  expect(releaseCameraSensitivity(camera, 'traffic')).toBeNull();
  expect(camera.percentageChanged).toBe(0.4);
});
