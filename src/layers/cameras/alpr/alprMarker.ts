import {
  type Billboard,
  type BillboardCollection,
  Cartesian3,
  Cartographic,
  Color,
  HeightReference,
  NearFarScalar,
  type Scene,
} from '@cesium/engine';
import { attempt } from '../../../lib/attempt.ts';
import type { TrackedEntity, TrackedLabelModel } from '../../../overlay/selection/trackedEntity.ts';
import { type AlprCamera, alprCameraDetails, alprCameraTitle } from './alprCamera.ts';

export const ALPR_CAMERA_COLOR = '#52d4ff';
const ALPR_SELECTED_COLOR = '#ff6474';
export const ALPR_BADGE_PX = 38;
export const ALPR_SELECTED_BADGE_PX = 60;
export const ALPR_ANCHOR_LIFT_M = 1.5;
export const ALPR_BADGE_SCALE = new NearFarScalar(500, 1.15, 40_000, 0.45);
/** Can't be seen, but still be clicked. */
const UNSEEN = Color.WHITE.withAlpha(0.01);

/** Addresses of the marker pictures. */
type MarkerImages = Readonly<Record<'normal' | 'selected' | 'brackets', string>>;

export interface MarkerSetting {
  readonly scene: Scene;
  readonly billboards: BillboardCollection;
  readonly images: MarkerImages;
  /** Who the data comes from, for the card. */
  readonly origin: string;
  cachedFloor(lat: number, lon: number): number | null;
}

export const usableAlprHeight = (heightM: number | null | undefined) =>
  heightM != null && heightM >= -500 && heightM <= 10_000 ? heightM : null;

/** One camera on the globe: a billboard, unless the canvas lane draws it. Also what the selection store holds. */
export class AlprMarker implements TrackedEntity {
  readonly record: AlprCamera;
  readonly zlmTrackedId: string;
  /** Written by the selection store. */
  __zlmContextId?: string;
  /** Where the canvas lane draws it, once known. */
  anchor: { readonly position: Cartesian3; readonly heightM: number; readonly wedge: Cartesian3[] | null } | null =
    null;
  /** The anchor has been compared with the surface that is drawn. */
  isAnchorChecked = false;
  /** Where the card points while the lane has no anchor. */
  cardPosition: Cartesian3 | null = null;
  /** On the floor; on the ellipsoid while the floor is unknown. */
  groundPosition = Cartesian3.ZERO;
  isClamped = true;
  readonly #setting: MarkerSetting;
  readonly #billboard: Billboard;
  #selectedAt: number | null = null;
  #isOnCanvas = false;

  constructor(record: AlprCamera, setting: MarkerSetting) {
    this.record = record;
    this.zlmTrackedId = record.id;
    this.#setting = setting;
    const position = this.positionAt(0);
    this.#billboard = setting.billboards.add({
      id: record.id,
      position,
      disableDepthTestDistance: Number.POSITIVE_INFINITY,
    });
    this.setSelected(false);
    this.placeOnFloor();
  }

  get isSelected(): boolean {
    return this.#selectedAt !== null;
  }

  get floorM(): number | null {
    return usableAlprHeight(this.#setting.cachedFloor(this.record.latitude, this.record.longitude));
  }

  get zlmLabelModel(): TrackedLabelModel {
    return {
      title: alprCameraTitle(this.record),
      details: alprCameraDetails(this.record, this.#setting.origin),
      accent: this.isSelected ? ALPR_SELECTED_COLOR : ALPR_CAMERA_COLOR,
      cardStyle: 'tactical',
      selected: true,
      leaderStyle: 'elbow',
      leaderAnimationMs: 440,
      leaderAnimationStartedAt: this.#selectedAt ?? 0,
      leaderDrawRatio: 0.68,
      anchorRadiusPx: ALPR_SELECTED_BADGE_PX / 2,
      anchorRadiusScale: null,
    };
  }

  zlmDisplayPosition(): Cartesian3 | null {
    return this.anchor?.position ?? this.cardPosition;
  }

  positionAt(heightM: number): Cartesian3 {
    return Cartesian3.fromDegrees(this.record.longitude, this.record.latitude, heightM);
  }

  setSelected(selected: boolean): void {
    const { images } = this.#setting;
    const size = selected ? ALPR_SELECTED_BADGE_PX : ALPR_BADGE_PX;
    this.#selectedAt = selected ? performance.now() : null;
    Object.assign(this.#billboard, { image: selected ? images.selected : images.normal, width: size, height: size });
  }

  /** Clings to the ground until its floor is known. */
  placeOnFloor(): void {
    const { floorM } = this;
    this.isClamped = floorM === null;
    this.groundPosition = this.positionAt(floorM === null ? 0 : floorM + ALPR_ANCHOR_LIFT_M);
    if (!this.#isOnCanvas) this.#showBillboard();
  }

  /** Returns whether the globe needs a new frame for it. */
  setOnCanvas(onCanvas: boolean): boolean {
    const position = onCanvas ? this.anchor?.position : undefined;
    if (position ? this.#isOnCanvas && position.equals(this.#billboard.position) : !this.#isOnCanvas) return false;
    this.#isOnCanvas = position !== undefined;
    if (position) Object.assign(this.#billboard, { heightReference: HeightReference.NONE, position, color: UNSEEN });
    else this.#showBillboard();
    return true;
  }

  /** The height of what is drawn here. Costs a small render pass. */
  sampleSceneHeight(): number | null {
    const { scene, billboards } = this.#setting;
    if (!scene.sampleHeightSupported) return null;
    return usableAlprHeight(attempt(() => scene.sampleHeight(this.#place(), [billboards])));
  }

  terrainHeight(): number | null {
    const { globe } = this.#setting.scene;
    return globe?.show ? usableAlprHeight(globe.getHeight(this.#place())) : null;
  }

  remove(): void {
    this.#setting.billboards.remove(this.#billboard);
  }

  #place(): Cartographic {
    return Cartographic.fromDegrees(this.record.longitude, this.record.latitude);
  }

  #showBillboard(): void {
    Object.assign(this.#billboard, {
      position: this.groundPosition,
      heightReference: this.isClamped ? HeightReference.CLAMP_TO_GROUND : HeightReference.NONE,
      scaleByDistance: ALPR_BADGE_SCALE,
      color: Color.WHITE,
    });
  }
}
