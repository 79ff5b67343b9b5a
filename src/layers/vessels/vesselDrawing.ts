import { type Billboard, BillboardCollection, BlendOption, Cartesian2, Cartesian3, Color } from '@cesium/engine';
import type { LayerServices } from '../../data/layerServices.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { keepBuffers } from '../../engine/spriteBuffers.ts';
import { WindowProjector } from '../../engine/windowProjector.ts';
import { directionOfCourse, screenRotationTowards } from '../../overlay/sprites/screenRotation.ts';
import type { SpriteFocusInput } from '../../overlay/sprites/spriteFocus.ts';
import { cameraHorizonOccluder, cameraPoseSignature } from '../../overlay/sprites/spritePass.ts';
import { ambientCardCapacityForViewport, vesselOverlayCard } from '../../overlay/world/vesselCards.ts';
import type { WorldOverlayEntry } from '../../overlay/worldOverlayEntry.ts';
import { CardPicker } from './cardPicker.ts';
import { buildSelectedVesselCard, buildVesselCard, labelPriority } from './vesselLabels.ts';
import { SHIP_ICON_PX, shipIcon, shipScale, vesselCourseDeg } from './vesselLook.ts';
import type { VesselRecord } from './vesselStore.ts';

export const AIS_LAYER_ID = 'ais-live-vessels';
/** Above the mean sea level. */
const AIS_SPRITE_HEIGHT_M = 3;
const SPRITE_KEY = 'ais';
const VISIBILITY_INTERVAL_MS = 800;
const FOCUS_INTERVAL_MS = 80;
const MIN_TURN_RAD = 0.002;

export interface VesselDrawingOptions extends Pick<LayerServices, 'overlay' | 'sprites' | 'focus' | 'geoid'> {
  maxLabels: number;
  /** A card was activated by keyboard. */
  onActivate(mmsi: string): void;
}

export interface VesselVisual {
  readonly record: VesselRecord;
  readonly billboard: Billboard;
  readonly position: Cartesian3;
  /** Where the ship points, as a vector of length 1. */
  readonly direction: Cartesian3;
  priority: number;
}

const windowPoint = new Cartesian2();
const tint = Color.WHITE.clone();

/** The arrows of all vessels, and the cards of a few. */
export class VesselDrawing {
  readonly #viewer: GlobeViewer;
  readonly #options: VesselDrawingOptions;
  readonly #billboards = keepBuffers(new BillboardCollection({ blendOption: BlendOption.TRANSLUCENT, show: false }));
  readonly #visuals = new Map<VesselRecord, VesselVisual>();
  readonly #projector = new WindowProjector();
  #selected: VesselRecord | null = null;
  #isGeoidReady = false;
  #poseSignature = '';
  #visibilityAt = Number.NEGATIVE_INFINITY;
  #focusAt = Number.NEGATIVE_INFINITY;
  #dimmedCount = 0;

  constructor(viewer: GlobeViewer, options: VesselDrawingOptions) {
    this.#viewer = viewer;
    this.#options = options;
    viewer.scene.primitives.add(this.#billboards);
    options.sprites.registerSpriteCollection(SPRITE_KEY, this.#billboards);
  }

  setVisible(visible: boolean): void {
    const { overlay, sprites } = this.#options;
    this.#billboards.show = visible;
    overlay.setVisible(AIS_LAYER_ID, visible);
    if (!visible) {
      overlay.clearSource(AIS_LAYER_ID);
      return;
    }
    sprites.restoreSpriteOrder(this.#viewer);
    this.updateVisibility(true);
  }

  getVisual(record: VesselRecord): VesselVisual {
    return this.#visuals.get(record)!;
  }

  /** It shows from the next visibility pass on. */
  add(record: VesselRecord): void {
    const billboard = this.#billboards.add({
      id: record,
      show: false,
      position: Cartesian3.ZERO,
      disableDepthTestDistance: Number.POSITIVE_INFINITY,
    });
    this.#visuals.set(record, {
      record,
      billboard,
      position: new Cartesian3(),
      direction: new Cartesian3(),
      priority: 0,
    });
    this.update(record);
  }

  update(record: VesselRecord): void {
    const visual = this.#visuals.get(record);
    if (!visual) return;
    const { billboard, position, direction } = visual;
    billboard.position = this.seaPosition(record.lat, record.lon, position);
    directionOfCourse(position, vesselCourseDeg(record), direction);
    visual.priority = labelPriority(record);
    billboard.scale = shipScale(record, record === this.#selected);
    const image = shipIcon(record, record === this.#selected);
    if (billboard.image !== image) billboard.image = image;
  }

  remove(record: VesselRecord): void {
    const { billboard } = this.getVisual(record);
    this.#options.focus.forgetSpriteFocus(billboard);
    this.#billboards.remove(billboard);
    this.#visuals.delete(record);
    if (record === this.#selected) this.#selected = null;
  }

  setSelected(record: VesselRecord | null): void {
    const before = this.#selected;
    this.#selected = record;
    if (before) this.update(before);
    if (record) this.update(record);
    this.updateVisibility(true);
  }

  seaPosition(lat: number, lon: number, result?: Cartesian3): Cartesian3 {
    const seaLevelM = this.#isGeoidReady ? this.#options.geoid.geoidHeight(lat, lon) : 0;
    return Cartesian3.fromDegrees(lon, lat, seaLevelM + AIS_SPRITE_HEIGHT_M, undefined, result);
  }

  /** Until the geoid has loaded, vessels float on the ellipsoid, up to 100 m off the sea. */
  async liftOntoGeoid(signal: AbortSignal): Promise<void> {
    if (this.#isGeoidReady) return;
    try {
      await this.#options.geoid.ensureGeoidReady();
    } catch {
      return;
    }
    if (signal.aborted) return;
    this.#isGeoidReady = true;
    for (const record of this.#visuals.keys()) this.update(record);
  }

  /** For every frame; it works only now and then. */
  updateVisibility(force = false): void {
    if (!this.#billboards.show) return;
    const { focus } = this.#options;
    const nowMs = focus.focusNowMs(performance.now());
    if (force || nowMs - this.#visibilityAt >= VISIBILITY_INTERVAL_MS) {
      this.#visibilityAt = nowMs;
      this.#showAndTurn(force);
    }
    const isFocusDue = force || nowMs - this.#focusAt >= FOCUS_INTERVAL_MS;
    if (isFocusDue && focus.focusPassIsNeeded(focus.getFocusTarget(), this.#dimmedCount)) {
      this.#focusAt = nowMs;
      this.#applyFocusDeemphasis(nowMs);
    }
  }

  destroy(): void {
    this.#options.sprites.unregisterSpriteCollection(SPRITE_KEY, this.#billboards);
    if (!this.#viewer.isDestroyed()) this.#viewer.scene.primitives.remove(this.#billboards);
  }

  #showAndTurn(force: boolean): void {
    const { camera, canvas } = this.#viewer;
    this.#projector.setView(this.#viewer);
    const signature = cameraPoseSignature(camera);
    const hasMoved = force || signature !== this.#poseSignature;
    this.#poseSignature = signature;
    const occluder = cameraHorizonOccluder(camera);
    // Each of the camera's getters checks whether it has moved: ask once, not for every ship.
    const { positionWC, directionWC, upWC, rightWC } = camera;
    const view = { positionWC, directionWC, upWC, rightWC };
    const picker = new CardPicker<VesselVisual>(canvas.clientWidth, canvas.clientHeight);

    for (const visual of this.#visuals.values()) {
      const { billboard, position, direction } = visual;
      billboard.show = occluder.isPointVisible(position);
      if (!billboard.show) continue;
      if (hasMoved) {
        const rotation = screenRotationTowards(view, position, direction, billboard.rotation);
        if (Math.abs(rotation - billboard.rotation) > MIN_TURN_RAD) billboard.rotation = rotation;
      }
      const point = this.#projector.project(position, windowPoint);
      if (point && visual.record !== this.#selected) picker.offer(visual, visual.priority, point);
    }
    this.#publishCards(picker);
  }

  #publishCards(picker: CardPicker<VesselVisual>): void {
    const { canvas } = this.#viewer;
    const { overlay, maxLabels } = this.#options;
    const selected = this.#selected ? this.getVisual(this.#selected) : undefined;
    const cards = selected ? [buildSelectedVesselCard(selected.record, selected.position)] : [];
    const taken = selected && this.#projector.project(selected.position, windowPoint);
    for (const { record, position } of picker.pick(maxLabels - cards.length, taken)) {
      cards.push(buildVesselCard(record, position));
    }
    const capacity = ambientCardCapacityForViewport(canvas.clientWidth, canvas.clientHeight, maxLabels);
    overlay.setEntries(
      AIS_LAYER_ID,
      cards.map((card) => this.#toEntry(card)),
      {
        cohortLimit: Math.max(1, capacity),
        collisionCapacity: capacity,
        moving: false,
      },
    );
  }

  #toEntry(card: WorldOverlayEntry): WorldOverlayEntry {
    return vesselOverlayCard({
      ...card,
      actionable: true,
      accessibilityLabel: `Focus vessel ${card.title}, MMSI ${card.id}`,
      activate: () => this.#options.onActivate(card.id),
    });
  }

  /** Dims the vessels that lie over the thing the user follows. */
  #applyFocusDeemphasis(nowMs: number): void {
    const { positionWC } = this.#viewer.camera;
    this.#projector.setView(this.#viewer);
    const { focus } = this.#options;
    const target = focus.getFocusTarget();
    const input: SpriteFocusInput = { screenPosition: null, cameraDistance: 0, nowMs, target };
    this.#dimmedCount = 0;
    for (const { billboard, position } of this.#visuals.values()) {
      input.screenPosition = billboard.show ? this.#projector.project(position, windowPoint) : null;
      input.cameraDistance = Cartesian3.distance(positionWC, position);
      input.spriteHalfWidthPx = (SHIP_ICON_PX * billboard.scale) / 2;
      const { factor, active, transitioning } = focus.advanceSpriteFocus(billboard, input);
      if (active || transitioning) this.#dimmedCount++;
      if (factor === billboard.color.alpha || !focus.focusAlphaNeedsWrite(billboard.color.alpha, factor)) continue;
      tint.alpha = factor;
      billboard.color = tint;
    }
  }
}
