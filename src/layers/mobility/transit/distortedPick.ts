import { Cartesian2, type Scene } from '@cesium/engine';
import { styleStageName } from '../../../overlay/styleLens.ts';

/**
 * Two visual styles coarsen the picture, so that a block of pixels shows what lies at its corner. Returns that corner,
 * or null under every other style. Picking itself allows for the night-vision lens.
 */
export function undistortedPoint(scene: Scene, style: string, { x, y }: Cartesian2): Cartesian2 | null {
  if (style !== 'thermal' && style !== 'surveillance') return null;
  const stages = Array.from({ length: scene.postProcessStages.length }, (_, i) => scene.postProcessStages.get(i));
  const stage = stages.find(({ name }) => name === styleStageName(style));
  if (!stage?.enabled) return null;
  const { intensity = 1, pixelation = 1 } = stage.uniforms as { intensity?: number; pixelation?: number };
  const { clientWidth, clientHeight } = scene.canvas;

  const [a, b] = [(2 * x) / clientWidth - 1, 1 - (2 * y) / clientHeight];
  const cell = 1 + (pixelation - 1) * intensity;
  const snap = (offset: number, pixels: number) => {
    const share = (offset + 1) / 2;
    return share + intensity * ((Math.floor((share * pixels) / cell) * cell) / pixels - share);
  };
  return new Cartesian2(
    snap(a, scene.drawingBufferWidth) * clientWidth,
    (1 - snap(b, scene.drawingBufferHeight)) * clientHeight,
  );
}
