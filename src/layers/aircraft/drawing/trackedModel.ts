import { Cartesian3, Color, Matrix4, type PerspectiveFrustum } from '@cesium/engine';
import type { LayerServices } from '../../../data/layerServices.ts';
import { applyAircraftModelTreatment } from '../../../overlay/sprites/aircraftRecession.ts';
import { type FleetState, trackedAircraft } from '../fleet/fleetState.ts';
import type { TrackedModelView, TrackedMotion } from '../motion/trackedMotion.ts';
import type { FleetLook } from './fleetLook.ts';
import { type FleetModels, placeModel } from './fleetModels.ts';
import { MAX_MODEL_FAILURES } from './modelFiles.ts';
import type { ModelSpec } from './modelSpecs.ts';

/** The camera height below which the followed aircraft is a model; once it is one, it stays so a little higher up. */
const MODEL_BELOW_M = 150_000;
const LATCH = 1.15;
const MINIMUM_SIZE_PX = 40;
const MAXIMUM_SIZE_PX = 200;

export interface TrackedModelOptions extends Pick<LayerServices, 'camera' | 'aircraftPresentation'> {
  state: FleetState;
  look: FleetLook;
  models: FleetModels;
  isCockpit: () => boolean;
  getMotion: () => TrackedMotion;
}

export type TrackedModel = ReturnType<typeof createTrackedModel>;

/** The 3D model of the followed aircraft. It takes over the one that the aircraft had in the fleet. */
export function createTrackedModel({
  state,
  look,
  models,
  isCockpit,
  getMotion,
  camera: { trackedModelScaleForPixelCap },
  aircraftPresentation,
}: TrackedModelOptions) {
  const { display, rules } = state;
  let isNear = false;
  let hasGivenUp = false;

  const view: { -readonly [Key in keyof TrackedModelView]: TrackedModelView[Key] } = {
    baseScale: 1,
    nativeRadiusM: 1,
    radiusM: 1,
    center: new Cartesian3(),
    visualCenter: new Cartesian3(),
    trailAnchor: new Cartesian3(),
  };

  function isRegimeActive(): boolean {
    const heightM = state.viewer?.camera.positionCartographic?.height ?? Number.POSITIVE_INFINITY;
    const mayBeModel =
      state.trackedId !== null && display.models3d && !isCockpit() && !aircraftPresentation.isTr3b(state.trackedId);
    isNear = mayBeModel && heightM < MODEL_BELOW_M * (isNear ? LATCH : 1);
    return isNear;
  }

  function update(): void {
    const aircraft = trackedAircraft(state);
    const scene = state.viewer?.scene;
    if (!aircraft || !scene) return;
    const path = isRegimeActive() ? getMotion().trackedPath() : null;
    const model = path && models.prepare(aircraft);
    const standing = model && models.standingPlace(aircraft, path);
    if (!standing) {
      aircraft.model.hide();
      if (path && !model) noteFailure(look.modelOf(aircraft.record.klass).url);
      return;
    }
    placeModel(model, standing, getMotion().trackedDisplayCourse());
    const spec = aircraft.model.spec!;
    model.minimumPixelSize = MINIMUM_SIZE_PX;
    model.scale = trackedModelScaleForPixelCap({
      baseScale: spec.scale,
      nativeRadiusM: spec.nativeRadiusM,
      rangeM: Cartesian3.distance(scene.camera.positionWC, standing),
      viewportHeightPx: scene.canvas.clientHeight,
      fovyRad: (scene.camera.frustum as PerspectiveFrustum).fovy ?? 1,
      maximumPixelSize: MAXIMUM_SIZE_PX,
    });
    applyAircraftModelTreatment({ model, baseColor: display.irBoost ? Color.WHITE : look.trackedColor, alpha: 1 });
    model.show = true;
    measure(model.modelMatrix, aircraft.model.drawnScale, spec);
  }

  /** A new choice gives a file that failed another chance; until then there is only an icon. */
  function noteFailure(url: string): void {
    if (hasGivenUp || !models.files.hasGivenUp(url)) return;
    hasGivenUp = true;
    console.warn(
      `[Data:${rules.name}] tracked 3D model gave up after ${MAX_MODEL_FAILURES} failed loads of ${url} — this contact stays 2D until another is selected`,
    );
  }

  function measure(matrix: Matrix4, scale: number, { scale: baseScale, nativeRadiusM, trailAnchor }: ModelSpec): void {
    view.baseScale = baseScale;
    view.nativeRadiusM = nativeRadiusM;
    view.radiusM = nativeRadiusM * scale;
    Matrix4.getTranslation(matrix, view.center);
    Cartesian3.clone(view.center, view.visualCenter);
    // The engine turns a model's X, Y and Z into its own Y, Z and X.
    const { x, y, z } = trailAnchor;
    Cartesian3.fromElements(z * scale, x * scale, y * scale, view.trailAnchor);
    Matrix4.multiplyByPoint(matrix, view.trailAnchor, view.trailAnchor);
  }

  return Object.freeze({
    update,
    /** Null while the icon shows the aircraft. */
    getView: (): TrackedModelView | null => (trackedAircraft(state)?.model.isRendering ? view : null),
    /** For a new choice. */
    reset(): void {
      isNear = false;
      hasGivenUp = false;
      models.files.giveNewChance();
    },
  });
}
