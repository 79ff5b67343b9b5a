import {
  Cartesian3,
  Cartographic,
  Math as CesiumMath,
  Color,
  Ellipsoid,
  HeadingPitchRoll,
  type Model,
  PrimitiveCollection,
  Transforms,
} from '@cesium/engine';
import { radians } from '../../../../contract/geo.ts';
import type { LayerServices } from '../../../data/layerServices.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { applyAircraftModelTreatment } from '../../../overlay/sprites/aircraftRecession.ts';
import type { Aircraft } from '../fleet/aircraft.ts';
import type { FleetState } from '../fleet/fleetState.ts';
import type { ModelStore } from './aircraftModel.ts';
import type { FleetLook } from './fleetLook.ts';
import { allowsModels, chooseModels, MIN_MODEL_SIZE_PX, MODEL_RANGES } from './modelChoice.ts';
import { createModelFiles } from './modelFiles.ts';

/** From this height above a runway on, aircraft keep to the ground that is drawn. */
const FLARE_M = 60;
const MAX_IN_COCKPIT = 60;
const CAP_WARNING_PAUSE_MS = 5_000;
/** The models' noses point to -X. */
const HEADING_OFFSET_DEG = 180;

export interface FleetModelsOptions extends Pick<LayerServices, 'resolveAsset' | 'aircraftPresentation'> {
  state: FleetState;
  look: FleetLook;
  isCockpit: () => boolean;
  /** What isn't ground when heights are sampled. */
  notGround: () => readonly unknown[];
  /** An aircraft is about to get a model: the better its type is known, the truer that is. */
  onWanted: (aircraft: Aircraft) => void;
}

export type FleetModels = ReturnType<typeof createFleetModels>;

type Scene = GlobeViewer['scene'];

const orientation = new HeadingPitchRoll();
const place = new Cartographic();
const stand = new Cartesian3();

/** Gives the aircraft near the camera 3D models. Until one is ready, and wherever one is missing, the icon stays. */
export function createFleetModels({
  state,
  look,
  resolveAsset,
  aircraftPresentation,
  isCockpit,
  notGround,
  onWanted,
}: FleetModelsOptions) {
  const { rules, display, groundSnap } = state;
  const files = createModelFiles({ resolveAsset, now: state.now });
  const near: Aircraft[] = [];
  const wearers = new Set<Aircraft>();
  let store: ModelStore | null = null;
  let round = 0;
  let warnedAtMs = Number.NEGATIVE_INFINITY;

  const range = () => MODEL_RANGES[display.models3dMode];

  function choose({ camera }: Scene): void {
    const most = isCockpit() ? Math.min(MAX_IN_COCKPIT, range().most) : range().most;
    chooseModels(near, { camera, most, addM: range().addM, round, positionOf: iconPosition });
    if (near.length > most) warnOfCap(most);
  }

  function warnOfCap(most: number): void {
    if (Math.abs(state.now() - warnedAtMs) < CAP_WARNING_PAUSE_MS) return;
    warnedAtMs = state.now();
    const { name } = rules;
    console.warn(
      `[Data:${name}] ${near.length} planes in 3D range; capped at ${most} (${display.models3dMode}). On-screen planes are prioritized.`,
    );
  }

  function release(aircraft: Aircraft): void {
    // The icon is back in this very frame.
    if (aircraft.model.isRendering && aircraft.id !== state.trackedId) aircraft.billboard.show = true;
    aircraft.model.release();
    wearers.delete(aircraft);
  }

  /**
   * Where the middle of a model is. On the ground it stands on its wheels; on the way there it nears the ground that is
   * drawn, which may lie some metres off the known one. Null while it stands on unknown ground.
   */
  function standingPlace({ id, track, model }: Aircraft, position: Cartesian3): Cartesian3 | null {
    const { aboveRunwayM } = track;
    if (aboveRunwayM >= FLARE_M) return position;
    const groundM = groundSnap.heightFor(state.viewer!, id, position, notGround);
    if (groundM === null) return track.isOnGround ? null : position;
    Cartographic.fromCartesian(position, Ellipsoid.WGS84, place);
    const heightM = CesiumMath.lerp(groundM + aboveRunwayM, place.height, aboveRunwayM / FLARE_M);
    place.height = Math.max(heightM, groundM + model.bellyM);
    return Cartographic.toCartesian(place, Ellipsoid.WGS84, stand);
  }

  return Object.freeze({
    range,
    release,

    attach(viewer: GlobeViewer): void {
      const collection = viewer.scene.primitives.add(new PrimitiveCollection()) as PrimitiveCollection;
      collection.show = false;
      store = { files, collection };
    },
    detach(viewer: GlobeViewer): void {
      if (!viewer.isDestroyed() && store) viewer.scene.primitives.remove(store.collection);
      store = null;
      wearers.clear();
      near.length = 0;
    },
    setShown(shown: boolean): void {
      if (store) store.collection.show = shown;
      if (shown) files.giveNewChance();
    },
    releaseAll(): void {
      for (const aircraft of wearers) release(aircraft);
    },

    isRegimeActive: () => allowsModels(display.models3d, state.viewer),

    /** After each frame. */
    measure(): void {
      for (const { model } of wearers) model.measure();
    },

    /** Begins a tick: hands out models among the aircraft that were near in the last one. */
    beginRound(scene: Scene, isActive: boolean): void {
      round += 1;
      if (isActive && near.length > 0) choose(scene);
      near.length = 0;
      for (const aircraft of wearers) {
        if (aircraft.modelRound !== round && aircraft.id !== state.trackedId) release(aircraft);
      }
    },

    /** Notes an aircraft for the next round, and shows its model if it may have one. False leaves it to the icon. */
    draw(aircraft: Aircraft, position: Cartesian3, courseDeg: number, alpha: number): boolean {
      if (aircraft.distanceM > range().keepM || aircraftPresentation.isTr3b(aircraft.id)) return false;
      near.push(aircraft);
      if (aircraft.modelRound !== round) return false;
      const model = prepare(aircraft);
      const standing = model && standingPlace(aircraft, position);
      if (!standing) {
        aircraft.model.hide();
        return false;
      }
      placeModel(model, standing, courseDeg);
      model.minimumPixelSize = MIN_MODEL_SIZE_PX;
      model.scale = aircraft.model.spec!.scale;
      applyAircraftModelTreatment({
        model,
        baseColor: display.irBoost ? Color.WHITE : aircraft.color,
        alpha: display.irBoost ? 1 : alpha,
      });
      model.show = true;
      return true;
    },
    prepare,
    standingPlace,

    /** Between two ticks. */
    move(aircraft: Aircraft, position: Cartesian3): void {
      const model = aircraft.model.take(display.irBoost);
      const standing = model && standingPlace(aircraft, position);
      if (standing) placeModel(model, standing, aircraft.displayCourseDeg ?? 0);
    },
    files,
    getDiagnostics: () => ({
      shown: [...wearers].filter(({ model }) => model.isRendering).length,
      wanted: wearers.size,
      near: near.length,
      files: files.getDiagnostics(),
    }),
  });

  /** The aircraft's model, as soon as one can be shown. */
  function prepare(aircraft: Aircraft): Model | null {
    if (!store) return null;
    if (aircraft.model.want(look.modelOf(aircraft.record.klass), aircraft.id, store)) {
      wearers.add(aircraft);
      onWanted(aircraft);
    }
    return aircraft.model.take(display.irBoost);
  }
}

const iconPosition = ({ billboard }: Aircraft) => billboard.position;

export function placeModel(model: Model, position: Cartesian3, courseDeg: number): void {
  orientation.heading = radians(courseDeg + HEADING_OFFSET_DEG);
  Transforms.headingPitchRollToFixedFrame(position, orientation, Ellipsoid.WGS84, undefined, model.modelMatrix);
}
