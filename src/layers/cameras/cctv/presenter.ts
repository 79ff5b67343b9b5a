import { Listeners } from '../../../lib/listeners.ts';
import type { CctvParts, CctvRecord, CctvState } from './cctvState.ts';
import {
  CAL_BADGE_LABELS,
  deriveCalBadge,
  headingText,
  isHeadingEstimated,
  isVideoFeedType,
  sectorAreaKm2,
  viewContextKey,
} from './model/pose.ts';
import { coverageNeighborCount } from './scene/coverage.ts';

const THROTTLE_MS = 100;

export type CctvUiState = ReturnType<typeof buildUiState>;
export type CctvCameraState = ReturnType<typeof buildCameraState>;

/** A row of the panel's camera list. */
export interface CctvListEntry {
  readonly id: string;
  readonly name: string;
  readonly city: string;
  readonly feedType: string;
}

/** Tells panels and tools what the layer shows. */
export class Presenter {
  readonly #parts: CctvParts;
  readonly #listeners = new Listeners<CctvUiState>('[Data:CCTV] listener');
  #listed: { readonly records: readonly CctvRecord[]; readonly list: readonly CctvListEntry[] } | null = null;
  #lastThrottledAt = 0;

  constructor(parts: CctvParts) {
    this.#parts = parts;
  }

  getUIState(): CctvUiState {
    const { records } = this.#parts.state;
    if (this.#listed?.records !== records) this.#listed = { records, list: records.map(({ camera }) => camera) };
    return buildUiState(this.#parts, this.#listed.list);
  }

  /** The listener is called at once, and after every change. */
  subscribe(listener: (state: CctvUiState) => void): () => void {
    listener(this.getUIState());
    return this.#listeners.add(listener);
  }

  notifyListeners(): void {
    if (this.#listeners.size > 0) this.#listeners.publish(this.getUIState());
  }

  /** For changes that come in streams; those that follow too soon are dropped. */
  notifyListenersThrottled(): void {
    if (Date.now() - this.#lastThrottledAt < THROTTLE_MS) return;
    this.#lastThrottledAt = Date.now();
    this.notifyListeners();
  }

  clear(): void {
    this.#listeners.clear();
    this.#listed = null;
  }
}

function buildUiState(parts: CctvParts, cameraList: readonly CctvListEntry[]) {
  const { state } = parts;
  const { enabled, coverageMode, showProjection, calibrationMode, autoHop, autoHopSuspended, autoHopSec } = state;
  const { records, active } = state;
  let cameras: CctvCameraState[] | undefined;
  return {
    ...{ enabled, coverageMode, showProjection, calibrationMode, autoHop, autoHopSuspended, autoHopSec },
    /** It comes on, and shows nothing yet. */
    startingSinceMs: enabled ? null : state.startingSinceMs,
    showCoverage: coverageMode !== 'off',
    count: records.length,
    lastUpdate: state.lastUpdate,
    error: state.error,
    loading: parts.geometryQueue.loading,
    ambientCards: parts.cards.summary,
    activeCameraId: active?.camera.id ?? null,
    /** False while the active camera is only the first of the list. */
    activeCameraChosen: state.activeChosen,
    activeCamera: active && buildCameraState(parts, active),
    summary: buildSummaryText(state),
    /** The same list until the catalog changes. */
    cameraList,
    /** Built when first read: there are thousands, and most listeners want only the active one. */
    get cameras(): readonly CctvCameraState[] {
      cameras ??= records.map((record) => buildCameraState(parts, record));
      return cameras;
    },
  };
}

function buildCameraState({ state, source, projections, ground }: CctvParts, record: CctvRecord) {
  const { camera, calDirty, groundPriorM, groundResolveCount, groundMeshSampleRequestCount } = record;
  const { id, name, city, provider, feedType, credit, headingConfidence, poseSource, basePose, calibration } = camera;
  // The range as drawn: up to the first obstacle.
  const { lat, lon, headingDeg, pitchDeg, fovDeg, rangeM, mountHeightM } = ground.footprintPose(record);
  const health = state.healthById.get(id);
  const active = record === state.active;
  return {
    ...{ id, name, city, provider, feedType, credit, headingConfidence, poseSource, basePose, calibration },
    ...{ lat, lon, headingDeg, pitchDeg, fovDeg, rangeM, mountHeightM },
    ...{ active, calDirty, groundPriorM, groundResolveCount, groundMeshSampleRequestCount },
    headingEstimated: isHeadingEstimated(camera),
    elevationM: camera.absoluteHeightM,
    /** False again once the video has failed. */
    isVideo: isVideoFeedType(feedType) && projections.runtimeOf(record)?.video !== null,
    sourceKind: health?.sourceKind || camera.sourceKind,
    sourceStatus: health?.status ?? 'unknown',
    sourceMessage: health?.message ?? '',
    sourceLabel: health?.label || provider,
    intrinsics: { fovDeg, principalPoint: [0.5, 0.5] },
    extrinsics: { headingDeg, pitchDeg, rollDeg: 0, heightM: mountHeightM },
    anchor: { lat, lon, elevM: camera.groundElevationM, targetLatLon: null },
    calBadge: deriveCalBadge(camera),
    frameUrl: source.getFrameUrl(camera, active ? 10_000 : 60_000),
    mediaUrl: source.getMediaUrl(camera),
  };
}

function buildSummaryText({ active, records, healthById, showProjection, coverageMode, viewpoint }: CctvState): string {
  if (records.length === 0) return 'No cameras available in catalog.';
  if (!active) return `${records.length} CAMERAS STANDING BY · NO CAMERA SELECTED · CLICK A CAMERA TO ACTIVATE`;
  const { camera } = active;
  const neighbors = coverageNeighborCount(active, records);
  return [
    `${camera.city.toUpperCase()} CCTV`,
    camera.name.toUpperCase(),
    headingText(camera),
    `FOV ${Math.round(camera.fovDeg)}°`,
    `COVERAGE ${sectorAreaKm2(camera.rangeM, camera.fovDeg).toFixed(2)}km²`,
    neighbors > 0 ? `OVERLAP ${neighbors} cams` : 'ISOLATED VIEW',
    `PROJ ${showProjection ? 'MONITOR' : 'OFF'}`,
    ...(coverageMode === 'viewshed' ? ['VIEWSHED'] : []),
    `CAL ${CAL_BADGE_LABELS[deriveCalBadge(camera)]}`,
    `SRC ${(healthById.get(camera.id)?.sourceKind || camera.feedType).toUpperCase()}`,
    `${viewContextKey(viewpoint).split(':')[0]!.toUpperCase()} CONTEXT`,
  ].join(' · ');
}
