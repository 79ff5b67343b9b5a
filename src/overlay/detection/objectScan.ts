import { AIRCRAFT_LAYERS } from '../../../contract/flights.ts';
import { attempt } from '../../lib/attempt.ts';
import { clamp } from '../../lib/clamp.ts';
import { getKeyholeFadeTuning, isKeyholeShaded, keyholeLabelAlphaFromGeometry } from '../keyhole.ts';
import type { DetectionStyle } from '../labels/detectionStyles.ts';
import { airLabelShareFloor, type LabelProfile, screenSideOf } from '../labels/labelDensity.ts';
import { nearFarScale, resolveTier } from '../labels/labelKit.ts';
import { isContactSonarActive, isContactSonarAvailable } from '../sonar/sonarActivity.ts';
import { createSonarSweepField } from '../sonar/sonarField.ts';
import type { OverlayFrameContext } from '../world/paintLanes.ts';
import { type Bracket, Brackets } from './brackets.ts';
import type { CalloutChoice } from './calloutChoice.ts';
import type { Sighting } from './callouts.ts';
import type { DetectableLayer, DetectableObject } from './detectableObject.ts';

const DETECTION_MAX_OBJECTS_PER_LAYER = 2600;
/** Every aircraft counts. */
const UNLIMITED_LAYERS = new Set<string>(AIRCRAFT_LAYERS);
/** Asking a layer with more objects costs more than drawing them, so it isn't asked in every frame. */
const MAX_ASKED_ALWAYS = 500;
const PRIORITY_BY_TYPE: Readonly<Record<string, number>> = { CAM: 50, VEH: 35, AIR: 30, SAT: 25, SEA: 25 };

export interface ScanSettings {
  readonly mode: LabelProfile;
  readonly style: DetectionStyle;
  /** Callouts are chosen anew in this frame, so every object competes. */
  readonly willSolve: boolean;
}

function detectionPriority({ tier, type }: DetectableObject): number {
  return tier === 'military' ? 120 : (PRIORITY_BY_TYPE[type ?? ''] ?? 10);
}

/** One pass over the objects of all layers: brackets for those in view, and their entry into the choice of callouts. */
export class ObjectScan {
  readonly brackets = new Brackets();
  counts = emptyCounts();
  /** A layer wasn't asked for this frame, and may have news. */
  mayBeLate = false;

  readonly #choice: CalloutChoice;
  readonly #sightings: Sighting[] = [];
  readonly #lastObjects = new Map<string, readonly DetectableObject[]>();
  #inViewCount = 0;

  constructor(choice: CalloutChoice) {
    this.#choice = choice;
  }

  run(layers: readonly DetectableLayer[], frame: OverlayFrameContext, settings: ScanSettings): void {
    this.clear();
    let sightingCount = 0;
    this.mayBeLate = false;
    for (const layer of layers) {
      const objects = this.#objectsOf(layer, settings);
      if (objects.length > 0) sightingCount = this.#scanLayer(layer.id, objects, frame, settings, sightingCount);
      this.counts.observationCount += objects.length;
    }
    this.brackets.choose(frame.width, frame.height, (bracket) => this.#countDrawn(bracket, frame.width));
    this.counts.bracketOpacityCounts.hidden = this.#inViewCount - this.counts.visibleCount;
  }

  clear(): void {
    this.brackets.clear();
    this.#inViewCount = 0;
    this.counts = emptyCounts();
  }

  #objectsOf(layer: DetectableLayer, { mode, willSolve }: ScanSettings): readonly DetectableObject[] {
    const last = this.#lastObjects.get(layer.id);
    if (!willSolve && last && last.length > MAX_ASKED_ALWAYS) {
      this.mayBeLate = true;
      return last;
    }
    const objects = collectDetectableObjects(layer, mode);
    this.#lastObjects.set(layer.id, objects);
    return objects;
  }

  #countDrawn({ x, opacity, isAircraft }: Bracket, width: number): void {
    const { counts } = this;
    counts.visibleCount += 1;
    counts.bracketOpacityCounts[opacity >= 1 ? 'full' : 'partial'] += 1;
    if (isAircraft) counts.aircraftBracketSectors[screenSideOf(x, width)] += 1;
  }

  /** Takes the number of sighting records in use, and returns the new one. */
  #scanLayer(
    layerId: string,
    objects: readonly DetectableObject[],
    { viewProjectionMatrix, lens, width, height, occluder, keyhole, cameraPosition, timestamp }: OverlayFrameContext,
    { mode, style, willSolve }: ScanSettings,
    usedSightings: number,
  ): number {
    const m = viewProjectionMatrix as unknown as Float64Array;
    const { counts } = this;
    const live = this.#choice.liveIn(layerId);
    const sonar = isContactSonarActive() ? createSonarSweepField(width, height, timestamp) : null;
    const airFloor = isContactSonarAvailable()
      ? 0
      : airLabelShareFloor('AIR', Number.MIN_VALUE, getKeyholeFadeTuning().outsideOpacity);
    const hasShade = isKeyholeShaded();
    let used = usedSightings;

    for (let index = 0; index < objects.length; index += 1) {
      const object = objects[index]!;
      const { position, skipLabel } = object;
      if (!position || !occluder.isPointVisible(position)) continue;
      const { x: px, y: py, z: pz } = position;
      const w = m[3]! * px + m[7]! * py + m[11]! * pz + m[15]!;
      if (!(w > 0)) continue;
      const right = (m[0]! * px + m[4]! * py + m[8]! * pz + m[12]!) / w;
      const up = (m[1]! * px + m[5]! * py + m[9]! * pz + m[13]!) / w;
      const half = 0.5 * lens.shrinkAt(right, up);
      const x = (0.5 + right * half) * width;
      const y = (0.5 - up * half) * height;

      const isAircraft = object.type === 'AIR';
      const isTransit = object.tier?.startsWith('transit_') === true;
      let halfWidth = mode !== 'DENSE' ? 16 : skipLabel ? 28 : 11;
      let halfHeight = mode !== 'DENSE' ? 10 : skipLabel ? 22 : 7;
      if (isAircraft) {
        const squared = (px - cameraPosition.x) ** 2 + (py - cameraPosition.y) ** 2 + (pz - cameraPosition.z) ** 2;
        const scale = nearFarScale(Math.sqrt(squared), 1000, 3, 8_000_000, 0.5);
        halfWidth = clamp((skipLabel ? 14 : 9) * scale, 7, 48);
        halfHeight = clamp((skipLabel ? 11 : 7) * scale, 5, 38);
      } else if (isTransit && object.bracketHalfWidth) {
        halfWidth = object.bracketHalfWidth;
        halfHeight = object.bracketHalfHeight ?? halfWidth;
      }
      if (x < -halfWidth || x > width + halfWidth || y < -halfHeight || y > height + halfHeight) continue;

      const inKeyhole = keyholeLabelAlphaFromGeometry(x, y, keyhole);
      const swept = sonar && !skipLabel ? sonar.at(x, y) : 1;
      const opacity = isAircraft && inKeyhole > 0 ? Math.max(inKeyhole, airFloor) : inKeyhole;
      const drawn = (hasShade ? opacity : Math.ceil(4 * opacity) / 4) * swept;
      const color = style.tiers[resolveTier(object)] ?? style.line;
      const sourceId = object.sourceId ?? object.id ?? counts.observationCount + index;
      const isLive = live?.has(sourceId) === true;
      this.#inViewCount += 1;
      if (drawn > 0) {
        const bracket = this.brackets.next();
        bracket.x = x;
        bracket.y = y;
        bracket.halfWidth = halfWidth;
        bracket.halfHeight = halfHeight;
        bracket.color = color;
        bracket.opacity = drawn;
        bracket.isNamed = isLive || skipLabel === true;
        bracket.isShaded = hasShade && inKeyhole < 1;
        // Of what the user chose, too.
        bracket.isRimmed = isTransit || skipLabel === true;
        bracket.isAircraft = isAircraft;
        if (skipLabel) {
          counts.protectedVisibleCount += 1;
          if (willSolve) this.#choice.keepClear(x - halfWidth, y - halfHeight, 2 * halfWidth, 2 * halfHeight);
        }
      }

      if (skipLabel || !(object.id || object.metric)) continue;
      const competes = willSolve && inKeyhole > 0;
      if (!isLive && !competes) continue;

      this.#sightings[used] ??= { cohortHash: 0, cohortSourceId: '' } as Sighting;
      const sighting = this.#sightings[used]!;
      used += 1;
      sighting.layerId = layerId;
      sighting.sourceId = sourceId;
      sighting.x = x;
      sighting.y = y;
      sighting.halfWidth = halfWidth;
      sighting.halfHeight = halfHeight;
      sighting.color = color;
      sighting.sonarFactor = (1 + swept) / 2;
      sighting.primary = object.id ?? '';
      sighting.micro = object.metric ?? '';
      sighting.cohortPriority = detectionPriority(object);
      sighting.cohortBand = opacity >= 0.999 ? 8 : Math.floor(opacity * 8);
      if (competes) this.#choice.enter(sighting);
      if (isLive) this.#choice.follow(sighting);
    }
    return used;
  }
}

/** A layer that throws adds nothing to the frame, and the others are drawn as usual. */
function collectDetectableObjects(layer: DetectableLayer, mode: LabelProfile): readonly DetectableObject[] {
  const maxCount = UNLIMITED_LAYERS.has(layer.id) ? Number.POSITIVE_INFINITY : DETECTION_MAX_OBJECTS_PER_LAYER;
  return attempt(() => layer.getDetectableObjects?.({ mode, maxCount, seed: 0 })) ?? [];
}

function emptyCounts() {
  return {
    observationCount: 0,
    visibleCount: 0,
    /** Brackets of selected subjects, whose own cards count against the budget. */
    protectedVisibleCount: 0,
    bracketOpacityCounts: { full: 0, partial: 0, hidden: 0 },
    aircraftBracketSectors: { left: 0, front: 0, right: 0 },
  };
}
