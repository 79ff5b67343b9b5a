import {
  ArcType,
  BoundingSphere,
  type Camera,
  Cartesian3,
  ComponentDatatype,
  GeometryInstance,
  GeometryInstanceAttribute,
  Intersect,
  type Material,
  PolylineGeometry,
  PolylineMaterialAppearance,
  Primitive,
  SceneMode,
} from '@cesium/engine';
import { messageOf } from '../../../../contract/messageOf.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { clamp } from '../../../lib/clamp.ts';
import { createEarthOccluder } from '../earthOccluder.ts';
import { createStreamlineAppearance } from './streamlineMaterial.ts';
import { groupStreamlinesByCell, type Streamline, traceStreamlines } from './traceStreamlines.ts';
import type { WindField } from './windField.ts';

/** Lifted for visibility; the wind is that of 10 m. */
const STREAMLINE_HEIGHT_M = 12_000;
const FADE_FROM_M = 15_000;
const FADE_TO_M = 60_000;

/** Close to the ground there is nothing to see of the lines. */
export function streamlineFade(cameraHeightM: number): number {
  return clamp((cameraHeightM - FADE_FROM_M) / (FADE_TO_M - FADE_FROM_M), 0, 1);
}

/** The flow as lines that are traced once per forecast. A frame only sets uniforms and hides cells that are out of view. */
export function createWindStreamlines({ scene }: GlobeViewer) {
  const occluder = createEarthOccluder();
  let cells: ReturnType<typeof buildCell>[] = [];
  let material: Material | null = null;
  let paused = false;
  let buildMs = 0;
  let error: string | null = null;

  function setOptions(options: { paused: boolean }): void {
    paused = options.paused;
    if (material) material.uniforms.ghostAlpha = paused ? 0.34 : 0.25;
  }

  function clear(): void {
    if (!scene.isDestroyed()) for (const { primitive } of cells) scene.primitives.remove(primitive);
    material?.destroy();
    [cells, material, buildMs, error] = [[], null, 0, null];
  }

  const isReady = () => cells.every(({ primitive }) => primitive.ready);
  const total = (count: (cell: (typeof cells)[number]) => number) => cells.reduce((sum, cell) => sum + count(cell), 0);

  return {
    /** False when no lines could be built. */
    setField(field: WindField, count: number): boolean {
      clear();
      if (scene.mode !== SceneMode.SCENE3D) return false;
      const startedAt = performance.now();
      try {
        const appearance = createStreamlineAppearance();
        material = appearance.material;
        cells = groupStreamlinesByCell(traceStreamlines(field, { count })).map(({ paths }) =>
          buildCell(paths, appearance),
        );
        for (const { primitive } of cells) scene.primitives.add(primitive);
        setOptions({ paused });
        buildMs = performance.now() - startedAt;
      } catch (cause) {
        clear();
        error = messageOf(cause) || 'Wind geometry unavailable';
      }
      return cells.length > 0;
    },
    /** Whether any line can be seen. */
    updateVisibility(camera: Camera): boolean {
      if (!material) return false;
      const fade = streamlineFade(camera.positionCartographic.height);
      material.uniforms.heightFade = fade;
      occluder.cameraPosition = camera.positionWC;
      const view = camera.frustum.computeCullingVolume(camera.positionWC, camera.directionWC, camera.upWC);
      let isAnyShown = false;
      for (const { primitive, sphere } of cells) {
        primitive.show =
          fade > 0 && occluder.isBoundingSphereVisible(sphere) && view.computeVisibility(sphere) !== Intersect.OUTSIDE;
        isAnyShown ||= primitive.show;
      }
      return isAnyShown;
    },
    tick(seconds: number): void {
      if (material && !paused) material.uniforms.phaseTime = seconds % 10_000;
    },
    setOptions,
    clear,
    isReady,
    getDiagnostics: () => ({
      mode: 'gpu-streamlines',
      displayHeightMeters: STREAMLINE_HEIGHT_M,
      ready: isReady(),
      pathCount: total(({ pathCount }) => pathCount),
      vertexCount: total(({ vertexCount }) => vertexCount),
      cellCount: cells.length,
      visibleCells: total(({ primitive }) => Number(primitive.show)),
      visibleVertexCount: total(({ primitive, vertexCount }) => (primitive.show ? vertexCount : 0)),
      heightFade: (material?.uniforms.heightFade ?? 0) as number,
      buildMs,
      error,
    }),
  };
}

function buildCell(paths: readonly Streamline[], appearance: PolylineMaterialAppearance) {
  const points: Cartesian3[] = [];
  const geometryInstances = paths.map(({ coordinates, seed }) => {
    const positions = coordinates.map(([lon, lat]) => Cartesian3.fromDegrees(lon, lat, STREAMLINE_HEIGHT_M));
    points.push(...positions);
    const vertexFormat = PolylineMaterialAppearance.VERTEX_FORMAT;
    const windSeed = new GeometryInstanceAttribute({
      componentDatatype: ComponentDatatype.FLOAT,
      componentsPerAttribute: 1,
      value: [seed],
    });
    return new GeometryInstance({
      geometry: new PolylineGeometry({ positions, width: 2.4, arcType: ArcType.NONE, vertexFormat }),
      attributes: { windSeed },
    });
  });
  return {
    primitive: new Primitive({
      geometryInstances,
      appearance,
      show: false,
      allowPicking: false,
      compressVertices: false,
    }),
    sphere: BoundingSphere.fromPoints(points),
    pathCount: paths.length,
    vertexCount: 4 * (points.length - paths.length),
  };
}
