import { Camera, Cartesian3, type Scene } from '@cesium/engine';

const VECTORS = ['position', '_position', 'direction', '_direction', 'up', '_up', 'right', '_right'] as const;
type Pose = Record<(typeof VECTORS)[number], Cartesian3>;

/**
 * Stops the camera from drifting. To compute its heading, the engine transforms it and back, with a small rounding
 * error.
 * Read in every frame, the heading kept the camera "moving": the globe was drawn without need, and no move ever ended.
 */
export function mendCameraRest({ camera }: Scene): void {
  const pose = camera as unknown as Pose;
  const before = Object.fromEntries(VECTORS.map((name) => [name, new Cartesian3()])) as Pose;
  for (const angle of ['heading', 'pitch', 'roll']) {
    const { get } = Object.getOwnPropertyDescriptor(Camera.prototype, angle)!;
    Object.defineProperty(camera, angle, {
      get() {
        for (const name of VECTORS) Cartesian3.clone(pose[name], before[name]);
        const value = get!.call(camera);
        for (const name of VECTORS) Cartesian3.clone(before[name], pose[name]);
        return value;
      },
    });
  }
}
