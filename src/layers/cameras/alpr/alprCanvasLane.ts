import { type Cartesian2, Cartesian3 } from '@cesium/engine';
import { destinationOf } from '../../../../contract/geo.ts';
import { shownTileset } from '../../../app/ground/meshFloor.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { clamp } from '../../../lib/clamp.ts';
import { keyholeLabelAlphaFromGeometry } from '../../../overlay/keyhole.ts';
import {
  type OverlayFrameContext,
  type PaintLaneHandle,
  registerWorldOverlayPaintLane,
} from '../../../overlay/world/worldOverlay.ts';
import { nearest } from '../nearest.ts';
import { ScreenProjector } from '../screenProjector.ts';
import {
  ALPR_ANCHOR_LIFT_M,
  ALPR_BADGE_PX,
  ALPR_BADGE_SCALE,
  ALPR_SELECTED_BADGE_PX,
  type AlprMarker,
  type MarkerSetting,
  usableAlprHeight,
} from './alprMarker.ts';

const ALPR_CANVAS_LIMIT = 64;
/** Scene height samples in one paint, and how many of them may go to checking anchors. */
const ALPR_ANCHOR_SAMPLES = 4;
const ALPR_SURFACE_CHECK_SAMPLES = 2;
/** The band round the floor in which a sampled surface is trusted. */
const ALPR_FLOOR_BELOW_M = 30;
const ALPR_FLOOR_ABOVE_M = 40;
const ALPR_WEDGE_LENGTH_M = 90;
const ALPR_WEDGE_HALF_ANGLE_DEG = 20;
const OFF_SCREEN_MARGIN_PX = 60;
const REPAINT_RETRY_MS = 250;
const REPAINT_WINDOW_MS = 15_000;

const WEDGE_STOPS = [0, 0.36, 0.72, 1];
const WEDGE = wedgeStyle('82, 212, 255', [0.34, 0.2, 0.09, 0.025], 0.76, 1.5);
const SELECTED_WEDGE = wedgeStyle('255, 100, 116', [0.8, 0.48, 0.22, 0.06], 0.98, 2.5);

interface Badge {
  readonly marker: AlprMarker;
  /** Of the last paint; a radius of 0 means not drawn. */
  x: number;
  y: number;
  radius: number;
  alpha: number;
}

/** Draws the nearest cameras on the overlay's canvas, each with a wedge that shows where it points. */
export class AlprCanvasLane {
  readonly #viewer: GlobeViewer;
  readonly #setting: MarkerSetting;
  readonly #lane: PaintLaneHandle;
  readonly #images: Readonly<Record<'normal' | 'selected' | 'brackets', HTMLImageElement>>;
  readonly #projector = new ScreenProjector();
  readonly #lastPose = { position: new Cartesian3(), direction: new Cartesian3() };
  #badges: Badge[] = [];
  #samplesLeft = 0;
  #repaintUntil = 0;
  #repaintTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(viewer: GlobeViewer, setting: MarkerSetting) {
    this.#viewer = viewer;
    this.#setting = setting;
    this.#lane = registerWorldOverlayPaintLane('selected', (frame) => this.#paint(frame), { id: 'alpr-cameras' });
    const load = (src: string) => Object.assign(new Image(), { onload: () => this.#lane.requestPaint(), src });
    const { normal, selected, brackets } = setting.images;
    this.#images = { normal: load(normal), selected: load(selected), brackets: load(brackets) };
  }

  /** Takes the selected camera and the nearest of those that have a direction. */
  sync(markers: readonly AlprMarker[]): void {
    const { positionWC } = this.#viewer.camera;
    const selected = markers.filter(({ isSelected }) => isSelected);
    const directed = markers.filter(({ record, isSelected }) => record.directionDeg !== null && !isSelected);
    const distanceOf = ({ groundPosition }: AlprMarker) => Cartesian3.distanceSquared(groundPosition, positionWC);
    const drawn = [...nearest(directed, ALPR_CANVAS_LIMIT - selected.length, distanceOf), ...selected];
    for (const { marker } of this.#badges)
      if (!drawn.includes(marker) && markers.includes(marker)) marker.setOnCanvas(false);
    this.#badges = drawn.map((marker) => ({ marker, x: 0, y: 0, radius: 0, alpha: 0 }));
    this.#repaintUntil = Date.now() + REPAINT_WINDOW_MS;
    this.#lane.setActive(drawn.length > 0);
    this.#lane.requestPaint();
  }

  /** The badge under a point of the canvas. */
  pick(point: Cartesian2): AlprMarker | undefined {
    const distanceOf = ({ x, y }: Badge) => Math.hypot(x - point.x, y - point.y);
    const hits = this.#badges.filter((badge) => distanceOf(badge) < badge.radius).reverse();
    return nearest(hits, 1, distanceOf)[0]?.marker;
  }

  destroy(): void {
    clearTimeout(this.#repaintTimer);
    for (const image of Object.values(this.#images)) image.onload = null;
    this.#lane.unregister();
  }

  #paint(frame: OverlayFrameContext): void {
    const { normal, selected, brackets } = this.#images;
    // Until the pictures are there, the billboards stand in.
    if (!normal.naturalWidth || !selected.naturalWidth || !brackets.naturalWidth) return;
    const { ctx } = frame;
    this.#projector.aim(this.#viewer);
    this.#samplesLeft = ALPR_ANCHOR_SAMPLES;
    let lacksAnchor = false;
    for (const badge of this.#badges) {
      const { marker } = badge;
      if (!marker.anchor) this.#findAnchor(marker);
      if (marker.setOnCanvas(true)) this.#viewer.scene.requestRender();
      badge.radius = 0;
      if (marker.anchor) this.#placeBadgeAndPaintWedge(badge, frame);
      else lacksAnchor = true;
    }
    // After all wedges, so that none covers a badge.
    for (const { marker, x, y, radius, alpha } of this.#badges) {
      if (radius === 0) continue;
      ctx.globalAlpha = alpha;
      ctx.drawImage(marker.isSelected ? selected : normal, x - radius, y - radius, 2 * radius, 2 * radius);
      if (marker.isSelected) ctx.drawImage(brackets, x - radius, y - radius, 2 * radius, 2 * radius);
    }
    if (!(this.#checkSurface() || lacksAnchor) || Date.now() > this.#repaintUntil) return;
    this.#repaintTimer ??= setTimeout(() => {
      this.#repaintTimer = undefined;
      this.#lane.requestPaint();
    }, REPAINT_RETRY_MS);
  }

  #placeBadgeAndPaintWedge(badge: Badge, { ctx, width, height, keyhole, cameraPosition }: OverlayFrameContext): void {
    const { anchor, isSelected } = badge.marker;
    const { position, wedge } = anchor!;
    const projector = this.#projector;
    if (!projector.horizon.isPointVisible(position) || !projector.project(position)) return;
    const { x, y } = projector;
    const alpha = keyholeLabelAlphaFromGeometry(x, y, keyhole);
    if (!(alpha > 0)) return;
    if (wedge && projector.project(wedge[0]!)) {
      const { x: leftX, y: leftY } = projector;
      ctx.globalAlpha = alpha;
      if (projector.project(wedge[1]!)) paintAlprWedge(ctx, x, y, leftX, leftY, projector.x, projector.y, isSelected);
    }
    if (Math.min(x, y, width - x, height - y) < -OFF_SCREEN_MARGIN_PX) return;
    const { near, nearValue, far, farValue } = ALPR_BADGE_SCALE;
    const way = clamp((Cartesian3.distance(cameraPosition, position) - near) / (far - near), 0, 1);
    badge.x = x;
    badge.y = y;
    badge.alpha = alpha;
    badge.radius =
      ((isSelected ? ALPR_SELECTED_BADGE_PX : ALPR_BADGE_PX) * (nearValue + way * (farValue - nearValue))) / 2;
  }

  #findAnchor(marker: AlprMarker): void {
    const { floorM } = marker;
    if (floorM === null && this.#samplesLeft-- <= 0) return;
    const groundM = floorM ?? marker.sampleSceneHeight() ?? marker.terrainHeight();
    if (groundM !== null) this.#setAnchor(marker, groundM + ALPR_ANCHOR_LIFT_M);
  }

  #setAnchor(marker: AlprMarker, heightM: number): void {
    const { latitude, longitude, directionDeg } = marker.record;
    const corner = (turnDeg: number) => {
      const { lat, lon } = destinationOf(latitude, longitude, directionDeg! + turnDeg, ALPR_WEDGE_LENGTH_M);
      const floorM = usableAlprHeight(this.#setting.cachedFloor(lat, lon));
      return Cartesian3.fromDegrees(lon, lat, floorM === null ? heightM : floorM + ALPR_ANCHOR_LIFT_M);
    };
    const wedge = directionDeg === null ? null : [-ALPR_WEDGE_HALF_ANGLE_DEG, ALPR_WEDGE_HALF_ANGLE_DEG].map(corner);
    marker.anchor = { position: marker.positionAt(heightM), heightM, wedge };
  }

  /** While all is still, moves a few anchors onto the surface that is drawn. Returns whether work is left. */
  #checkSurface(): boolean {
    const { camera, scene } = this.#viewer;
    const last = this.#lastPose;
    const isStill =
      Cartesian3.distance(last.position, camera.positionWC) <= 0.05 &&
      Cartesian3.equalsEpsilon(last.direction, camera.directionWC, 0, 1e-6);
    camera.positionWC.clone(last.position);
    camera.directionWC.clone(last.direction);
    if (!scene.sampleHeightSupported) return false;
    const isLoaded = (scene.globe?.show ? scene.globe : shownTileset(scene))?.tilesLoaded ?? true;
    let samples = isStill && isLoaded ? Math.min(this.#samplesLeft, ALPR_SURFACE_CHECK_SAMPLES) : 0;
    let hasMoved = false;
    for (const { marker } of this.#badges) {
      if (!marker.anchor || marker.isAnchorChecked) continue;
      if (samples-- <= 0) return true;
      marker.isAnchorChecked = true;
      const surfaceM = marker.sampleSceneHeight();
      if (surfaceM === null) continue;
      const aboveFloorM = surfaceM - (marker.floorM ?? surfaceM);
      const isTrusted = aboveFloorM >= -ALPR_FLOOR_BELOW_M && aboveFloorM <= ALPR_FLOOR_ABOVE_M;
      if (!isTrusted || Math.abs(surfaceM + ALPR_ANCHOR_LIFT_M - marker.anchor.heightM) <= 1) continue;
      this.#setAnchor(marker, surfaceM + ALPR_ANCHOR_LIFT_M);
      hasMoved = true;
    }
    return hasMoved;
  }
}

function wedgeStyle(rgb: string, fillAlphas: number[], sideAlpha: number, sideWidth: number) {
  return { fills: fillAlphas.map((alpha) => `rgba(${rgb}, ${alpha})`), side: `rgba(${rgb}, ${sideAlpha})`, sideWidth };
}

/** Fades towards its far edge, which has no line: the wedge shows a direction, not a measured reach. */
function paintAlprWedge(
  ctx: CanvasRenderingContext2D,
  x: number,
  y: number,
  leftX: number,
  leftY: number,
  rightX: number,
  rightY: number,
  isSelected: boolean,
): void {
  const { fills, side, sideWidth } = isSelected ? SELECTED_WEDGE : WEDGE;
  const gradient = ctx.createLinearGradient(x, y, (leftX + rightX) / 2, (leftY + rightY) / 2);
  for (let stop = 0; stop < fills.length; stop++) gradient.addColorStop(WEDGE_STOPS[stop]!, fills[stop]!);
  ctx.beginPath();
  ctx.moveTo(leftX, leftY);
  ctx.lineTo(x, y);
  ctx.lineTo(rightX, rightY);
  ctx.fillStyle = gradient;
  ctx.fill();
  ctx.strokeStyle = side;
  ctx.lineWidth = sideWidth;
  ctx.lineJoin = 'round';
  ctx.stroke();
}
