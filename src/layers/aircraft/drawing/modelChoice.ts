import { BoundingSphere, type Camera, Cartesian3, Intersect } from '@cesium/engine';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import type { AircraftModel } from './aircraftModel.ts';

/** Which aircraft get a 3D model. */

/** The camera height from which on there are only icons. */
const HIGHEST_CAMERA_M = 800_000;
export const MIN_MODEL_SIZE_PX = 24;

/** How many models there may be, how near an aircraft has to come for one, and how far it may then go. */
export const MODEL_RANGES = {
  proximity: { most: 150, addM: 150_000, keepM: 185_000 },
  all: { most: 350, addM: 400_000, keepM: 450_000 },
};

export function allowsModels(models3d: boolean, viewer: GlobeViewer | null): boolean {
  return models3d && (viewer?.camera.positionCartographic?.height ?? Number.POSITIVE_INFINITY) < HIGHEST_CAMERA_M;
}

export interface ModelCandidate {
  readonly model: AircraftModel;
  /** From the camera. */
  distanceM: number;
  modelRank: number;
  /** The last round in which it was chosen. */
  modelRound: number;
}

export interface ModelChoice<Candidate> {
  camera: Camera;
  most: number;
  addM: number;
  round: number;
  positionOf: (candidate: Candidate) => Cartesian3;
}

const sphere = new BoundingSphere(new Cartesian3(), 1);

/** Marks the chosen with the round: those in view first, of these those that have a model already, and the nearest. */
export function chooseModels<Candidate extends ModelCandidate>(
  near: Candidate[],
  { camera, most, addM, round, positionOf }: ModelChoice<Candidate>,
): void {
  const view = camera.frustum.computeCullingVolume(camera.positionWC, camera.directionWC, camera.upWC);
  for (const candidate of near) {
    Cartesian3.clone(positionOf(candidate), sphere.center);
    const isOnScreen = view.computeVisibility(sphere) !== Intersect.OUTSIDE;
    candidate.modelRank = (isOnScreen ? 0 : 2) + (candidate.model.isWanted ? 0 : 1);
  }
  near.sort(byRank);
  let left = most;
  for (const candidate of near) {
    if (left === 0) break;
    if (candidate.distanceM > addM && !candidate.model.isWanted) continue;
    candidate.modelRound = round;
    left -= 1;
  }
}

const byRank = (a: ModelCandidate, b: ModelCandidate) => a.modelRank - b.modelRank || a.distanceM - b.distanceM;
