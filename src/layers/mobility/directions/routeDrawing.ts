import {
  BlendOption,
  Cartesian3,
  ClassificationType,
  Color,
  HeightReference,
  type MaterialProperty,
  type PointPrimitive,
  PointPrimitiveCollection,
} from '@cesium/engine';
import type { LatLon } from '../../../../contract/geo.ts';
import type { LayerServices } from '../../../data/layerServices.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { positionsOf } from '../../../engine/inDegrees.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import { ensureFlowFabricRegistered, FlowMaterialProperty } from '../../../overlay/annotations/flowMaterial.ts';
import { globeHeightM, isFlatGlobe } from '../ground.ts';
import { SINGLE_CARD, selectedCard } from '../selectedCard.ts';
import type { RouteEnd } from './directionsRow.ts';
import type { RouteRecord } from './routeSource.ts';
import { directionsStepCardText } from './routeTexts.ts';

const DIRECTIONS_STEP_SOURCE = 'directions-step';
export const STEP_ID_PREFIX = 'directions:step:';
const ROUTE_COLOR = '#39d0ff';
const END_COLORS = { a: '#5dff9f', b: '#ff6b6b' };
const ROUTE_STEP_SIZE = 8;
const ROUTE_STEP_SIZE_SELECTED = 13;
const ROUTE_FLOOR_RETRY_LIMIT_MS = 90_000;

export type RouteDrawingServices = Pick<LayerServices, 'credits' | 'overlay' | 'render' | 'sprites' | 'surface'>;

/** Null takes the marker away. */
export function drawMarker({ entities }: GlobeViewer, end: RouteEnd, place: LatLon | null): void {
  const letter = end.toUpperCase();
  const id = `directions:marker:${letter}`;
  entities.removeById(id);
  if (!place) return;
  entities.add({
    id,
    position: Cartesian3.fromDegrees(place.lon, place.lat),
    // One picture for dot and letter: a label on the ground keeps its first height, which on high land is far below.
    billboard: {
      image: markerImage(letter, END_COLORS[end]),
      scale: 0.5,
      heightReference: HeightReference.CLAMP_TO_GROUND,
      disableDepthTestDistance: Number.POSITIVE_INFINITY,
    },
  });
}

/** One route on the globe: its line, a point for each turn, and the card of the selected turn. */
export class RouteDrawing {
  readonly #viewer: GlobeViewer;
  readonly #route: RouteRecord;
  readonly #services: RouteDrawingServices;
  readonly #lifetime = new Lifetime();
  /** By the step's index. The first and the last step have none: they are A and B. */
  readonly #points = new Map<number, PointPrimitive>();
  #selected: number | null = null;
  #retryTimer: number | null = null;

  constructor(viewer: GlobeViewer, route: RouteRecord, services: RouteDrawingServices) {
    this.#viewer = viewer;
    this.#route = route;
    this.#services = services;
    const { credits, overlay, render, sprites } = services;

    ensureFlowFabricRegistered();
    const line = viewer.entities.add({
      id: 'directions:route',
      polyline: {
        positions: positionsOf(route.geometry),
        width: 9,
        material: new FlowMaterialProperty(ROUTE_COLOR) as MaterialProperty,
        clampToGround: true,
        classificationType: ClassificationType.BOTH,
      },
    });
    const points = new PointPrimitiveCollection({ blendOption: BlendOption.TRANSLUCENT });
    for (let index = 1; index < route.steps.length - 1; index++) {
      const point = points.add({
        id: STEP_ID_PREFIX + index,
        show: false,
        pixelSize: ROUTE_STEP_SIZE,
        color: Color.WHITE.withAlpha(0.95),
        outlineColor: Color.fromCssColorString(ROUTE_COLOR),
        outlineWidth: 2,
        disableDepthTestDistance: Number.POSITIVE_INFINITY,
      });
      this.#points.set(index, point);
    }
    viewer.scene.primitives.add(points);
    sprites.registerSpriteCollection('directions', points);
    sprites.restoreSpriteOrder(viewer);
    credits.showOsmCredit(viewer, 'directions');
    // The line's dashes run.
    render.holdContinuousRender('directions');
    this.#lifetime.add(() => {
      render.releaseContinuousRender('directions');
      credits.hideOsmCredit(viewer, 'directions');
      overlay.clearSource(DIRECTIONS_STEP_SOURCE);
      sprites.unregisterSpriteCollection('directions', points);
      viewer.scene.primitives.remove(points);
      viewer.entities.remove(line);
    });
    this.#lifetime.listen(globalThis.window, 'zlm:map-stack-changed', () => this.#anchorStepPoints());
    this.#anchorStepPoints();
  }

  /** The card appears as soon as the ground under the step is known. Returns the step that is selected now. */
  selectStep(index: number | null): number | null {
    this.#selected = index !== null && this.#route.steps[index] ? index : null;
    for (const [step, point] of this.#points) {
      point.pixelSize = step === this.#selected ? ROUTE_STEP_SIZE_SELECTED : ROUTE_STEP_SIZE;
    }
    this.#showCard();
    return this.#selected;
  }

  destroy(): void {
    this.#lifetime.destroy();
  }

  #anchorStepPoints(attempt = 0, elapsedMs = 0): void {
    this.#lifetime.cancelTimeout(this.#retryTimer);
    const cold = this.#route.steps.filter((step, index) => {
      const [position, point] = [this.#positionOf(step), this.#points.get(index)];
      if (point) point.show = position !== null;
      if (point && position) point.position = position;
      return this.#floorAt(step) === null;
    });
    this.#showCard();
    if (cold.length === 0 || elapsedMs >= ROUTE_FLOOR_RETRY_LIMIT_MS) return;
    this.#services.surface.groundFloor.warmGroundFloor(cold);
    const delayMs = attempt < 5 ? 400 : 2_000;
    this.#retryTimer = this.#lifetime.timeout(() => this.#anchorStepPoints(attempt + 1, elapsedMs + delayMs), delayMs);
  }

  #showCard(): void {
    const { overlay } = this.#services;
    const { steps } = this.#route;
    const index = this.#selected;
    const position = index === null ? null : this.#positionOf(steps[index]!);
    if (index === null || !position) {
      overlay.clearSource(DIRECTIONS_STEP_SOURCE);
      return;
    }
    const card = selectedCard(`directions-step-${index}`, position, directionsStepCardText(steps, index), ROUTE_COLOR);
    overlay.setEntries(DIRECTIONS_STEP_SOURCE, [card], SINGLE_CARD);
  }

  /** Until the floor has come, the terrain that is drawn stands in for it. */
  #positionOf(step: LatLon): Cartesian3 | null {
    const { lat, lon } = step;
    const groundM = this.#floorAt(step) ?? globeHeightM(this.#viewer.scene, lat, lon);
    const { GROUND_FLOOR_LIFT_M } = this.#services.surface.groundFloor;
    return groundM === null ? null : Cartesian3.fromDegrees(lon, lat, groundM + GROUND_FLOOR_LIFT_M);
  }

  #floorAt({ lat, lon }: LatLon): number | null {
    return isFlatGlobe(this.#viewer.scene) ? 0 : this.#services.surface.groundFloor.cachedGroundFloor(lat, lon);
  }
}

/** A dot in the middle and the letter above it, at twice their size on the screen. */
function markerImage(letter: string, color: string): HTMLCanvasElement {
  const canvas = Object.assign(document.createElement('canvas'), { width: 40, height: 120 });
  const context = Object.assign(canvas.getContext('2d')!, {
    font: 'bold 26px "JetBrains Mono", "SF Mono", monospace',
    textAlign: 'center',
    textBaseline: 'middle',
    lineJoin: 'round',
    lineWidth: 7,
    fillStyle: color,
  });
  context.arc(20, 60, 14, 0, 2 * Math.PI);
  context.stroke();
  context.fill();
  context.fillStyle = 'white';
  context.strokeText(letter, 20, 20);
  context.fillText(letter, 20, 20);
  return canvas;
}
