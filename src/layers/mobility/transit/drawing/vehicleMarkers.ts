import {
  type Billboard,
  BillboardCollection,
  BlendOption,
  BoundingSphere,
  Cartesian3,
  Intersect,
} from '@cesium/engine';
import type { LayerServices } from '../../../../data/layerServices.ts';
import type { GlobeViewer } from '../../../../engine/globeViewer.ts';
import type { Lifetime } from '../../../../lib/lifetime.ts';
import { projectedHeadingAngle, screenRotationForCourse } from '../../../../overlay/sprites/screenRotation.ts';
import { cameraHorizonOccluder, cameraPoseSignature } from '../../../../overlay/sprites/spritePass.ts';
import type { StyleClass } from '../../visualStyle.ts';
import type { Clocks, TransitVehicle } from '../transitVehicle.ts';
import { pointsBetween, type TransitHeights } from './transitHeights.ts';
import { type TransitIcon, transitIcon } from './transitIcons.ts';

const ROTATION_PASS_MS = 200;
const ROTATION_REFRESH_M = 10;
const MAX_HEIGHT_REFRESHES_PER_FRAME = 64;

export interface VehicleMarker {
  readonly vehicle: TransitVehicle;
  /** One object for life, so that cards and brackets follow it. */
  readonly position: Cartesian3;
  /** Null while the vehicle is out of view, or the ground under it unknown. */
  billboard: Billboard | null;
  collection: BillboardCollection | null;
  icon: TransitIcon;
  /** The last height that was known. It has to do where the ground is still unknown. */
  heightM: number | null;
  /** The shown stretch, laid on the ground. It is known by its fixes' times, which outlast a renumbering. */
  path: readonly Cartesian3[] | null;
  pathFromT: number;
  pathToT: number;
  wakeTimer: number | null;
  rotationCourse: number;
  readonly rotationPosition: Cartesian3;
}

export interface VehicleMarkersOptions extends Pick<LayerServices, 'render' | 'sprites'> {
  viewer: GlobeViewer;
  heights: TransitHeights;
  clocks: Clocks;
  on: Lifetime;
}

const sphere = new BoundingSphere(new Cartesian3(), 5);

/**
 * The vehicles' icons. Only those that move cost anything in a frame: they have a collection of their own, so that
 * the others' buffers aren't uploaded again, and those sleep on a timer until their next motion.
 */
export class VehicleMarkers {
  readonly all = new Map<string, VehicleMarker>();
  readonly visible = new Set<VehicleMarker>();
  readonly stationary: BillboardCollection;
  readonly animated: BillboardCollection;
  /** Rises whenever the shown markers, or their looks, change. */
  revision = 0;
  readonly #options: VehicleMarkersOptions;
  readonly #moving = new Set<VehicleMarker>();
  readonly #heightDirty = new Set<VehicleMarker>();
  #selected: VehicleMarker | null = null;
  #styleClass: StyleClass = 'normal';
  #isHolding = false;
  #rotationAt = Number.NEGATIVE_INFINITY;
  #rotationPose = '';

  constructor(options: VehicleMarkersOptions) {
    this.#options = options;
    const { viewer, sprites, render, on } = options;
    const addCollection = (id: string) => {
      const collection = new BillboardCollection({ blendOption: BlendOption.TRANSLUCENT });
      viewer.scene.primitives.add(collection);
      sprites.registerSpriteCollection(id, collection);
      on.add(() => {
        sprites.unregisterSpriteCollection(id, collection);
        viewer.scene.primitives.remove(collection);
      });
      return collection;
    };
    this.stationary = addCollection('transit');
    this.animated = addCollection('transit-motion');
    sprites.restoreSpriteOrder(viewer);
    on.add(() => render.releaseContinuousRender('transit'));
  }

  /** For a vehicle that is new, or has a new fix. */
  update(vehicle: TransitVehicle): void {
    const marker = this.all.get(vehicle.key) ?? {
      vehicle,
      position: new Cartesian3(),
      billboard: null,
      collection: null,
      icon: transitIcon(vehicle.mode, this.#styleClass, false),
      heightM: null,
      path: null,
      pathFromT: Number.NaN,
      pathToT: Number.NaN,
      wakeTimer: null,
      rotationCourse: Number.NaN,
      rotationPosition: new Cartesian3(),
    };
    this.all.set(vehicle.key, marker);
    marker.heightM = this.#options.heights.heightAt(vehicle.record) ?? marker.heightM;
    this.#restyle(marker);
    this.#refresh(marker);
  }

  remove({ key }: TransitVehicle): void {
    const marker = this.all.get(key);
    if (!marker) return;
    this.all.delete(key);
    this.visible.delete(marker);
    this.#heightDirty.delete(marker);
    this.#refresh(marker);
  }

  setSelected(marker: VehicleMarker | null): void {
    const previous = this.#selected;
    this.#selected = marker;
    for (const changed of [previous, marker]) if (changed) this.#restyle(changed);
  }

  setStyleClass(styleClass: StyleClass): void {
    this.#styleClass = styleClass;
    for (const marker of this.all.values()) this.#restyle(marker);
  }

  /** The ground may be better known now: the markers are laid on it again, some in each frame. */
  refreshHeights(markers: Iterable<VehicleMarker>): void {
    for (const marker of markers) this.#heightDirty.add(marker);
    this.#options.render.governorRequestRender('transit-floor');
  }

  /** After the page was hidden. */
  resumePlayback(): void {
    const { clocks } = this.#options;
    for (const marker of this.visible) {
      marker.vehicle.clock.reenter(clocks.wall(), clocks.mono());
      this.#refresh(marker);
    }
  }

  refreshVisibility(): void {
    const { viewer, clocks } = this.#options;
    const { camera } = viewer;
    const horizon = cameraHorizonOccluder(camera);
    const frustum = camera.frustum.computeCullingVolume(camera.positionWC, camera.directionWC, camera.upWC);
    const [wallNowMs, monoNowMs] = [clocks.wall(), clocks.mono()];
    for (const marker of this.all.values()) {
      const { clock } = marker.vehicle;
      if (!this.#moving.has(marker)) clock.tick(wallNowMs, monoNowMs);
      if (marker.billboard) Cartesian3.clone(marker.position, sphere.center);
      else Cartesian3.fromDegrees(clock.lon, clock.lat, marker.heightM ?? 0, undefined, sphere.center);
      const isInView = horizon.isPointVisible(sphere.center) && frustum.computeVisibility(sphere) !== Intersect.OUTSIDE;
      if (isInView !== this.visible.has(marker)) {
        if (isInView) this.visible.add(marker);
        else this.visible.delete(marker);
        if (isInView) clock.reenter(wallNowMs, monoNowMs);
        marker.pathFromT = Number.NaN;
        this.#refresh(marker);
      }
    }
    // The last frame of a camera move may have come too soon for a rotation pass.
    if (this.#rotationPose !== cameraPoseSignature(camera))
      this.#options.render.governorRequestRender('transit-visibility');
  }

  onFrame(): void {
    const { clocks, heights, render } = this.#options;
    const wallNowMs = clocks.wall();
    const monoNowMs = clocks.mono();
    let refreshes = 0;
    for (const marker of this.#heightDirty) {
      if (refreshes++ === MAX_HEIGHT_REFRESHES_PER_FRAME) {
        render.governorRequestRender('transit-height-batch');
        break;
      }
      this.#heightDirty.delete(marker);
      marker.heightM = heights.heightAt(marker.vehicle.clock) ?? marker.heightM;
      marker.pathFromT = Number.NaN;
      marker.vehicle.clock.tick(wallNowMs, monoNowMs);
      this.#refresh(marker);
    }
    for (const marker of this.#moving) {
      const { vehicle } = marker;
      vehicle.clock.tick(wallNowMs, monoNowMs);
      vehicle.updateCourse(monoNowMs);
      if ((vehicle.clock.isMoving || vehicle.isTurning) && this.#locate(marker))
        marker.billboard!.position = marker.position;
      else this.#refresh(marker);
    }
    if (monoNowMs - this.#rotationAt >= ROTATION_PASS_MS) this.#rotateAll(monoNowMs);
    if (this.#selected) this.#rotate(this.#selected);
  }

  /** Shows the marker where its clock says, or hides it; then animates it, or lets it sleep. */
  #refresh(marker: VehicleMarker): void {
    const { clocks, render, on } = this.#options;
    const { vehicle } = marker;
    const isShown = this.visible.has(marker) && this.#locate(marker);
    if (!isShown && !marker.billboard) return;
    if (Number.isNaN(vehicle.courseDeg) || !marker.billboard) vehicle.snapCourse();
    const isMoving = isShown && (vehicle.clock.isMoving || vehicle.isTurning);
    this.#putInto(marker, isMoving ? this.animated : isShown ? this.stationary : null);
    if (marker.billboard) marker.billboard.position = marker.position;
    if (isMoving) this.#moving.add(marker);
    else this.#moving.delete(marker);
    if (!isMoving) this.#rotate(marker);

    on.cancelTimeout(marker.wakeTimer);
    const sleepMs = vehicle.clock.nextWakeMonoMs - clocks.mono();
    if (isShown && !isMoving && Number.isFinite(sleepMs)) {
      const wake = () => {
        vehicle.clock.tick(clocks.wall(), clocks.mono());
        this.#refresh(marker);
      };
      marker.wakeTimer = on.timeout(wake, Math.max(1, sleepMs));
    }
    if (this.#isHolding !== this.#moving.size > 0) {
      this.#isHolding = !this.#isHolding;
      if (this.#isHolding) render.holdContinuousRender('transit');
      else render.releaseContinuousRender('transit');
    }
    render.governorRequestRender('transit-motion-boundary');
  }

  /** Sets the marker's position from its clock; false when the ground there is unknown. */
  #locate(marker: VehicleMarker): boolean {
    const { from, to, fraction } = marker.vehicle.clock;
    if (marker.pathFromT !== from.t || marker.pathToT !== to.t) {
      const { heights } = this.#options;
      marker.path = heights.drape(heights.isNearGround ? pointsBetween(from, to) : [from, to], marker.heightM);
      marker.pathFromT = from.t;
      marker.pathToT = to.t;
    }
    const { path } = marker;
    if (!path) return false;
    const along = fraction * (path.length - 1);
    const index = Math.min(path.length - 2, Math.floor(along));
    Cartesian3.lerp(path[index]!, path[index + 1]!, along - index, marker.position);
    return true;
  }

  #putInto(marker: VehicleMarker, collection: BillboardCollection | null): void {
    if (marker.collection === collection) return;
    if (!marker.collection || !collection) this.revision++;
    if (marker.billboard) marker.collection?.remove(marker.billboard);
    const { image, sizePx, color } = marker.icon;
    marker.collection = collection;
    marker.billboard =
      collection?.add({
        id: marker.vehicle.key,
        position: marker.position,
        image,
        color,
        width: sizePx,
        height: sizePx,
        disableDepthTestDistance: Number.POSITIVE_INFINITY,
      }) ?? null;
    this.#rotate(marker);
  }

  #restyle(marker: VehicleMarker): void {
    const icon = transitIcon(marker.vehicle.mode, this.#styleClass, marker === this.#selected);
    if (icon === marker.icon) return;
    marker.icon = icon;
    this.revision++;
    const { image, color, sizePx } = icon;
    if (marker.billboard) Object.assign(marker.billboard, { image, color, width: sizePx, height: sizePx });
  }

  #rotateAll(monoNowMs: number): void {
    const pose = cameraPoseSignature(this.#options.viewer.camera);
    const hasTurned = pose !== this.#rotationPose;
    this.#rotationAt = monoNowMs;
    this.#rotationPose = pose;
    for (const marker of hasTurned ? this.visible : this.#moving) {
      const isCurrent =
        Object.is(marker.rotationCourse, marker.vehicle.courseDeg) &&
        Cartesian3.distanceSquared(marker.position, marker.rotationPosition) < ROTATION_REFRESH_M ** 2;
      if (hasTurned || !isCurrent) this.#rotate(marker);
    }
  }

  #rotate(marker: VehicleMarker): void {
    const { billboard, position } = marker;
    if (!billboard) return;
    const { courseDeg } = marker.vehicle;
    marker.rotationCourse = courseDeg;
    Cartesian3.clone(position, marker.rotationPosition);
    // Reading the angle off the screen is a little more exact, and too slow for thousands.
    const angleOf = marker === this.#selected ? projectedHeadingAngle : screenRotationForCourse;
    billboard.rotation = Number.isNaN(courseDeg)
      ? 0
      : angleOf(this.#options.viewer.scene, position, courseDeg, billboard.rotation);
  }
}
