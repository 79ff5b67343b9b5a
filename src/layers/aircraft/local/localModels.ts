import { Cartesian3, Color, PrimitiveCollection } from '@cesium/engine';
import type { LayerParams } from '../../../data/dataLayer.ts';
import type { LayerServices } from '../../../data/layerServices.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { applyAircraftModelTreatment } from '../../../overlay/sprites/aircraftRecession.ts';
import { cameraHorizonOccluder } from '../../../overlay/sprites/spritePass.ts';
import { placeModel } from '../drawing/fleetModels.ts';
import { allowsModels, chooseModels, MIN_MODEL_SIZE_PX, MODEL_RANGES } from '../drawing/modelChoice.ts';
import { createModelFiles } from '../drawing/modelFiles.ts';
import { modelOfClass } from '../drawing/modelSpecs.ts';
import { LOCAL_ADSB_COLOR, type LocalAircraft } from './localAircraft.ts';

const CHOICE_EVERY_MS = 80;

export interface LocalModelsOptions extends Pick<LayerServices, 'resolveAsset' | 'surface'> {
  viewer: GlobeViewer;
  fleet: ReadonlyMap<string, LocalAircraft>;
  /** Those of the Flights layer: both follow one setting. */
  displayParams: () => LayerParams | null;
  now: () => number;
}

/** 3D models for the aircraft near the camera. Until one is ready, and where its file is broken, the icon stays. */
export function createLocalAircraftModelSet({
  viewer,
  fleet,
  displayParams,
  resolveAsset,
  surface,
  now,
}: LocalModelsOptions) {
  const { primitives, camera } = viewer.scene;
  const collection = primitives.add(new PrimitiveCollection()) as PrimitiveCollection;
  const store = { collection, files: createModelFiles({ resolveAsset, now }) };
  const groundSnap = surface.groundSnap.createGroundSnap();
  const color = Color.fromCssColorString(LOCAL_ADSB_COLOR);
  const notGround = () => [collection, ...Array.from(fleet.values(), ({ entity }) => entity)];
  const near: LocalAircraft[] = [];
  let round = 0;
  let chosenAt = Number.NEGATIVE_INFINITY;

  const isEligible = ({ modelRound }: LocalAircraft) => modelRound === round;

  function choose(): void {
    const { models3d = true, models3dMode } = displayParams() ?? {};
    const { most, addM, keepM } = MODEL_RANGES[models3dMode === 'all' ? 'all' : 'proximity'];
    round += 1;
    if (allowsModels(models3d === true, viewer)) {
      for (const aircraft of fleet.values()) {
        aircraft.distanceM = Cartesian3.distance(aircraft.position, camera.positionWC);
        if (aircraft.distanceM <= keepM) near.push(aircraft);
      }
      chooseModels(near, { camera, most, addM, round, positionOf });
      near.length = 0;
    }
    for (const aircraft of fleet.values()) {
      if (isEligible(aircraft)) aircraft.model.want(modelOfClass(aircraft.klass), aircraft.id, store);
      else if (aircraft.model.isWanted) release(aircraft);
    }
  }

  /** False leaves it to the icon. */
  function draw(aircraft: LocalAircraft): boolean {
    const { id, position, modelPosition } = aircraft;
    const model = aircraft.model.take(false);
    if (!model) return false;
    if (aircraft.record.onGround) {
      const groundM = groundSnap.heightFor(viewer, id, position, notGround);
      if (groundM === null) return false;
      Cartesian3.fromDegrees(aircraft.lon, aircraft.lat, groundM + aircraft.model.bellyM, undefined, modelPosition);
    } else Cartesian3.clone(position, modelPosition);
    if (!cameraHorizonOccluder(camera).isPointVisible(modelPosition)) return false;
    placeModel(model, modelPosition, aircraft.courseDeg ?? 0);
    applyAircraftModelTreatment({ model, baseColor: color, alpha: 1 });
    model.minimumPixelSize = MIN_MODEL_SIZE_PX;
    model.show = true;
    return true;
  }

  function release(aircraft: LocalAircraft): void {
    aircraft.model.release();
    aircraft.modelOwnsVisual = false;
    groundSnap.forget(aircraft.id);
  }

  return Object.freeze({
    isEligible,
    release,
    frame(): void {
      if (Math.abs(now() - chosenAt) >= CHOICE_EVERY_MS) {
        chosenAt = now();
        choose();
      }
      for (const aircraft of fleet.values()) {
        aircraft.modelOwnsVisual = draw(aircraft);
        if (!aircraft.modelOwnsVisual) aircraft.model.hide();
      }
    },
    /** After each frame. */
    measure(): void {
      for (const { model } of fleet.values()) model.measure();
    },
    destroy(): void {
      if (!viewer.isDestroyed()) primitives.remove(collection);
    },
  });
}

const positionOf = ({ position }: LocalAircraft) => position;
