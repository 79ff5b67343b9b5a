import { Cartesian3, EasingFunction, Ellipsoid, Math as EngineMath, PerspectiveFrustum } from '@cesium/engine';
import { navigation } from '../../app/navigation.ts';
import { governorRequestRender } from '../../app/renderGovernor.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { listenToScene } from '../../engine/sceneEvents.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import {
  CELESTIAL_MAX_FRAME_RATE,
  celestialScreenAngle,
  type EarthDisc,
  isFullGlobeInsideKeyhole,
  projectEarthDiscToViewport,
  ringKeyholeRadius,
} from '../../overlay/keyhole.ts';
import { getOverlayObstacles } from '../../overlay/world/worldOverlay.ts';
import { type SkyDirections, skyDirectionsAt } from './ephemeris.ts';
import { type BodyOnRing, RingView } from './ringView.ts';

const EPHEMERIS_PERIOD_MS = 60_000;
/** After the focus flight the globe fills so much of the keyhole's radius. */
const FOCUS_DISC_RATIO = 0.61;

export interface CelestialRingOptions {
  enabled?: boolean;
  /** The ring has switched itself off, because the globe no longer fits. */
  onAutoDisable?: () => void;
  /** The camera is on its way to a shared view, so where it is now says nothing about the ring. */
  isViewPending?: () => boolean;
}

/** The height from which the globe fills the wanted share of the keyhole. */
export function focusHeightM(viewportWidth: number, viewportHeight: number, fovyRad: number): number {
  const earthRadiusM = Ellipsoid.WGS84.maximumRadius;
  const discPx = FOCUS_DISC_RATIO * ringKeyholeRadius(viewportWidth, viewportHeight);
  const angle = Math.atan((discPx / (viewportHeight / 2)) * Math.tan(fovyRad / 2));
  return Math.max(1.55 * earthRadiusM, earthRadiusM / Math.max(Math.sin(angle), 0.0001) - earthRadiusM);
}

/** A ring around the whole globe, with the sun and the moon where they really stand. */
export class CelestialRing {
  enabled = false;
  /** The globe fitted inside the keyhole in the last frame. */
  visible = false;

  readonly #viewer: GlobeViewer;
  readonly #options: CelestialRingOptions;
  readonly #view = new RingView();
  readonly #lifetime = new Lifetime();
  readonly #sun: BodyOnRing = { angle: 0, opacity: 1 };
  readonly #moon: BodyOnRing = { angle: Math.PI, opacity: 1 };
  /** Null when they have to be computed again. */
  #directions: SkyDirections | null = null;
  #ephemerisUpdates = 0;
  #isFocusing = false;
  #nextDrawAt = 0;
  #lateDraw: number | null = null;
  #debug: object | null = null;

  constructor(viewer: GlobeViewer, options: CelestialRingOptions = {}) {
    this.#viewer = viewer;
    this.#options = options;
    viewer.container.append(this.#view.root);
    const timer = setInterval(() => {
      this.#directions = null;
      if (this.enabled && !document.hidden) governorRequestRender('celestial-ephemeris');
    }, EPHEMERIS_PERIOD_MS);
    this.#lifetime.add(() => clearInterval(timer));
    this.#lifetime.add(() => this.#view.root.remove());
    this.#lifetime.add(listenToScene(viewer.scene.postRender, 'Celestial ring', () => this.#onFrame()));
    this.setEnabled(options.enabled ?? true);
  }

  setEnabled(enabled: boolean): void {
    if (enabled !== this.enabled) governorRequestRender('celestial-ring');
    this.enabled = enabled;
    this.#view.root.classList.toggle('disabled', !enabled);
    if (enabled) this.#directions = null;
    else this.#setVisible(false);
  }

  isGlobeFullyVisible(): boolean {
    return isFullGlobeInsideKeyhole(this.#projectEarth());
  }

  /** Flies out to a view from straight above in which the globe fits. False when the flight can't start. */
  focusFullGlobe({ duration = 2.4 } = {}): boolean {
    const { camera, canvas } = this.#viewer;
    const fovy = camera.frustum instanceof PerspectiveFrustum ? (camera.frustum.fovy ?? 0) : 0;
    const viewportHeight = canvas.clientHeight || canvas.height;
    if (!(viewportHeight > 0 && fovy > 0 && fovy < Math.PI) || !camera.positionCartographic) return false;
    const arrive = () => {
      this.#isFocusing = false;
      governorRequestRender('celestial-ring');
    };
    const fly = (): true => {
      camera.cancelFlight(); // an earlier focus flight reports its end before this one starts
      this.#isFocusing = true;
      const { longitude, latitude } = camera.positionCartographic;
      camera.flyTo({
        destination: Cartesian3.fromRadians(
          longitude,
          latitude,
          focusHeightM(canvas.clientWidth || canvas.width, viewportHeight, fovy),
        ),
        orientation: { heading: camera.heading, pitch: -EngineMath.PI_OVER_TWO, roll: 0 },
        duration,
        easingFunction: EasingFunction.CUBIC_IN_OUT,
        complete: arrive,
        // The frame that this asks for switches the ring off if the globe doesn't fit.
        cancel: arrive,
      });
      return true;
    };
    return navigation.order('location', fly);
  }

  getDebugState(): object | null {
    return structuredClone(this.#debug);
  }

  destroy(): void {
    this.#lifetime.destroy();
  }

  #onFrame(): void {
    if (!this.enabled) return;
    const waitMs = this.#nextDrawAt - performance.now();
    if (waitMs > 0) {
      // This may be the last frame of a move, so the ring catches up by itself.
      this.#lateDraw ??= this.#lifetime.timeout(() => {
        this.#lateDraw = null;
        this.#onFrame();
      }, waitMs);
      return;
    }
    this.#nextDrawAt = performance.now() + 1000 / CELESTIAL_MAX_FRAME_RATE;
    const disc = this.#projectEarth();
    this.#setVisible(isFullGlobeInsideKeyhole(disc, this.visible));
    this.#debug = { enabled: true, visible: this.visible, disc, ...(disc && this.visible ? this.#draw(disc) : null) };
    if (this.visible || this.#isFocusing || this.#options.isViewPending?.()) return;
    this.setEnabled(false);
    this.#options.onAutoDisable?.();
  }

  #draw(disc: EarthDisc): object {
    if (!this.#directions) {
      this.#directions = skyDirectionsAt(new Date());
      this.#ephemerisUpdates += 1;
      this.#view.root.dataset.ephemerisUpdates = String(this.#ephemerisUpdates);
    }
    const sun = this.#aim(this.#sun, this.#directions.sun);
    const moon = this.#aim(this.#moon, this.#directions.moon);
    return {
      sunAngle: sun.angle,
      moonAngle: moon.angle,
      sunOpacity: sun.opacity,
      moonOpacity: moon.opacity,
      ephemerisUpdates: this.#ephemerisUpdates,
      ...this.#view.draw(disc, sun, moon, getOverlayObstacles()),
    };
  }

  /** A body near the line of sight keeps its last angle, and fades. */
  #aim(body: BodyOnRing, direction: Cartesian3): BodyOnRing {
    const { rightWC, upWC } = this.#viewer.camera;
    const seen = celestialScreenAngle(Cartesian3.dot(direction, rightWC), Cartesian3.dot(direction, upWC), body.angle);
    return Object.assign(body, seen);
  }

  #projectEarth(): EarthDisc | null {
    const { canvas } = this.#viewer;
    const { clientWidth, clientHeight } = canvas;
    return projectEarthDiscToViewport(this.#viewer, clientWidth || canvas.width, clientHeight || canvas.height);
  }

  #setVisible(visible: boolean): void {
    this.visible = visible;
    this.#view.root.classList.toggle('visible', visible);
    this.#view.root.dataset.globeVisible = String(visible);
    if (visible) return;
    this.#directions = null;
    this.#view.clear();
  }
}
