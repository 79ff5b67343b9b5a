import {
  BlendingState,
  Cartesian4,
  Ellipsoid,
  EllipsoidSurfaceAppearance,
  GeometryInstance,
  Material,
  Matrix4,
  Primitive,
  type PrimitiveCollection,
  type Rectangle,
  RectangleGeometry,
} from '@cesium/engine';
import { type Box, radians } from '../../../contract/geo.ts';
import { governorRequestRender } from '../../app/renderGovernor.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { listenToScene } from '../../engine/sceneEvents.ts';
import { clamp } from '../../lib/clamp.ts';
import { Lifetime } from '../../lib/lifetime.ts';

/** Above the ellipsoid. Higher shells are drawn over lower ones. */
export const SHELL_HEIGHTS_M = {
  wind: 5000,
  clouds: 5500,
  'clouds-regional': 5800,
  radar: 6200,
  lightning: 6600,
} as const;

export interface ShellSurfaceOptions {
  viewer: GlobeViewer;
  rectangle: Rectangle;
  height: number;
  /** Its images are on the graphics card, and it asks for no more frames. */
  onSettled?: () => void;
}

export type ShellSurface = ReturnType<typeof createWeatherShellSurface>;

/** The engine takes an image in one frame, uploads it in the next, and draws it in the third. */
const UPLOAD_FRAMES = 3;
const NO_WINDOW = Object.freeze(new Cartesian4(0, 0, -1, -1));

// Until an image is bound the engine gives one white pixel, which must never show.
const FRAME_SHADER = `
czm_material czm_getMaterial(czm_materialInput materialInput) {
  czm_material material = czm_getDefaultMaterial(materialInput);
  vec2 st = materialInput.st;
  vec2 inDetail = (st - window.xy) / max(window.zw - window.xy, vec2(0.000001));
  vec4 coarse = texture(image, st);
  vec4 fine = texture(detail, clamp(inDetail, 0.0, 1.0));
  bool isInside = all(greaterThanEqual(st, window.xy)) && all(lessThanEqual(st, window.zw));
  vec4 color = isInside && detailDimensions.x >= 2 ? fine : coarse;
  material.diffuse = czm_gammaCorrect(color.rgb);
  material.alpha = imageDimensions.x >= 2 ? color.a * alpha : 0.0;
  return material;
}`;

/** A picture that floats above 3D tiles, where nothing can be draped, with a sharper one over a window of it. */
export function createWeatherShellSurface({ viewer, rectangle, height, onSettled }: ShellSurfaceOptions) {
  const { scene, camera } = viewer;
  const { material, primitive } = buildShell(rectangle, height);
  const { uniforms } = material;
  const lifetime = new Lifetime();
  let imageWait = 0;
  let detailWait = 0;
  /** Applied once the detail is uploaded, or the old detail would show in the new place. */
  let waitingWindow: Cartesian4 | null = null;
  let isRendering = false;

  const hasImage = () => uniforms.image !== Material.DefaultImageId;
  const hasDetail = () => uniforms.detail !== Material.DefaultImageId;
  const isSettled = () => primitive.ready && imageWait === 0 && detailWait === 0 && !waitingWindow;

  function wake(): void {
    isRendering = primitive.show && hasImage() && !isSettled();
    governorRequestRender('weather shell');
  }

  function afterRender(): void {
    if (!isRendering) return;
    if (primitive.ready) {
      imageWait = Math.max(0, imageWait - 1);
      detailWait = Math.max(0, detailWait - 1);
      if (waitingWindow && detailWait === 0) [uniforms.window, waitingWindow] = [waitingWindow, null];
    }
    wake();
    if (isSettled()) onSettled?.();
  }

  function lift(): void {
    const scale = 1 + shellLiftM(camera.positionCartographic.height) / Ellipsoid.WGS84.maximumRadius;
    if (primitive.modelMatrix[0] !== scale) Matrix4.fromUniformScale(scale, primitive.modelMatrix);
  }

  scene.primitives.add(primitive);
  orderShellPrimitives(scene.primitives, primitive, height);
  lifetime.add(() => {
    if (!viewer.isDestroyed()) scene.primitives.remove(primitive);
    material.destroy();
    governorRequestRender('weather shell: removed');
  });
  lifetime.add(listenToScene(scene.preRender, 'weather shell', lift));
  lifetime.add(listenToScene(scene.postRender, 'weather shell', afterRender));

  return {
    setImage(image: HTMLCanvasElement): void {
      if (image === uniforms.image) return;
      uniforms.image = image;
      imageWait = UPLOAD_FRAMES;
      wake();
    },
    setAlpha(alpha: number): void {
      if (alpha === uniforms.alpha) return;
      uniforms.alpha = alpha;
      wake();
    },
    /** The window is in the rectangle's texture coordinates, from 0 to 1 eastwards and northwards. */
    setDetail(image: HTMLCanvasElement | null, window?: Box): void {
      if (!image && !hasDetail()) return;
      if (image !== uniforms.detail) detailWait = image ? UPLOAD_FRAMES : 0;
      uniforms.detail = image ?? Material.DefaultImageId;
      const wanted = image && window ? new Cartesian4(window.west, window.south, window.east, window.north) : null;
      waitingWindow = wanted?.equals(uniforms.window) ? null : wanted;
      if (!wanted || waitingWindow) uniforms.window = NO_WINDOW;
      wake();
    },
    /** True when it changed. */
    setShow(show: boolean): boolean {
      if (show === primitive.show) return false;
      primitive.show = show;
      wake();
      return true;
    },
    destroy: () => lifetime.destroy(),
    getDiagnostics() {
      const { x: west, y: south, z: east, w: north } = uniforms.window as Cartesian4;
      return {
        height,
        ready: primitive.ready,
        uploaded: hasImage() && imageWait === 0,
        show: primitive.show,
        alpha: uniforms.alpha as number,
        rendering: isRendering,
        detail: {
          uploaded: hasDetail() && detailWait === 0,
          window: east < west ? null : { west, south, east, north },
        },
      };
    },
  };
}

/** From far away the coarse 3D tiles would poke through a shell at its own height. */
function shellLiftM(cameraHeight: number): number {
  return Math.round(clamp(0.004 * cameraHeight || 0, 0, 60_000) / 500) * 500;
}

const shellHeights = new WeakMap<object, number>();

/** Puts all shells at the start of the collection, the lowest first. */
function orderShellPrimitives(collection: PrimitiveCollection, primitive: Primitive, height: number): void {
  shellHeights.set(primitive, height);
  const shells = Array.from({ length: collection.length }, (_, index) => collection.get(index))
    .filter((member) => shellHeights.has(member))
    .sort((a, b) => shellHeights.get(a)! - shellHeights.get(b)!);
  for (const shell of shells.reverse()) collection.lowerToBottom(shell);
}

function buildShell(rectangle: Rectangle, height: number) {
  const uniforms = {
    image: Material.DefaultImageId,
    detail: Material.DefaultImageId,
    alpha: 1,
    window: NO_WINDOW.clone(),
  };
  // Opaque to the engine, which then draws the shells in their order and not by distance.
  const material = new Material({
    fabric: { type: 'WeatherFrame', uniforms, source: FRAME_SHADER },
    translucent: false,
  });
  const appearance = new EllipsoidSurfaceAppearance({ material, aboveGround: true, flat: true, translucent: false });
  // For anything opaque the engine would switch depth writes on again.
  appearance.getRenderState = () => ({
    depthTest: { enabled: true },
    depthMask: false,
    blending: BlendingState.ALPHA_BLEND,
  });
  const vertexFormat = EllipsoidSurfaceAppearance.VERTEX_FORMAT;
  const geometry = new RectangleGeometry({ rectangle, height, granularity: radians(0.5), vertexFormat });
  const primitive = new Primitive({
    geometryInstances: new GeometryInstance({ geometry }),
    appearance,
    allowPicking: false,
    // Compressed texture coordinates have 12 bits, too few for the detail window.
    compressVertices: false,
  });
  return { material, primitive };
}
